/*
 * Draws a body by setting OpenGL state around it. Prepare fills a cache of cube textures, Apply
 * sets blending, material and texture, and Restore undoes blending and textures. Apply only looks
 * textures up: without a Prepare on the same thread, for the same context and image file, the body
 * appears without its image.
 */
#include "rigkitmachdef/krappearanceapplier.h"

#include <map>

#include "misc/files/krfileutils.h"
#include "rigkitmachdef/krglfunctions.h"
#include "rigkitmachdef/krglreflectiontexture.h"

namespace mmedia {

namespace {

// Textures belong to a context, and a context to one thread at a time. What is left at a thread's end goes
// with its context.
using TextureKey = std::pair<void*, misc::krstring>;
std::map<TextureKey, krGLReflectionTexture>& GetTextures() {
  thread_local std::map<TextureKey, krGLReflectionTexture> textures;
  return textures;
}

TextureKey GetKey(const krTextureMap& map) {
  // Weight isn't part of the key, as Bind gets it anew each time: maps that differ only in weight
  // share a texture.
  return {GetGlFunctions().GetCurrentContext(), map.imageFile};
}

bool IsOn(const krTextureMap& map) {
  return map.GetWeight() > 0 && !map.imageFile.IsEmpty();
}

// The images of a file that has gone are read anew, in case there are others now.
void LoadTexture(const krTextureMap& map) {
  if (!IsOn(map)) return;
  const TextureKey key = GetKey(map);
  const auto found = GetTextures().find(key);
  if (found != GetTextures().end()) {
    // Images held in memory don't depend on the disk, so their entry stays.
    if (map.faces[0] || misc::krFileUtils::FileExists(map.imageFile)) return;
    // Erasing the entry frees its images in memory; the OpenGL texture has to be deleted before
    // its name is lost.
    found->second.Release();
    GetTextures().erase(found);
  }
  // A texture that came out empty is kept too, so its images aren't tried again at each Prepare
  // while the image file exists.
  GetTextures().try_emplace(key, map);
}

void BindTexture(const krTextureMap& map, bool reflect) {
  const auto found = GetTextures().find(GetKey(map));
  if (found != GetTextures().end()) found->second.Bind(map.GetWeight(), reflect);
}

void DisableTextures() {
  for (const GLenum state :
       {GL_TEXTURE_GEN_S, GL_TEXTURE_GEN_T, GL_TEXTURE_GEN_R, GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP})
    GetGlFunctions().Disable(state);
}

void ApplyMaterial(const krAppearance& appearance) {
  const krGlFunctions& gl = GetGlFunctions();
  const float alpha = 1 - appearance.GetTransparency();
  if (alpha < 1) {
    // The constant alpha decides, not that of a texture: transparency 0.25 gives 0.75 of the body
    // and 0.25 of what is behind it. An opaque body leaves the host's blending alone.
    gl.BlendColor(1, 1, 1, alpha);
    gl.BlendFunc(GL_CONSTANT_ALPHA, GL_ONE_MINUS_CONSTANT_ALPHA);
    gl.Enable(GL_BLEND);
  }
  gl.LightModeli(GL_LIGHT_MODEL_TWO_SIDE, appearance.IsTwoSidedLighting());
  // Highlights are added after texturing, so a dark image doesn't swallow them.
  gl.LightModeli(GL_LIGHT_MODEL_COLOR_CONTROL, GL_SEPARATE_SPECULAR_COLOR);
  const GLfloat white[] = {1, 1, 1, 1};
  gl.Materialf(GL_FRONT_AND_BACK, GL_SHININESS, 128);
  gl.Materialfv(GL_FRONT_AND_BACK, GL_SPECULAR, white);
  const krColor& color = appearance.GetColor();
  gl.ColorMaterial(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE);
  gl.Enable(GL_COLOR_MATERIAL);
  // While GL_COLOR_MATERIAL is on, this colour goes into the ambient and diffuse material. It is
  // switched off right after, so that later colours of the host don't change the material.
  gl.Color4f(color.red, color.green, color.blue, alpha);
  gl.Disable(GL_COLOR_MATERIAL);
}

// Does something to the texture matrix, whatever matrix the host is working on.
template <class Change>
void ChangeTextureMatrix(Change change) {
  const krGlFunctions& gl = GetGlFunctions();
  GLint mode = GL_MODELVIEW;
  gl.GetIntegerv(GL_MATRIX_MODE, &mode);
  gl.MatrixMode(GL_TEXTURE);
  change(gl);
  gl.MatrixMode(static_cast<GLenum>(mode));
}

void ApplyTexture(const krAppearance& appearance) {
  const krTextureMap& map = appearance.GetTextureMap();
  BindTexture(map, false);
  // The last call works on the coordinates first: scale, then offset, then rotation. With scaleU
  // 2, offsetU 0.5 and rotation 90, the point (1, 0) becomes (2, 0), (2.5, 0) and at last (0,
  // 2.5).
  ChangeTextureMatrix([&](const krGlFunctions& gl) {
    gl.PushMatrix();
    gl.LoadIdentity();
    gl.Rotatef(map.rotation, 0, 0, 1);
    gl.Translatef(map.offsetU, map.offsetV, 0);
    if (map.scaleU != 1 || map.scaleV != 1) gl.Scalef(map.scaleU, map.scaleV, 0);
  });
  // The texture brings the colour.
  const GLfloat white[] = {1, 1, 1, 1 - appearance.GetTransparency()};
  // Replaces the diffuse colour only, and repeats the alpha of ApplyMaterial because lit bodies
  // take theirs from here.
  GetGlFunctions().Materialfv(GL_FRONT_AND_BACK, GL_DIFFUSE, white);
}

}  // namespace

krAppearanceApplierIntf::~krAppearanceApplierIntf() = default;

bool krAppearanceDefaultApplier::HasTexture(const krAppearance& appearance) {
  return IsOn(appearance.GetTextureMap());
}
bool krAppearanceDefaultApplier::HasReflection(const krAppearance& appearance) {
  return IsOn(appearance.GetReflectionMap()) && !HasTexture(appearance);
}

void krAppearanceDefaultApplier::Prepare(const krAppearance& appearance) {
  LoadTexture(appearance.GetReflectionMap());
  LoadTexture(appearance.GetTextureMap());
}

void krAppearanceDefaultApplier::Apply(const krAppearance& appearance) {
  const krGlFunctions& gl = GetGlFunctions();
  // Saves the blending state alone: material, light model, point size and line settings stay as
  // Apply leaves them.
  gl.PushAttrib(GL_COLOR_BUFFER_BIT);  // blending
  ApplyMaterial(appearance);
  gl.PointSize(1);
  gl.LineWidth(1);
  gl.LineStipple(1, 0xFFFF);
  DisableTextures();
  if (HasTexture(appearance)) ApplyTexture(appearance);
  if (HasReflection(appearance)) BindTexture(appearance.GetReflectionMap(), true);
}

void krAppearanceDefaultApplier::Restore(const krAppearance& appearance) {
  // Must get the same answer as in Apply. If the weight went from 0.5 to 0 in between, the pushed
  // matrix would stay on the stack.
  if (HasTexture(appearance)) ChangeTextureMatrix([](const krGlFunctions& gl) { gl.PopMatrix(); });
  DisableTextures();
  GetGlFunctions().PopAttrib();
}

}  // namespace mmedia
