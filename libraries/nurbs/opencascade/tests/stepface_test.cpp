// Faces as other programs write them.
#include "nurbs/opencascade/tests/stepface.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "nurbs/kit/kitfit.h"
#include "nurbs/opencascade/tests/measuremodel.h"

namespace {

using namespace kit;
constexpr double kPi = std::numbers::pi;
const Point kX(1, 0, 0), kY(0, 1, 0), kZ(0, 0, 1);

double ReadArea(const std::string& file, double tolerance = 5e-3) {
  std::istringstream stream(file);
  const Result<exchange::CadModel> model = exchange::ReadStep(stream);
  EXPECT_EQ(model.value.faces.size(), 1);
  EXPECT_EQ(model.value.failedFaces, 0);
  return model.value.faces.empty() ? 0 : Measure(model.value, tolerance).area;
}

// Each end is a border of its own.
TEST(StepFace, ClosedWallsWithoutSeams) {
  const Curve slope{2, {{10, 0, 0, 1}, {8, 0, 4, 1}, {6, 0, 8, 1}}, {0, 0, 0, 1, 1, 1}};
  std::vector<Point> places;
  for (int i = 0; i <= 12; ++i) {
    const double angle = i % 12 * kPi / 6, radius = i % 3 == 0 ? 22 : 20;
    places.push_back({radius * std::cos(angle), radius * std::sin(angle), 0});
  }
  const Curve cam = Interpolate(places, 3).value;
  const auto addRing = [](StepFace& face, double radius, double z, bool isForward) {
    face.AddBorder(face.AddCircle({0, 0, z}, kZ, kX, radius), {radius, 0, z}, isForward);
  };

  StepFace side;
  Curve top = cam;
  for (cadcam::krControlPoint& p : top.points) p.z += 7;
  side.AddBorder(side.AddSpline(cam), places[0], true);
  side.AddBorder(side.AddSpline(top), places[0] + Point(0, 0, 7), false);
  const std::string up = side.Add("VECTOR(''," + side.AddDirection(kZ) + ",1.)");
  EXPECT_NEAR(ReadArea(side.Finish(
                  side.Add("SURFACE_OF_LINEAR_EXTRUSION(''," + side.AddSpline(cam) + "," + up + ")"))),
              7 * GetLength(cam), 0.5);

  StepFace turned;
  addRing(turned, 10, 0, true);
  addRing(turned, 6, 8, false);
  EXPECT_NEAR(ReadArea(turned.Finish(turned.AddRevolution(turned.AddSpline(slope), {}, kZ))),
              kPi * 16 * std::hypot(4, 8), 0.2);
}

}  // namespace
