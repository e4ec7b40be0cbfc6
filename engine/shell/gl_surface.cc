/*
 * Draws each frame as a texture over the whole viewport, with functions that the host looks up by
 * name. Present makes the context current first, since Prepare and all drawing need one.
 */
#include "engine/shell/gl_surface.h"

#include <GL/gl.h>

namespace engine {

// Only what every version of OpenGL has, so that any driver will do.
#define GL_FUNCTIONS(V) \
  V(glBegin)            \
  V(glBindTexture)      \
  V(glDeleteTextures)   \
  V(glDisable)          \
  V(glEnable)           \
  V(glEnd)              \
  V(glGenTextures)      \
  V(glTexCoord2f)       \
  V(glTexImage2D)       \
  V(glTexParameteri)    \
  V(glVertex2f)         \
  V(glViewport)

struct GLSurface::Functions {
#define MEMBER(name) decltype(&::name) name = nullptr;
  // Members and lookups come from the same list, so a function added there gets both.
  GL_FUNCTIONS(MEMBER)
#undef MEMBER

  bool Load(const FlutterOpenGLRendererConfig& config, void* user_data) {
#define LOAD(name)                                                                    \
  name = reinterpret_cast<decltype(name)>(config.gl_proc_resolver(user_data, #name)); \
  if (!name) return false;
    GL_FUNCTIONS(LOAD)
#undef LOAD
    return true;
  }
};

GLSurface::GLSurface(const FlutterOpenGLRendererConfig& config, void* user_data)
    : config_(config), user_data_(user_data) {}

bool GLSurface::Prepare() {
  if (gl_) return true;
  auto functions = std::make_unique<Functions>();
  if (!functions->Load(config_, user_data_)) return false;
  // Set only once every function was found; after a failure the next frame tries again from the
  // start.
  gl_ = std::move(functions);
  gl_->glGenTextures(1, &texture_);
  gl_->glBindTexture(GL_TEXTURE_2D, texture_);
  // The default filter wants mipmaps, and without them the texture couldn't be sampled.
  gl_->glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  gl_->glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
  return true;
}

GLSurface::~GLSurface() {
  // Without gl_ no texture was ever made.
  if (gl_ && MakeCurrent()) gl_->glDeleteTextures(1, &texture_);
  config_.clear_current(user_data_);
}

bool GLSurface::Present(const std::shared_ptr<const Bitmap>& frame) {
  // A hidden window counts as success, though nothing is uploaded or presented.
  if (config_.is_visible && !config_.is_visible(user_data_)) return true;
  if (!MakeCurrent() || !Prepare()) return false;
  gl_->glBindTexture(GL_TEXTURE_2D, texture_);
  // Allocates anew for each frame, so the size may change between two of them.
  gl_->glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, frame->width(), frame->height(), 0, GL_BGRA,
                    GL_UNSIGNED_BYTE, frame->Row(0).data());
  gl_->glViewport(0, 0, frame->width(), frame->height());
  gl_->glEnable(GL_TEXTURE_2D);
  gl_->glDisable(GL_BLEND);
  gl_->glBegin(GL_TRIANGLE_STRIP);
  for (const float x : {0.f, 1.f}) {
    for (const float y : {0.f, 1.f}) {
      gl_->glTexCoord2f(x, y);
      // Row 0 is the top one, so y is turned over: (0, 0) lands at (-1, 1), the upper left corner,
      // and (1, 1) at (1, -1).
      gl_->glVertex2f(2 * x - 1, 1 - 2 * y);
    }
  }
  gl_->glEnd();
  return config_.present(user_data_);
}

}  // namespace engine
