#pragma once

#include "tarnwell/widgets/sized_by_child.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

struct SnapshotProps {
  bool as_picture = false;
};

// A part of a page that can become a picture, as bytes or in its own place.
class Snapshot final : public SizedByChild {
 public:
  using Props = SnapshotProps;
  static const Attribute<Props> kAttributes[3];

  Snapshot(WidgetManager& chain, const Props& given)
      : SizedByChild(chain, WidgetType::kSnapshot), props(given) {}

  std::string Description() const override { return "Snapshot"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountSnapshotRenderObject>(props.as_picture, FirstChildObject());
  }

  // Worklets change it here.
  void ApplyAllowSnapshotting(bool as_picture) {
    props.as_picture = as_picture;
    if (IsMounted()) slots().Call<Slot::kUpdateSnapshotMode>(object(), as_picture);
  }
  // Answers once, without bytes if there is no picture.
  void TakeSnapshot(ImageByteFormat format, ByteCompletion done) {
    auto completion = std::make_unique<ByteCompletion>(std::move(done));
    if (IsMounted() &&
        slots().Call<Slot::kSnapshotTakeSnapshot>(object(), format, completion.get())) {
      static_cast<void>(completion.release());  // the framework's now
    } else {
      (*completion)({});
    }
  }

  Props props;
};

}  // namespace tarnwell
