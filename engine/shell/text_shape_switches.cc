/*
 * Keeps two independent switches, both off at first, which the setters log and store and the
 * getters read back. They are atomic, so one thread may set them while another reads.
 */
#include "engine/shell/text_shape_switches.h"

#include <atomic>

#include "tarnwell/base/logging.h"

namespace fml {
namespace {
std::atomic<bool> _useHarfbuzzCoreText = false;
std::atomic<bool> _useCoreTextShape = false;
}  // namespace

void setUseHarfbuzzCoreText(bool use) {
  TARNWELL_LOG(kInfo) << "set use harfBuzz CoreText = " << use;
  _useHarfbuzzCoreText = use;
}
bool getUseHarfbuzzCoreText() { return _useHarfbuzzCoreText; }

void setUseCoreTextShape(bool use) {
  TARNWELL_LOG(kInfo) << "set use CoreText shape = " << use;
  _useCoreTextShape = use;
}
bool getUseCoreTextShape() { return _useCoreTextShape; }

}  // namespace fml
