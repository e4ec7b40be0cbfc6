// Images as a program holds them.
#include "engine/ui/native_call.h"

namespace engine::natives {

void Image_dispose(Image& image) { image.image = nullptr; }
int64_t Image_width(Image& image) { return image.image ? image.image->width() : 0; }
int64_t Image_height(Image& image) { return image.image ? image.image->height() : 0; }
int64_t Image_colorSpace(Image&) { return 0; }  // sRGB, the only one

}  // namespace engine::natives
