// A small host program: makes a part and a tool, and the path on which the tool cuts along the part's
// outline.
//
// The part is written as part.stl and read back; outline.svg shows outline, path and tool from above.
#include <fstream>
#include <iostream>

#include "cadcam/contours/kr2dgeometrypolygonizer.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/mesh/krstlreader.h"
#include "cadcam/mesh/krstlwriter.h"
#include "cadcam/planar/kr2dcontouroffsetter.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/toolshape/createextrudedsolidmesh.h"

namespace {

using cadcam::kr2dContour;
using cadcam::kr2dPolyLine;
constexpr auto kMillimetres = measures::krUnitsFactory::Metric;

// A plate with a notch, 60 mm wide and 40 mm deep.
kr2dContour<double> MakeOutline() {
  return kr2dContour<double>(kr2dPolyLine<double>{
      {0, 0}, {60, 0}, {60, 40}, {42, 40}, {38, 18}, {22, 18}, {18, 40}, {0, 40}, {0, 0}});
}

misc::krAutoPointer<cadcam::krTMesh<double>> MakePart(const kr2dContour<double>& outline) {
  const cadcam::krExtrudedSolidDefinition plate({.contours = {outline}}, {0, 0, 8}, kMillimetres);
  return cadcam::CreateExtrudedSolidMesh(plate, 0, 0.01, 0);
}

cadcam::krEndMill MakeMill() {
  return cadcam::krEndMill({.units = kMillimetres,
                            .diameter = 10,
                            .fluteLength = 20,
                            .shoulderLength = 40,
                            .holder = cadcam::CreateCylindricalHolder(40, 30, kMillimetres),
                            .arbor = cadcam::CreateCylindricalArbor(16, 30, kMillimetres)});
}

void DrawContour(std::ostream& svg, const kr2dContour<double>& contour, const char* style) {
  svg << "  <path " << style << " d=\"M";
  const auto polyline = cadcam::kr2dGeometryPolygonizer<double>::Polygonize(contour, 0.01);
  for (const auto& p : polyline.GetPoints()) svg << ' ' << p.x << ',' << p.y;
  svg << " Z\"/>\n";
}

void DrawCircle(std::ostream& svg, const cadcam::krTPoint2d<double>& center, double diameter) {
  svg << "  <circle cx=\"" << center.x << "\" cy=\"" << center.y << "\" r=\"" << diameter / 2
      << "\" fill=\"orange\" fill-opacity=\"0.5\"/>\n";
}

}  // namespace

int main() try {
  const kr2dContour<double> outline = MakeOutline();
  cadcam::krSTLWriter::WriteFile(L"part.stl", *MakePart(outline));
  cadcam::krTMesh<double> part(kMillimetres);
  cadcam::krSTLReader::ReadFile(L"part.stl", part);
  const auto box = std::as_const(part).GetBoundingBox();
  std::cout << "part.stl: " << part.GetNumberOfTriangles() << " triangles, " << box.GetSizeX() << " x "
            << box.GetSizeY() << " x " << box.GetSizeZ() << " mm\n";

  const cadcam::krEndMill mill = MakeMill();
  const auto paths = cadcam::kr2dContourOffsetter::Offset({outline}, mill.GetToolDiameter() / 2);

  std::ofstream svg("outline.svg");
  svg << "<svg xmlns=\"http://www.w3.org/2000/svg\" viewBox=\"-15 -55 90 70\" width=\"900\">\n"
         "<g transform=\"scale(1,-1)\">\n";
  DrawContour(svg, outline, "fill=\"lightsteelblue\"");
  for (const auto& path : paths) {
    DrawContour(svg, path, "fill=\"none\" stroke=\"crimson\" stroke-width=\"0.4\"");
    DrawCircle(svg, path.GetStartPoint(), mill.GetToolDiameter());
    std::cout << "The mill travels " << path.GetLength() << " mm around the part: see outline.svg\n";
  }
  svg << "</g>\n</svg>\n";
  return svg.flush() ? 0 : 1;
} catch (const misc::krException& exception) {
  std::cerr << misc::ToNarrowString(exception.GetMessageWithHistory()) << "\n";
  return 1;
}
