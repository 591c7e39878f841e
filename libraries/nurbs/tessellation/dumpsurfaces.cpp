/*
 * Writes tessellator input as plain text: a header with the tolerance and options, then for each
 * surface its degrees, sizes, domain, knots, weights, points and trimming loops. Numbers are
 * turned into text before they reach the stream, so that the locale can't change them. Errors
 * aren't checked on the way but once at the end, from the state of the stream.
 */
#include "nurbs/tessellation/dumpsurfaces.h"

#include <charconv>
#include <fstream>

#include "platform/os/paths.h"

namespace lattix {
namespace {

// Cells are cut along their flatter diagonal; surfaces may share the points of their borders.
constexpr unsigned kFlatterDiagonal = 0x04, kJoined = 0x08;

// Like %g, whatever the program's locale.
std::string ToText(double value) {
  // Six significant digits need far fewer than 32 characters, so the conversion can't run out of
  // room. They also make the file inexact: 1234567 becomes 1.23457e+06, and reading it back
  // doesn't give the same surface.
  char text[32];
  char* const end = std::to_chars(text, text + sizeof text, value, std::chars_format::general, 6).ptr;
  return std::string(text, end);
}

void WriteKnots(std::ostream& file, const std::vector<double>& knots, const char* name) {
  // Integers go through std::to_string, since the stream would group their digits if the global
  // locale asks for it.
  for (size_t i = 0; i < knots.size(); ++i)
    file << ToText(knots[i]) << "  " << name << '[' << std::to_string(i) << "]\n";
}

void WriteSurface(std::ostream& file, const kit::Surface& surface, size_t index) {
  const kit::Interval u = surface.GetDomainU(), v = surface.GetDomainV();
  file << ":SURFACE " << std::to_string(index) << "  0  Number, Offset\n"
       << ' ' << std::to_string(surface.degreeU) << ' ' << std::to_string(surface.degreeV) << ' '
       << std::to_string(surface.rows) << ' ' << std::to_string(surface.columns) << "  p q n m\n"
       << ' ' << ToText(u.low) << ' ' << ToText(u.high) << ' ' << ToText(v.low) << ' ' << ToText(v.high)
       << "  Umin Umax Vmin Vmax\n";
  WriteKnots(file, surface.knotsU, "U");
  WriteKnots(file, surface.knotsV, "V");
  // All weights come before the first point. Both loops go through the net in the same order, so
  // that the first weight belongs to the first point and so on.
  for (const cadcam::krControlPoint& p : surface.net) file << ToText(p.weight) << "  w\n";
  for (const cadcam::krControlPoint& p : surface.net) {
    const kit::Point place = kit::ToPoint(p);
    file << ToText(place.x) << ' ' << ToText(place.y) << ' ' << ToText(place.z) << "  R\n";
  }
}

void WriteLoops(std::ostream& file, const ParameterLoops& loops, size_t surface) {
  // The count is written even when it is 0, so a surface without loops still has this line.
  file << std::to_string(loops.size()) << "  Bounds number\n";
  for (size_t i = 0; i < loops.size(); ++i) {
    file << ":BOUND LOOP   Srf: " << std::to_string(surface) << "  Bnd: " << std::to_string(i)
         << "\n0 - polyline\n"
         << std::to_string(loops[i].size()) << '\n';
    for (const kit::ParameterPoint& p : loops[i]) file << ToText(p.x) << "  " << ToText(p.y) << '\n';
  }
}

}  // namespace

bool DumpSurfaces(const misc::krstring& path, const std::vector<TrimmedSurface>& surfaces,
                  const GridSettings& settings, TessellationKind kind) {
  std::ofstream file(os::ToNativePath(path.Wide()), std::ios::binary);
  const unsigned options = kFlatterDiagonal | (kind == TessellationKind::Joined ? kJoined : 0);
  file << ":HEADER\n" << ToText(settings.tolerance) << "  Tolerance\n";
  // One hexadecimal digit: 4 for single surfaces, c for joined ones. The stream is set back to
  // decimal right after.
  file << std::hex << options << std::dec << "  VtxOpt\n";
  for (size_t i = 0; i < surfaces.size(); ++i) {
    WriteSurface(file, surfaces[i].surface, i);
    WriteLoops(file, surfaces[i].loops, i);
  }
  // Closing writes out what is still buffered, so it must come before the check, or a full disk
  // could go unnoticed. If the file couldn't be opened, the writes do nothing and the result is
  // false as well.
  file.close();
  return file.good();
}

}  // namespace lattix
