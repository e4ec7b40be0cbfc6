#pragma once

#include "engine/display_list/dl_paint.h"
#include "engine/raster/pixel_view.h"

// What filters do to finished pixels, in place. Lengths are in pixels.
namespace engine {

// Filters reach no further than this, so that no number from outside makes a layer of a size that
// takes seconds.
inline constexpr float kLargestSigma = 300;
inline constexpr float kLargestRadius = 100;

// `edge` tells what lies beyond the view.
void Blur(const PixelView& view, float sigma_x, float sigma_y, DlTileMode edge);
void Blur(const Mask& mask, float sigma_x, float sigma_y);

// Each pixel becomes the largest (smallest) of those within the radii, channel by channel.
void Dilate(const PixelView& view, float radius_x, float radius_y);
void Erode(const PixelView& view, float radius_x, float radius_y);

// Multiplies everything by alpha / 255.
void Fade(const PixelView& view, uint32_t alpha);

void ApplyColorFilter(const PixelView& view, const ColorFilter& filter);
uint32_t ApplyColorFilter(uint32_t color, const ColorFilter& filter);

}  // namespace engine
