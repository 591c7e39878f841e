// STEP faces that run round the thin edge of a blade, without parameter curves.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "mathdef/krangles.h"
#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitfit.h"
#include "nurbs/opencascade/tests/measuremodel.h"
#include "nurbs/opencascade/tests/stepface.h"

namespace {

using namespace kit;
using mathdef::kPi;
constexpr double kLength = 60, kThickness = 5, kBladeHeight = 40;

enum class Kind { Open, SeamOnSide, SeamAtEdge };  // open ones lack its far edge

// Round a blade, at z = 0: what lies as far as the edge's radius from a lens of two arcs, or the lens itself.
// From the far end along the upper side, round the edge at x = 0, and back. The pieces meet at the edges.
std::vector<Curve> DrawProfile(Kind kind, double edgeRadius) {
  // The radius of an arc with chord 60 that rises by half the thickness: (3600 + 25) / 20 =
  // 181.25. Its centre lies 178.75 from the chord, so each side bulges by 2.5.
  const double radius = (kLength * kLength + kThickness * kThickness) / (4 * kThickness),
               half = std::asin(0.5 * kLength / radius), drop = radius * std::cos(half);
  // Seventeen places on an arc, joined by a cubic. The cuts below rely on the parameters of such a
  // piece running from 0 to 1.
  const auto draw = [](const Point& centre, double size, double from, double to) {
    std::vector<Point> points;
    for (int i = 0; i <= 16; ++i) {
      const double angle = std::lerp(from, to, i / 16.0);
      points.push_back(centre + size * Point(std::cos(angle), std::sin(angle), 0));
    }
    return Interpolate(points, 3).value;
  };
  std::vector<Curve> pieces{
      draw({0.5 * kLength, -drop, 0}, radius + edgeRadius, 0.5 * kPi - half, 0.5 * kPi + half),
      draw({0.5 * kLength, drop, 0}, radius + edgeRadius, 1.5 * kPi - half, 1.5 * kPi + half)};
  // The round edges begin and end at the angles where the sides stop, so the pieces meet there
  // without a kink. With a radius of 0 there is nothing to insert, and the sides meet in a sharp
  // corner.
  if (edgeRadius > 0) {
    pieces.insert(pieces.begin() + 1, draw({}, edgeRadius, 0.5 * kPi + half, 1.5 * kPi - half));
    pieces.push_back(draw({kLength, 0, 0}, edgeRadius, 1.5 * kPi + half, 2.5 * kPi - half));
  }
  if (kind == Kind::Open) {
    // Leaves out the arc round the far edge, if there is one. The sides are then cut at different
    // distances from it, so the two ends don't face each other.
    pieces.resize(edgeRadius > 0 ? 3 : 2);
    pieces.front() = CutPiece(pieces.front(), {0.12, 1});
    pieces.back() = CutPiece(pieces.back(), {0, 0.83});
    return pieces;
  }
  // Begins the profile at the near edge. If that is sharp, its corner is the seam already.
  // Otherwise the split below puts the seam within the small arc.
  if (kind == Kind::SeamAtEdge) std::rotate(pieces.begin(), pieces.begin() + 1, pieces.end());
  if (kind == Kind::SeamAtEdge && edgeRadius == 0) return pieces;
  // The beginning of the first piece moves to the end of the profile, and the seam goes to where
  // it was cut. This has to come before the next line, which shortens that piece.
  pieces.push_back(CutPiece(pieces.front(), {0, 0.37}));
  pieces.front() = CutPiece(pieces.front(), {0.37, 1});
  return pieces;
}

// Blades that aren't extruded are twisted, and narrower at their top.
Surface Raise(const Curve& profile, bool isExtruded) {
  // Four rows at even heights make one cubic span, so the height is 40 times v. A blade that isn't
  // extruded has turned by 0.3 and shrunk to 0.8 at its top.
  std::vector<Curve> rows(4, profile);
  for (size_t i = 0; i < rows.size(); ++i) {
    const double share = static_cast<double>(i) / 3, angle = isExtruded ? 0 : 0.3 * share,
                 size = isExtruded ? 1 : 1 - 0.2 * share;
    for (cadcam::krControlPoint& p : rows[i].points) {
      p = {size * (p.x * std::cos(angle) - p.y * std::sin(angle)),
           size * (p.x * std::sin(angle) + p.y * std::cos(angle)), kBladeHeight * share, 1};
    }
  }
  return MakeSurfaceOfRows(rows, 3, {0, 0, 0, 0, 1, 1, 1, 1});
}

// A line of the surface between places that follow each other. It slows down there, and so is smooth where
// the surface has an edge.
template <class Function>
Curve Draw(const Surface& surface, const std::vector<double>& places, const Function& getPlace) {
  constexpr int kSteps = 24;
  std::vector<Point> points;
  std::vector<double> parameters;
  for (size_t i = 1; i < places.size(); ++i) {
    // Later spans leave out their first place, because the span before has already added it. Two
    // equal places in a row would otherwise be interpolated.
    for (int k = i == 1 ? 0 : 1; k <= kSteps; ++k) {
      // Speed and acceleration are 0 at both ends: 0 stays 0, 0.5 stays 0.5 and 1 stays 1, with
      // most of the way covered in the middle.
      const double t = static_cast<double>(k) / kSteps, slowed = t * t * t * (10 - 15 * t + 6 * t * t);
      const Point place = getPlace(std::lerp(places[i - 1], places[i], slowed));
      points.push_back(Evaluate(surface, place.x, place.y));
      // Evenly spaced parameters keep the slowing down. Parameters that followed the distance
      // between the points would undo it, and the kink would be back.
      parameters.push_back(static_cast<double>(parameters.size()));
    }
  }
  return Interpolate(points, parameters, 3).value;
}

// Writes a strip of the blade as a STEP face, reads it back and compares its area with one that is
// integrated straight from the surface, without going through the file.
void CheckArea(Kind kind, double edgeRadius, bool isExtruded, bool hasSeam, bool hasStraightEnds = false) {
  const std::vector<Curve> pieces = DrawProfile(kind, edgeRadius);
  const Curve profile = Join(pieces).value;
  const Surface surface = Raise(profile, isExtruded);
  std::vector<double> places{profile.GetDomain().low};
  // The parameters at which one piece ends and the next begins, found by adding up their lengths.
  // They are where the surface may have an edge, and where the drawn borders slow down.
  for (const Curve& piece : pieces) places.push_back(places.back() + piece.GetDomain().GetLength());
  // The upper border slopes at the edge.
  const auto getHeight = [&](double u) { return 0.5 + 0.4 * std::sin(0.02 * Evaluate(profile, u).x); };

  StepFace file;
  // From the lower border to the upper one at a fixed u. With straight ends, just the two end
  // points still lie on the surface.
  const auto addUpright = [&](double u, const std::string& start, const std::string& end) {
    const Curve line = Draw(surface, {0, getHeight(u)}, [&](double v) { return Point(u, v, 0); });
    return file.AddEdge(start, end,
                        file.AddSpline(hasStraightEnds ? MakeLine(GetStart(line), GetEnd(line)) : line));
  };
  const Curve low = Draw(surface, places, [](double u) { return Point(u, 0, 0); }),
              high = Draw(surface, places, [&](double u) { return Point(u, getHeight(u), 0); });
  const bool isOpen = kind == Kind::Open;
  // On a closed profile both ends of a border are the same vertex, which makes its edge a closed
  // one.
  const std::string lowStart = file.AddVertex(GetStart(low)), highStart = file.AddVertex(GetStart(high)),
                    lowEnd = isOpen ? file.AddVertex(GetEnd(low)) : lowStart,
                    highEnd = isOpen ? file.AddVertex(GetEnd(high)) : highStart,
                    bottom = file.AddEdge(lowStart, lowEnd, file.AddSpline(low)),
                    top = file.AddEdge(highStart, highEnd, file.AddSpline(high));
  if (hasSeam) {
    const std::string first = addUpright(places.front(), lowStart, highStart),
                      last = isOpen ? addUpright(places.back(), lowEnd, highEnd) : first;
    // On a closed profile the last upright is the first one again, so the seam is walked up and
    // then down. On an open one they are two separate ends.
    file.AddBorder({{bottom}, {last}, {top, false}, {first, false}});
  } else {
    file.AddBorder({{bottom}});
    file.AddBorder({{top, false}});
  }
  std::istringstream stream(file.Finish(isExtruded ? file.AddExtrusion(file.AddSpline(profile), {0, 0, 1})
                                                   : file.AddSplineSurface(surface)));
  const exchange::CadModel model = exchange::ReadStep(stream).value;

  double area = 0;
  for (const Interval& span : GetSpans(profile)) {
    constexpr int kSteps = 20;
    for (int i = 0; i < kSteps * kSteps; ++i) {
      // The division of whole numbers picks one of 20 columns and the remainder one of 20 rows.
      // For i = 45 these are column 2 and row 5, taken at their middles.
      const double u = span.low + (i / kSteps + 0.5) / kSteps * span.GetLength(), height = getHeight(u);
      SurfaceDerivatives d;
      EvaluateDerivatives(surface, u, (i % kSteps + 0.5) / kSteps * height, 1, Side::Right, Side::Right, d);
      // Each cell is as wide as its share of the span and as high as its share of the way to the
      // upper border at that u, so the height is part of the factor.
      area += d[1][0].Cross(d[0][1]).Length() * span.GetLength() * height / (kSteps * kSteps);
    }
  }
  ASSERT_EQ(model.faces.size(), 1);
  EXPECT_TRUE(model.faces[0].borders.empty());
  // Straight ends may lie beside the surface, so the area may be off by a hundredth there rather
  // than a thousandth.
  EXPECT_NEAR(Measure(model, 2e-3).area, area, (hasStraightEnds ? 1e-2 : 1e-3) * area);
}

TEST(ThinEdges, FacesRoundThemKeepTheirArea) {
  for (const Kind kind : {Kind::Open, Kind::SeamOnSide, Kind::SeamAtEdge}) {
    for (const double edgeRadius : {0.0, 0.1}) {
      for (const bool isExtruded : {false, true}) {
        for (const bool hasSeam : {true, false}) {
          // The borders of an open strip have loose ends, so without the uprights they can't
          // close.
          if (kind == Kind::Open && !hasSeam) continue;
          SCOPED_TRACE(testing::Message()
                       << "kind " << static_cast<int>(kind) << ", radius " << edgeRadius
                       << (isExtruded ? ", extruded" : "") << (hasSeam ? ", with its seam" : ""));
          CheckArea(kind, edgeRadius, isExtruded, hasSeam);
        }
      }
    }
  }
}

// Straight lines lie up to a millimetre beside the twisted surface.
TEST(ThinEdges, FacesWhoseEndsLieBesideThem) {
  CheckArea(Kind::Open, 0.1, false, true, true);
}

}  // namespace
