#pragma once

#include <cstdint>

#include "engine/shell/embedder.h"
#include "engine/shell/surface.h"

namespace engine {

// Shows frames in a window by OpenGL: one texture on one rectangle.
class GLSurface final : public Surface {
 public:
  GLSurface(const FlutterOpenGLRendererConfig& config, void* user_data);
  ~GLSurface() override;

  bool MakeCurrent() override { return config_.make_current(user_data_); }
  bool Present(const std::shared_ptr<const Bitmap>& frame) override;

 private:
  struct Functions;

  // With the first frame that is shown, for the window may grow before: drivers take its size when
  // they meet it, and look again only when a frame has been shown.
  bool Prepare();

  const FlutterOpenGLRendererConfig config_;
  void* const user_data_;
  std::unique_ptr<const Functions> gl_;
  uint32_t texture_ = 0;
};

}  // namespace engine
