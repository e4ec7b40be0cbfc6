#include "tarnwell/widgets/texture.h"

namespace tarnwell {

void Texture::WillUnmount() { context().slots.Call<Slot::kReleaseTextureRenderObject>(object()); }

}  // namespace tarnwell
