// Closed splines with an edge that doesn't begin where they do.
#include "nurbs/opencascade/startspline.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "mathdef/krangles.h"
#include "nurbs/kit/kitfit.h"
#include "nurbs/opencascade/tests/measuremodel.h"
#include "nurbs/opencascade/tests/stepface.h"

namespace {

using namespace kit;
using mathdef::kPi;
// The height is counted from the middle: the spline tube reaches from -15 to 15.
constexpr double kTubeRadius = 20, kTubeHeight = 15;

enum class SurfaceKind { Plane, Cylinder, Spline };

// All of them can be unrolled: x is a length round the cylinder.
Point Roll(SurfaceKind kind, const Point& p) {
  if (kind == SurfaceKind::Plane) return p;
  // 20 along x make one radian, so lengths and areas stay what they were on the flat. p.z is
  // dropped.
  return {kTubeRadius * std::cos(p.x / kTubeRadius), kTubeRadius * std::sin(p.x / kTubeRadius), p.y};
}

// Its parameters are angles and heights, like those of the cylinder.
Surface MakeSplineCylinder() {
  std::vector<Point> points;
  std::vector<double> angles;
  // Covers 0 to 2 radians, not the whole round. The ellipses below need 0.4 to 1.6, as their x
  // runs from 8 to 32.
  for (int i = 0; i <= 32; ++i) {
    angles.push_back(i / 16.0);
    points.push_back(Roll(SurfaceKind::Spline, {kTubeRadius * angles.back(), 0, 0}));
  }
  // Interpolating at the angles makes the first parameter the angle. With degree 1 and knots at
  // -15 and 15 the second is the height itself, so one parameter curve fits both this and the
  // cylinder.
  const Curve profile = Interpolate(points, angles, 3).value;
  Surface surface{3,
                  1,
                  profile.points.size(),
                  2,
                  {},
                  profile.knots,
                  {-kTubeHeight, -kTubeHeight, kTubeHeight, kTubeHeight}};
  for (const cadcam::krControlPoint& p : profile.points) {
    // Both heights of a profile point come together, since the net's rows follow the profile.
    for (const double z : {-kTubeHeight, kTubeHeight}) surface.net.push_back({p.x, p.y, z, 1});
  }
  return surface;
}

// Returns the surface's name. Plane and cylinder stand upright at the origin with their angles
// counted from x, to match Roll.
std::string AddSurface(StepFace& face, SurfaceKind kind) {
  if (kind == SurfaceKind::Spline) return face.AddSplineSurface(MakeSplineCylinder());
  const std::string place = face.AddPlace({}, {0, 0, 1}, {1, 0, 0});
  return kind == SurfaceKind::Plane
             ? face.Add("PLANE(''," + place + ")")
             : face.Add("CYLINDRICAL_SURFACE(''," + place + "," + StepFace::Write(kTubeRadius) + ")");
}

// An ellipse on the unrolled surface. The second edge, if there is one, begins in its middle.
TEST(StartSpline, FacesInsideOfClosedSplines) {
  constexpr double kWidth = 12, kLength = 8;
  std::vector<double> parameters;
  std::vector<Point> flat;
  for (int i = 0; i <= 48; ++i) {
    // The remainder makes the last point equal to the first to the last bit, so the spline closes.
    const double angle = i % 48 * kPi / 24;
    parameters.push_back(i);
    flat.push_back({kTubeRadius + kWidth * std::cos(angle), kLength * std::sin(angle), 0});
  }
  for (const SurfaceKind kind : {SurfaceKind::Plane, SurfaceKind::Cylinder, SurfaceKind::Spline}) {
    std::vector<Point> places, angles;
    for (const Point& p : flat) {
      places.push_back(Roll(kind, p));
      // The same ellipse as angle and height. A plane's parameters are lengths, which is why it
      // gets no parameter curve below.
      angles.push_back({p.x / kTubeRadius, p.y, 0});
    }
    const Curve border = Interpolate(places, parameters, 3).value,
                inPlane = Interpolate(angles, parameters, 3).value;
    // Of the spline's parameter, which is 48 all round; there 1 is some 1.3 mm.
    for (const double start : {-10., -1e-2, -1e-5, 0., 1e-5, 1e-2, 10.}) {
      for (const bool hasParameterCurve : {false, true}) {
        for (const bool hasTwoEdges : {false, true}) {
          if (kind == SurfaceKind::Plane && hasParameterCurve) continue;
          SCOPED_TRACE(testing::Message() << static_cast<int>(kind) << " from " << start
                                          << (hasParameterCurve ? " with a parameter curve" : "")
                                          << (hasTwoEdges ? ", in two edges" : ""));
          StepFace face;
          const std::string surface = AddSurface(face, kind);
          std::string curve = face.AddSpline(border, true);
          if (hasParameterCurve) curve = face.AddSplineOnSurface(curve, surface, inPlane);
          // The spline's parameters go from 0 to 48, so a start of -10 is taken at 38.
          const std::string first = face.AddVertex(Evaluate(border, start < 0 ? 48 + start : start));
          if (hasTwoEdges) {
            // With the start at 38 the first edge crosses the seam at 48 on its way to 24; with
            // the start at 10 it is the second, from 24 to 10, that does.
            const std::string second = face.AddVertex(Evaluate(border, 24));
            face.AddBorder({{face.AddEdge(first, second, curve)}, {face.AddEdge(second, first, curve)}});
          } else {
            // One vertex at both ends stands for the whole round, not for an edge without length.
            face.AddBorder({{face.AddEdge(first, first, curve)}});
          }
          std::istringstream stream(face.Finish(surface));
          const exchange::CadModel model = exchange::ReadStep(stream).value;
          EXPECT_EQ(model.faces.size(), 1);
          EXPECT_EQ(model.failedFaces, 0);
          // Unrolling keeps the area, so all three kinds must have that of the flat ellipse, some
          // 301.6.
          EXPECT_NEAR(Measure(model, 1e-3).area, kPi * kWidth * kLength, 0.2);
        }
      }
    }
  }
}

// Programs that save a part again give each edge a parameter curve of its own, which begins a hair after it
// or lies a whole round beside it.
TEST(StartSpline, ParameterCurvesThatBeginAfterTheirEdge) {
  constexpr double kWidth = 12, kLength = 8, kRound = 48;
  std::vector<double> parameters;
  std::vector<Point> places, angles;
  // The parameter curve gets two rounds, so that the second edge's piece from 30 to 53 can be cut
  // without a seam. The curve in space gets one.
  for (int i = 0; i <= 2 * kRound; ++i) {
    const double angle = i * 2 * kPi / kRound;
    const Point flat(kTubeRadius + kWidth * std::cos(angle), kLength * std::sin(angle), 0);
    parameters.push_back(i);
    if (i <= kRound) places.push_back(Roll(SurfaceKind::Spline, flat));
    angles.push_back({flat.x / kTubeRadius, flat.y, 0});
  }
  // The angle runs to a full turn here, whose sine is a hair off zero; without the copy the ends
  // would differ.
  places.back() = places.front();
  // Only the first 49 parameters have a point in space.
  const Curve border = Interpolate(places, {parameters.data(), places.size()}, 3).value,
              inPlane = Interpolate(angles, parameters, 3).value;
  for (const auto& [late, rounds] : {std::pair(2e-7, 0), {1e-3, 0}, {0., 1}, {0., -1}}) {
    StepFace face;
    const std::string surface = AddSurface(face, SurfaceKind::Spline), curve = face.AddSpline(border, true);
    const auto addEdge = [&](const std::string& start, const std::string& end, const Interval& range) {
      // Only the start is late; the piece still ends at its vertex, and the curve in space stays
      // whole.
      Curve piece = CutPiece(inPlane, {range.low + late, range.high});
      // Moves the parameters but not the points: 5 to 30 becomes 53 to 78 or -43 to -18.
      for (double& knot : piece.knots) knot += rounds * kRound;
      return StepFace::Side{face.AddEdge(start, end, face.AddSplineOnSurface(curve, surface, piece, false))};
    };
    const std::string first = face.AddVertex(Evaluate(border, 5)),
                      second = face.AddVertex(Evaluate(border, 30));
    // 5 + 48 = 53 is the first vertex again, one round later.
    face.AddBorder({addEdge(first, second, {5, 30}), addEdge(second, first, {30, 5 + kRound})});
    std::istringstream stream(face.Finish(surface));
    const exchange::CadModel model = exchange::ReadStep(stream).value;
    EXPECT_EQ(model.failedFaces, 0);
    EXPECT_NEAR(Measure(model, 1e-3).area, kPi * kWidth * kLength, 0.2) << late << " " << rounds;
  }
}

// The whole file was refused.
TEST(StartSpline, ClosedCurvesWithoutAFace) {
  std::vector<Point> places;
  for (int i = 0; i <= 24; ++i) {
    const double angle = i % 24 * kPi / 12;
    places.push_back({12 * std::cos(angle), 8 * std::sin(angle), 0});
  }
  const Curve ring = Interpolate(places, 3).value;
  for (const double start : {-0.1, -1e-4, -1e-9, 0., 1e-9, 1e-4, 0.1}) {
    StepFace file;
    // A round is 1 long here. The end lies one round after the start, so all starts but 0 lead
    // past the spline's own end: -0.1 gives 0.9 to 1.9, and 0.1 gives 0.1 to 1.1.
    const std::string from = StepFace::Write(start < 0 ? 1 + start : start),
                      to = StepFace::Write(start < 0 ? 2 + start : 1 + start);
    const std::string piece =
        file.Add("TRIMMED_CURVE(''," + file.AddSpline(ring, true) + ",(PARAMETER_VALUE(" + from +
                 ")),(PARAMETER_VALUE(" + to + ")),.T.,.PARAMETER.)");
    std::istringstream stream(file.FinishCompositeCurve({piece}));
    const exchange::CadModel model = exchange::ReadStep(stream).value;
    // One curve of one piece, not two that meet at the seam. Asserted, because the lines after it
    // index with these sizes.
    ASSERT_EQ(model.curves.size(), 1) << start;
    ASSERT_EQ(model.curves[0].size(), 1) << start;
    EXPECT_NEAR(GetLength(model.curves[0][0].curve), GetLength(ring), 2e-3) << start;
  }
}

}  // namespace
