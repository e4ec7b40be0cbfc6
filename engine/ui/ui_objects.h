// The engine's objects behind the classes of natives.inc. Each holds a value of the engine and
// nothing else; the rules for them stand in peer.h.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/codec/image_generator.h"
#include "engine/display_list/display_list.h"
#include "engine/display_list/path_measure.h"
#include "engine/layers/layer.h"
#include "engine/text/paragraph_builder.h"
#include "engine/ui/peer.h"

namespace engine {

// ---- Drawing --------------------------------------------------------------------------------

// A canvas records into what its recorder ends. What is drawn after that goes nowhere.
struct PictureRecorder : Peer {
  std::shared_ptr<DisplayListBuilder> builder;
};
struct Canvas : Peer {
  std::shared_ptr<DisplayListBuilder> builder;
};
struct Picture : Peer {
  std::shared_ptr<const DisplayList> list;
};

struct CanvasPath : Peer {
  Path path;
};
struct CanvasPathMeasure : Peer {
  std::optional<PathMeasure> measure;
  size_t contour = 0;
};

struct CanvasShader : Peer {
  std::shared_ptr<const DlShader> shader;
};
struct CanvasGradient : CanvasShader {};
struct CanvasImageShader : CanvasShader {};
struct CanvasColorFilter : Peer {
  std::shared_ptr<const ColorFilter> filter;
};
struct CanvasImageFilter : Peer {
  std::shared_ptr<const ImageFilter> filter;
};

struct CanvasImage : Peer {
  std::shared_ptr<const DlImage> image;
};
struct ImmutableBuffer : Peer {
  std::shared_ptr<const std::vector<uint8_t>> bytes;
};
struct ImageDescriptor : Peer {
  std::shared_ptr<const ImageGenerator> generator;
};
struct Codec : Peer {
  std::shared_ptr<const ImageGenerator> generator;
  int width = 0;  // of the frames that it gives
  int height = 0;
  int next_frame = 0;
  ImageGenerator::Ground ground;
};

// Triangles, three corners each.
struct Vertices : Peer {
  struct Corner {
    Point position = {};
    Point texture = {};
    uint32_t color = 0xFFFFFFFF;
  };
  std::vector<Corner> corners;
  bool has_texture = false;
  bool has_colors = false;
};

// ---- What is accepted and shown to nobody --------------------------------------------------

struct SemanticsUpdateBuilder : Peer {};
struct SemanticsUpdate : Peer {};
struct NativeStringAttribute : Peer {};

// ---- Scenes ---------------------------------------------------------------------------------

struct EngineLayer : Peer {
  std::shared_ptr<const Layer> layer;
};
struct SceneBuilder : Peer {
  // From the root to the one that is added to; what is no longer here doesn't change any more.
  std::vector<std::shared_ptr<Layer>> open_layers;
  size_t byte_size = 0;  // of the layers that only the scene will hold
};
struct Scene : Peer {
  std::shared_ptr<const Layer> root;
  int64_t application_id = 0;
};

// ---- Text -----------------------------------------------------------------------------------

struct UIParagraphBuilder : Peer {
  std::optional<ParagraphBuilder> builder;
};
struct UIParagraph : Peer {
  std::shared_ptr<Paragraph> paragraph;
};

}  // namespace engine
