/*
 * Has the framework release a texture's render object at its unmount.
 */
#include "tarnwell/widgets/texture.h"

namespace tarnwell {

void Texture::WillUnmount() { slots().Call<Slot::kReleaseTextureRenderObject>(object()); }

}  // namespace tarnwell
