#pragma once

#include "engine/codec/image_generator.h"

// The formats behind ImageGenerator::Create. Each gives null for bytes that aren't its own or that
// have no usable header.
namespace engine {

struct EncodedImage {
  std::shared_ptr<const void> owner;
  std::span<const uint8_t> bytes;
};

std::unique_ptr<ImageGenerator> ReadPng(EncodedImage image);
std::unique_ptr<ImageGenerator> ReadJpeg(EncodedImage image);
std::unique_ptr<ImageGenerator> ReadWebp(EncodedImage image);
std::unique_ptr<ImageGenerator> ReadGif(EncodedImage image);

}  // namespace engine
