/*
 * Checks the contour offsetter against areas worked out by hand and against the definition of an
 * offset itself. Small builders turn vertex lists into contours, and tables of cases compare the
 * number and signed area of the resulting loops with closed formulas. For arbitrary shapes
 * IsOffsetRight runs the offset and hands input and result to OffsetChecker, which tests
 * distances, directions, crossings and random points; a fault leaves a drawing in the temporary
 * directory. Offset is expected to take contours as borders of regions, whichever way they run,
 * while OffsetVariant goes to the left of their direction. Random generators start from fixed
 * seeds, so a failing round can be repeated.
 */
#include "cadcam/offset/kr2dcontouroffsetter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/intersect/krintersection.h"
#include "cadcam/intersect/krpointlocation.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using namespace kr2dContourOffsetter;
using mathdef::kPi;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Contour = kr2dContour<double>;
using Contours = std::vector<Contour>;
using PolyLine = kr2dPolyLine<double>;

// A vertex with the bulge of the way to the next one: the tangent of a quarter of the sweep, 0 for a line.
struct Vertex {
  // A positive bulge turns counterclockwise and a negative one clockwise: 1 is a half circle,
  // tan(pi / 8) a quarter circle.
  double x, y, bulge = 0;
};

// About the origin, by radians.
void Turn(Vertex& vertex, double angle) {
  // Both old coordinates are kept, since y still needs the x that the next line replaces.
  const double x = vertex.x, y = vertex.y;
  vertex.x = x * std::cos(angle) - y * std::sin(angle);
  vertex.y = x * std::sin(angle) + y * std::cos(angle);
}

// The last vertex is joined to the first, so the contour always closes. A single vertex therefore
// gives one line without length, which is how the tests make a lone point, and two vertices give a
// line that goes out and comes back.
Contour MakeContour(const std::vector<Vertex>& vertices) {
  Contour contour;
  for (size_t i = 0; i < vertices.size(); ++i) {
    const Vertex &a = vertices[i], &b = vertices[(i + 1) % vertices.size()];
    const Point from(a.x, a.y), to(b.x, b.y);
    if (a.bulge == 0) {
      contour.AddGeometry(misc::MakeAutoPointer<Line>(from, to));
    } else {
      // With a sweep s and a chord of length c, the center lies c / (2 tan(s / 2)) from the
      // chord's middle, which is c (1 - b²) / (4b) for b = tan(s / 4). From (0, 0) to (2, 0) with
      // b = tan(pi / 8) the factor is 0.5 and left is (0, 2), so the center is (1, 1). A negative
      // bulge puts it on the other side.
      const Point chord = to - from, left(-chord.y, chord.x);
      const Point center = (from + to) * 0.5 + left * ((1 - a.bulge * a.bulge) / (4 * a.bulge));
      contour.AddGeometry(misc::MakeAutoPointer<Arc>(center, from, to, a.bulge < 0));
    }
  }
  return contour;
}
// Runs counterclockwise as long as x0 < x1 and y0 < y1. Boxes that serve as holes run the same
// way, so Offset has to tell holes by their position and not by their direction.
Contour MakeBox(double x0, double y0, double x1, double y1) {
  return MakeContour({{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}});
}
// A single arc that starts and ends in the same point; its angles are in degrees, unlike those of
// Turn.
Contour MakeCircle(const Point& center, double radius) {
  Contour circle;
  circle.AddGeometry(misc::MakeAutoPointer<Arc>(center, radius, 0.0, 360.0));
  return circle;
}

// Areas are signed, so clockwise loops such as the borders of holes count as negative. A ring with
// radii 6 and 2 gives 36 pi - 4 pi = 32 pi.
double GetArea(const Contours& contours) {
  double area = 0;
  for (const Contour& contour : contours) area += GetContourSignedArea(contour.GetElements());
  return area;
}
// Puts the elements of all contours into one, so that the box, the distance and the location of a
// point can be asked for all of them at once.
Contour Join(const Contours& contours) {
  Contour all;
  for (const Contour& contour : contours) all.AppendContour(contour);
  return all;
}

// Input black, result red.
std::string WriteSvg(const Contours& input, const Contours& result, const std::string& name) {
  // The name is the only thing that tells drawings apart, so a later fault under the same name
  // overwrites the file.
  const std::string path = (std::filesystem::temp_directory_path() / ("offset_" + name + ".svg")).string();
  std::ofstream file(path);
  kr2dBoundingBox<double> box = Join(input).GetBoundingBox();
  box.Extend(Join(result).GetBoundingBox());
  box.Inflate(0.05 * box.GetDiagonalLength());
  // The y axis of SVG points down. All y are negated, here and in the points below, so the view
  // starts at -max.y.
  file << "<svg xmlns='http://www.w3.org/2000/svg' viewBox='" << box.min.x << ' ' << -box.max.y << ' '
       << box.GetSizeX() << ' ' << box.GetSizeY() << "'>\n";
  for (const bool isResult : {false, true}) {
    for (const Contour& contour : isResult ? result : input) {
      // A contour without elements has nothing to polygonize.
      if (contour.GetElements().empty()) continue;
      file << "<polyline fill='none' stroke='" << (isResult ? "red" : "black") << "' stroke-width='"
           << box.GetDiagonalLength() / 1000 << "' points='";
      const auto outline = kr2dGeometryPolygonizer<double>::Polygonize(contour, 0.001);
      for (const Point& p : outline.GetPoints()) {
        file << p.x << ',' << -p.y << ' ';
      }
      file << "'/>\n";
    }
  }
  file << "</svg>\n";
  return path;
}

// What every offset of regions must fulfil; the answer names what doesn't.
class OffsetChecker {
 public:
  // The locator is built from input_, so input_ has to stay declared before it. The result is only
  // referred to and must outlive the checker, while input and result are also kept joined as
  // copies.
  OffsetChecker(const Contours& input, double distance, const Contours& result)
      : distance_(distance),
        input_(Join(input)),
        output_(Join(result)),
        inputLocator_(input_),
        result_(result) {
    // Ends meet within half this reach, and the flattest arcs count as lines.
    const double scale = krScaleCalculator<double>::GetScale(input_) + std::abs(distance);
    // The root lets the slack grow with the distance as well as with the size of the coordinates.
    // With a scale of 11 and a distance of 1 it is 120 * 5.0e-8 + 3.3e-7, or about 6.4e-6.
    slack_ = 120 * std::sqrt(scale * 2.3e-16 * std::abs(distance)) + 3e-8 * scale;
  }

  // Returns the first fault, or an empty string if there is none. Closedness comes first, as the
  // later steps take the result for the border of a region; the random points come last and find
  // whole loops that are missing or superfluous, which no check of existing elements can notice.
  std::string FindFault(std::mt19937& random) const {
    for (const Contour& contour : result_) {
      if (!contour.IsClosed()) return "open contour";
      for (const auto& element : contour.GetElements()) {
        const std::string fault = FindFaultOfElement(*element);
        if (!fault.empty()) return fault;
      }
    }
    if (HasCrossing()) return "crossing";
    return FindWrongPoint(random);
  }

 private:
  double GetDistance(const Point& p) const {
    // Rounding may leave a square just below zero, whose root would not be a number.
    return std::sqrt(std::max(0.0, krMinSquaredDistance::CalculateToGeometry(p, input_)));
  }
  // How far a point lies inside the wanted region, negative outside.
  double GetDepth(const Point& p) const {
    // The distance to the input counts as positive inside and negative outside, and the offset is
    // added. With an offset of 1, a point 0.25 outside has the depth 0.75 and belongs to the
    // result; with -1, a point 3 inside has the depth 2. On the border of a right result the depth
    // is zero.
    const bool isInside = inputLocator_.GetPointLocation(p, 0) != PointLocation::Outside;
    return distance_ + (isInside ? GetDistance(p) : -GetDistance(p));
  }
  static std::string At(const char* fault, const Point& p) {
    return std::string(fault) + " at " + std::to_string(p.x) + " " + std::to_string(p.y);
  }

  std::string FindFaultOfElement(const kr2dGeometry<double>& element) const {
    // The end is left out because in a closed contour the next element starts there. The uneven
    // parameters keep the samples from lying symmetrically.
    for (const double t : {0.0, 0.1, 0.37, 0.5, 0.8}) {
      const Point p = krGeometryEvaluator::GetPointFromParameter(element, t);
      if (std::abs(GetDepth(p)) > slack_) return At("wrong distance", p);
    }
    // The result must have its material on the left. Two points ten slacks to either side of the
    // middle are compared, and it is a fault only if the left one is clearly outside and the right
    // one clearly inside.
    const Point p = krGeometryEvaluator::GetPointFromParameter(element, 0.5);
    const Point ahead = krGeometryEvaluator::GetPointFromParameter(element, 0.5001) - p;
    const Point left = Point(-ahead.y, ahead.x) / ahead.Length() * (10 * slack_);
    // Both sides are right or wrong together, but for slivers.
    if (GetDepth(p + left) < -slack_ && GetDepth(p - left) > slack_) return At("wrong direction", p);
    return "";
  }

  bool HasCrossing() const {
    const auto& elements = output_.GetElements();
    // Consecutive elements share their ends, so a meeting counts only if it is farther than this
    // from both ends of both elements.
    const auto isInside = [&](const kr2dGeometry<double>& element, const Point& p) {
      return std::min(Distance(p, element.GetStartPoint()), Distance(p, element.GetEndPoint())) >
             std::max(1e-3, 10 * slack_);
    };
    // Each pair is looked at once. The effort grows with the square of the number of elements,
    // which suits small results only.
    for (size_t i = 0; i < elements.size(); ++i) {
      for (size_t k = 0; k < i; ++k) {
        const auto &a = *elements[i], &b = *elements[k];
        for (const auto& record : krIntersection::Intersect(a, b)) {
          if (!isInside(a, record.point) || !isInside(b, record.point)) continue;
          // Parts of the result may touch.
          const Point along = GetDirection(a, record.first), other = GetDirection(b, record.second);
          // The cross product divided by both lengths is the sine of the angle between the
          // directions. Below 1e-3, about 0.06 degrees, the elements touch or run along each other
          // and do not cross.
          if (std::abs(along.Cross(other)) > 1e-3 * along.Length() * other.Length()) return true;
        }
      }
    }
    return false;
  }
  // A short chord stands in for the tangent, for lines and arcs alike. At the ends of the element
  // the parameters are clamped, so the chord reaches to one side only, but it never loses its
  // whole length.
  static Point GetDirection(const kr2dGeometry<double>& element, double t) {
    return krGeometryEvaluator::GetPointFromParameter(element, std::min(1.0, t + 1e-5)) -
           krGeometryEvaluator::GetPointFromParameter(element, std::max(0.0, t - 1e-5));
  }

  std::string FindWrongPoint(std::mt19937& random) const {
    kr2dBoundingBox<double> box = input_.GetBoundingBox();
    // The margin of a tenth leaves room for points outside even the largest offset. A 10 by 10
    // square with a distance of 10 is sampled from -11 to 21, while its offset reaches from -10 to
    // 20.
    box.Inflate(std::abs(distance_) * 1.1);
    const krPointLocator outputLocator(output_);
    std::uniform_real_distribution<double> x(box.min.x, box.max.x), y(box.min.y, box.max.y);
    for (int i = 0; i < 100; ++i) {
      const Point p(x(random), y(random));
      const double depth = GetDepth(p);
      // So close to the wanted border rounding decides the side, so such points prove nothing.
      if (std::abs(depth) < slack_) continue;
      const bool isInside = outputLocator.GetPointLocation(p, 0) != PointLocation::Outside;
      if (isInside != (depth > 0)) return At(isInside ? "too much" : "missing", p);
    }
    return "";
  }

  const double distance_;
  double slack_;
  const Contour input_, output_;
  const krPointLocator inputLocator_;
  const Contours& result_;
};

// Offsets and checks. On a fault the message tells where the drawing is.
testing::AssertionResult IsOffsetRight(const Contours& input, double distance, const std::string& name,
                                       Contours* output = nullptr) {
  // Each call starts from the same seed, so a case is checked at the same points no matter which
  // cases ran before it.
  std::mt19937 random(1);
  Contours result;
  std::string fault;
  try {
    // An exception of the library becomes a fault like any other, so that the remaining cases
    // still run and the message names the distance and the drawing.
    result = Offset(input, distance);
    fault = OffsetChecker(input, distance, result).FindFault(random);
  } catch (const misc::krException& exception) {
    fault = "exception " + ToNarrowString(exception.GetMessage());
  }
  // The caller gets the result even on a fault; it stays empty if the offset itself raised.
  if (output) *output = result;
  if (fault.empty()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << fault << ", distance " << distance << ", see "
                                     << WriteSvg(input, result, name);
}

// The area is the signed sum over all loops, so it also shows whether holes run against the outer
// borders.
struct OffsetCase {
  const char* name;
  Contours input;
  double distance;
  size_t loops;
  double area;
};

TEST(Offset, HasTheKnownArea) {
  // Teeth and gaps are all 1 wide, and so is the back that joins them. Half a unit therefore makes
  // walls meet exactly, inwards as well as outwards.
  const Contour comb = MakeContour({{0, 0},
                                    {7, 0},
                                    {7, 5},
                                    {6, 5},
                                    {6, 1},
                                    {5, 1},
                                    {5, 5},
                                    {4, 5},
                                    {4, 1},
                                    {3, 1},
                                    {3, 5},
                                    {2, 5},
                                    {2, 1},
                                    {1, 1},
                                    {1, 5},
                                    {0, 5}});
  const Contour spiral = MakeContour({{0, 0},
                                      {14, 0},
                                      {14, 14},
                                      {0, 14},
                                      {0, 4},
                                      {10, 4},
                                      {10, 10},
                                      {4, 10},
                                      {4, 8},
                                      {8, 8},
                                      {8, 6},
                                      {2, 6},
                                      {2, 12},
                                      {12, 12},
                                      {12, 2},
                                      {0, 2}});
  // A convex outline of area A and length L grows to A + L d + pi d², so the square gives 100 + 40
  // + pi; shrinking keeps its corners sharp and gives 64. For the merging islands, 2 (32 + pi)
  // loses the strip 1 * 4 between them and a lens of 2 pi / 3 - sqrt(0.75). The comb at -0.5 keeps
  // only its six inner corners, each 0.25 (1 - pi / 4), in four specks.
  const OffsetCase cases[] = {
      {"corners_grow_round", {MakeBox(0, 0, 10, 10)}, 1, 1, 140 + kPi},
      {"clockwise_too", {MakeContour({{0, 0}, {0, 10}, {10, 10}, {10, 0}})}, 1, 1, 140 + kPi},
      {"square_shrinks", {MakeBox(0, 0, 10, 10)}, -1, 1, 64},
      {"circle_grows", {MakeCircle({3, 4}, 5)}, 1, 1, 36 * kPi},
      {"circle_shrinks", {MakeCircle({3, 4}, 5)}, -1, 1, 16 * kPi},
      {"circle_vanishes", {MakeCircle({3, 4}, 5)}, -5, 0, 0},
      {"slot_closes", {MakeBox(0, 0, 10, 2)}, -1, 0, 0},
      {"square_vanishes", {MakeBox(0, 0, 2, 2)}, -1, 0, 0},
      {"hole_closes", {MakeBox(0, 0, 10, 10), MakeBox(4, 1, 6, 9)}, 1, 1, 140 + kPi},
      {"ring_vanishes", {MakeCircle({0, 0}, 5), MakeCircle({0, 0}, 3)}, -1, 0, 0},
      {"hole_shrinks", {MakeCircle({0, 0}, 5), MakeCircle({0, 0}, 3)}, 1, 2, 32 * kPi},
      {"islands_merge", {MakeBox(0, 0, 4, 4), MakeBox(5, 0, 9, 4)}, 1, 1, 60 + 4 * kPi / 3 + std::sqrt(0.75)},
      {"islands_apart", {MakeBox(0, 0, 4, 4), MakeBox(7, 0, 11, 4)}, 1, 2, 2 * (32 + kPi)},
      {"common_side", {MakeBox(0, 0, 4, 4), MakeBox(4, 0, 8, 4)}, 1, 1, 32 + 24 + kPi},
      {"common_side_shrinks", {MakeBox(0, 0, 4, 4), MakeBox(4, 0, 8, 4)}, -1, 2, 8},
      {"comb_shrinks", {comb}, -0.25, 1, 0.5 * 6.5 + 4 * 0.5 * 4 + 6 * 0.0625 * (1 - kPi / 4)},
      {"comb_teeth_vanish", {comb}, -0.5, 4, 1.5 - 3 * kPi / 8},
      {"comb_gaps_close", {comb}, 0.5, 1, 45.5 + 5 * kPi / 8},
      {"spiral_shrinks", {spiral}, -0.5, 1, 62.5 - 3 * kPi / 8},
      {"spiral_grows", {spiral}, 0.5, 1, 186.5 + 5 * kPi / 8},
      {"spiral_closes_but_for_corners", {spiral}, 1, 5, 246 + 5 * kPi / 2},
      {"point_grows", {MakeContour({{3, 3}})}, 2, 1, 4 * kPi},
      {"point_in_material", {MakeBox(0, 0, 10, 10), MakeContour({{5, 5}})}, -1, 2, 64 - kPi},
      {"nearly_straight_arc", {MakeContour({{0, 0, 1e-9}, {10, 0}, {10, 10}, {0, 10}})}, 1, 1, 140 + kPi},
      {"touching_itself",
       {MakeContour({{0, 0}, {4, 4}, {8, 0}, {8, 8}, {4, 4}, {0, 8}})},
       -0.5,
       2,
       32 * std::pow(1 - 0.125 / (std::sqrt(2) - 1), 2)},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    Contours result;
    // The checker can't tell one loop too many where loops coincide, and the area alone can't tell
    // a wrong shape, so each case goes through both.
    EXPECT_TRUE(IsOffsetRight(row.input, row.distance, row.name, &result));
    EXPECT_EQ(result.size(), row.loops);
    EXPECT_NEAR(GetArea(result), row.area, 1e-6);
  }
}

// Far inside only the innermost points of a toothed outline count.
TEST(Offset, LeavesTeethBehind) {
  constexpr int kTeeth = 4000;
  // Whole numbers give the inner points of the outline at radius 100, halves the tips between them
  // at 101.
  const auto getPoint = [](double radius, double tooth) {
    const double angle = 2 * kPi * tooth / kTeeth;
    return Point(std::cos(angle), std::sin(angle)) * radius;
  };
  kr2dPolyLine<double> outline;
  for (int i = 0; i < kTeeth; ++i) {
    outline.AddPoint(getPoint(100, i));
    outline.AddPoint(getPoint(101, i + 0.5));
  }
  outline.Close();
  for (const double distance : {-1.0, -10.0, -40.0}) {
    const Contours result = Offset({Contour(outline)}, distance);
    EXPECT_EQ(result.size(), 1u);
    // The border consists of scallops around inner points that are 0.157 apart. At a distance of 1
    // they are 1 - sqrt(1 - 0.0785²), or about 0.0031, high and a third of that on average, which
    // over a length of 622 makes an area of about 0.64. Larger distances flatten them.
    EXPECT_NEAR(GetArea(result), kPi * std::pow(100 + distance, 2), 0.7) << distance;
    for (const Contour& contour : result) {
      for (const auto& element : contour.GetElements()) {
        const double radius = element->GetStartPoint().Length();
        EXPECT_NEAR(radius, 100 + distance, 0.0035) << distance;
      }
    }
  }
}

// Files have both zeros where an outline lies on an axis.
TEST(Offset, TakesCombsThatStandOnAnAxis) {
  constexpr int kTeeth = 500;
  std::vector<Vertex> comb;
  for (int i = 0; i < kTeeth; ++i) {
    // Zeros of either sign compare equal but differ in their bits. The periods of 3 and 2 bring
    // all four combinations of signs within six teeth.
    const double left = i % 3 == 1 ? -0.0 : 0.0, right = i % 2 == 1 ? -0.0 : 0.0;
    // The outer sides of the first and the last tooth run straight up to the back at y = 5, so
    // they have no vertex at y = 3.
    if (i > 0) comb.push_back({i * 1.0, 3});
    comb.insert(comb.end(), {{i * 1.0, left}, {i + 0.6, right}});
    if (i + 1 < kTeeth) comb.push_back({i + 0.6, 3});
  }
  comb.insert(comb.end(), {{kTeeth - 0.4, 5}, {0, 5}});
  constexpr double kDistance = 0.1, kArea = 0.6 * 3 * kTeeth + 2 * (kTeeth - 0.4);
  constexpr double kLength = 2 * (kTeeth - 0.4) + 2 * 3 * (kTeeth - 1) + 2 * 5;
  // In units of the squared distance, each of the 2 * 500 + 2 outer corners adds a quarter circle.
  // At each of the 2 * 499 inner corners two strips overlap in a unit square, which the length
  // term has counted twice.
  constexpr double kCorners = (2 * kTeeth + 2) * kPi / 4 - 2 * (kTeeth - 1);
  EXPECT_NEAR(GetArea(Offset({MakeContour(comb)}, kDistance)),
              kArea + kLength * kDistance + kCorners * kDistance * kDistance, 1e-6);
}

TEST(OffsetVariant, GoesToTheLeft) {
  const Contour clockwise = MakeContour({{0, 0}, {0, 10}, {10, 10}, {10, 0}});
  Contour line;
  line.AddGeometry(misc::MakeAutoPointer<Line>(Point(0, 0), Point(10, 0)));
  // Results keep the direction of the input, hence the negative areas of clockwise squares. An
  // open line gets an open result that runs along one side and by a half circle round each end: 10
  // + 2 pi.
  const struct {
    const char* name;
    Contour input;
    double distance;
    size_t loops;
    bool areClosed;
    double size;  // the area of closed ones, the length of others
  } cases[] = {
      {"left_of_clockwise", clockwise, 1, 1, true, -140 - kPi},
      {"right_of_clockwise", clockwise, -1, 1, true, -64},
      {"point_shrinks", MakeContour({{3, 3}}), 1, 0, true, 0},
      {"point_grows", MakeContour({{3, 3}}), -1, 1, true, kPi},
      {"around_the_ends", line, 1, 1, false, 10 + 2 * kPi},
      {"around_the_ends_on_the_right", line, -1, 1, false, 10 + 2 * kPi},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    const Contours result = OffsetVariant({row.input}, row.distance);
    EXPECT_EQ(result.size(), row.loops);
    for (const Contour& contour : result) EXPECT_EQ(contour.IsClosed(), row.areClosed);
    EXPECT_NEAR(row.areClosed ? GetArea(result) : Join(result).GetLength(), row.size, 1e-6);
  }
}

// The offsets of both walls nearly coincide, or cross somewhere.
TEST(Offset, ClosesSlotsThatAreSlightlyOblique) {
  std::mt19937 random(1);
  // The noise goes from mere rounding, 1e-14, up to 1e-4, evenly by order of magnitude, as trouble
  // may start at any of them.
  std::uniform_real_distribution<double> angle(0, 6), noise(-1, 1), magnitude(-14, -4);
  for (int round = 0; round < 1000; ++round) {
    SCOPED_TRACE(round);
    const double size = std::pow(10, magnitude(random)), turn = angle(random);
    std::vector<Vertex> vertices{{0, 0}, {5, 0}, {5, 3}, {3, 3}, {3, 1}, {2, 1}, {2, 4}, {0, 4}};
    for (Vertex& vertex : vertices) {
      // Only x moves, before the turn, so the walls of the slot, which is 1 wide, lean a little
      // while its depth stays the same.
      vertex.x += size * noise(random);
      Turn(vertex, turn);
    }
    const Contours slotted{MakeContour(vertices)};
    // The outline is counterclockwise, so its right side is outside and both calls mean the same
    // offset. The parts left and right of the closed slot grow to 3 * 5 + 3 * 4 = 27, less six
    // rounded corners of 0.25 (1 - pi / 4) each.
    for (const Contours& result : {Offset(slotted, 0.5), OffsetVariant(slotted, -0.5)}) {
      for (const Contour& contour : result) EXPECT_TRUE(contour.IsClosed());
      EXPECT_NEAR(GetArea(result), 25.5 + 3 * kPi / 8, 1e-3);
    }
  }
}

TEST(Offset, TakesPolylines) {
  const PolyLine square({{0, 0}, {5, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 0}});
  // The speck is far smaller than the distance and grows to almost a full circle, which adds the
  // second pi. The empty polyline adds nothing, but a distance of zero has to return it too.
  const PolyLine speck({{20, 0}, {20 + 1e-8, 0}, {20, 1e-8}, {20, 0}}), empty;
  const std::vector<PolyLine> polylines{square, speck, empty};
  EXPECT_NEAR(GetArea(OffsetPolylines(polylines, 1)), 140 + 2 * kPi, 1e-6);
  EXPECT_NEAR(GetArea(OffsetPolylinesVariant(polylines, -1)), 140 + 2 * kPi, 1e-6);
  EXPECT_EQ(OffsetPolylines(polylines, 0).size(), 3u);

  // The sign is that of OffsetPolylinesVariant: -1 makes the counterclockwise square grow. The
  // wider bound on the area allows for arcs that became chords.
  const auto outlines = OffsetPolylinesToPolylines(polylines, -1, 0.01);
  ASSERT_EQ(outlines.size(), 2u);
  EXPECT_NEAR(GetArea(kr2dContourUtils::ToContours(outlines)), 140 + 2 * kPi, 0.05);
  EXPECT_EQ(OffsetPolylinesToPolylines(polylines, 1e-13, 0.01).size(), 3u);
  EXPECT_TRUE(OffsetPolylinesToPolylines({}, 1, 0.01).empty());
}

TEST(Offset, TellsOpenContours) {
  Contour open;
  open.AddGeometry(misc::MakeAutoPointer<Line>(Point(0, 0), Point(10, 0)));
  EXPECT_EQ(Offset({open}, 0).size(), 1u);
  EXPECT_TRUE(Offset({Contour()}, 1).empty());
  try {
    Offset({open}, 1);
    // Without this the test would pass if nothing were raised.
    FAIL();
  } catch (const misc::krException& exception) {
    // The whole text is compared, so renaming the class or the method it mentions breaks this
    // test.
    EXPECT_EQ(ToNarrowString(exception.GetMessage()),
              "cadcam::kr2dContourOffsetterImpl::ValidateInput: Doesn't support open contours.");
  }
}

TEST(Offset, RaisesForNumbersThatAreNotFinite) {
  for (const double bad : {std::nan(""), std::numeric_limits<double>::infinity()}) {
    // The list holds function pointers, so both functions need the same signature and must not be
    // overloaded.
    for (const auto& offset : {Offset, OffsetVariant}) {
      EXPECT_THROW(offset({MakeBox(0, 0, 10, 10)}, bad), misc::krException);
      EXPECT_THROW(offset({MakeBox(0, bad, 10, 10)}, 1), misc::krException);
    }
  }
}

// What is left then is smaller than the reach within which ends meet.
TEST(Offset, IsRightJustBeforeNothingIsLeft) {
  const Contours triangle{MakeContour({{0, 0, 0.22}, {10, 0, -0.04}, {1, 3, 0.08}})};
  double some = 0, none = 5;
  // Halves the range in which the last bit of the triangle vanishes. Something is left at a
  // distance of some and nothing at none, and each step keeps it so; the conditional picks the
  // variable that is set.
  while (none - some > 1e-12) {
    const double middle = (some + none) / 2;
    (Offset(triangle, -middle).empty() ? none : some) = middle;
  }
  // Goes back from that limit in 35 steps, from 1e-9 to almost 1e-3.
  for (double left = 1e-9; left < 1e-3; left *= 1.5) {
    EXPECT_TRUE(IsOffsetRight(triangle, left - some, "little_left"));
  }
}

// Vertices on a coarse grid give crossings in vertices, sides on top of each other and gaps that just close.
// Where the grid is turned, all that holds but for rounding and some noise.
Contours MakeRandomContours(std::mt19937& random, bool isOnGrid, bool isTurned) {
  std::uniform_real_distribution<double> coordinate(0, 10), bulge(0.01, 1);
  const double bulges[] = {0, 0, 0, 1, -1, std::tan(kPi / 8), -std::tan(kPi / 8)};
  const double angle = isTurned ? coordinate(random) : 0, dx = isTurned ? 10 * coordinate(random) : 0;
  // Between 1e-10 and 1e-5; each coordinate is moved by up to ten times that.
  const double noise = isTurned ? std::pow(10, coordinate(random) / 2 - 10) : 0;
  Contours contours;
  for (size_t count = 1 + random() % 3; count > 0; --count) {
    std::vector<Vertex> vertices(3 + random() % 8);
    for (size_t i = 0; i < vertices.size(); ++i) {
      Vertex& vertex = vertices[i];
      // Draws again while the vertex equals the one before it or, for the last one, the first.
      // Sides without length and arcs without radius thus never arise.
      do {
        vertex = isOnGrid ? Vertex{double(random() % 11), double(random() % 11), bulges[random() % 7]}
                          : Vertex{coordinate(random), coordinate(random),
                                   bulge(random) * (int(random() % 3) - 1)};
      } while ((i > 0 && vertices[i - 1].x == vertex.x && vertices[i - 1].y == vertex.y) ||
               (i + 1 == vertices.size() && vertices[0].x == vertex.x && vertices[0].y == vertex.y));
    }
    for (Vertex& vertex : vertices) {
      vertex.x += noise * coordinate(random);
      vertex.y += noise * coordinate(random);
      Turn(vertex, angle);
      // The shift follows the turn about the origin and takes the shape up to 100 away, where
      // coordinates have fewer digits left for details.
      vertex.x += dx;
    }
    contours.push_back(MakeContour(vertices));
  }
  return contours;
}

TEST(Offset, IsRightForRandomContours) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> magnitude(-2, 3);
  int faults = 0;
  for (int round = 0; round < 4000; ++round) {
    // Of four rounds the first has free coordinates, the second lies on the grid, and the last two
    // are turned grids. On grids the distance is a multiple of 0.25, so that gaps can close
    // exactly; otherwise it goes from 0.01 to 1000.
    const bool isOnGrid = round % 4 != 0;
    const Contours input = MakeRandomContours(random, isOnGrid, round % 4 > 1);
    const double size = isOnGrid ? 0.25 * double(1 + random() % 4) : std::pow(10, magnitude(random));
    const double distance = random() % 2 ? size : -size;
    const std::string name = "random" + std::to_string(round);
    Contours result;
    auto answer = IsOffsetRight(input, distance, name, &result);
    // Back again, or further on: most arcs shrink to nothing or meet others of the same kind.
    if (answer && round % 4 == 3 && !result.empty())
      answer = IsOffsetRight(result, random() % 2 ? size : -size, name + "again");
    EXPECT_TRUE(answer);
    // Every fault writes a drawing, so the test gives up after twenty.
    if (!answer && ++faults == 20) FAIL() << "in " << round << " rounds";
  }
}

// The square always keeps its other corners. What only goes out and comes back has offsets on both sides, on
// the side where the offset goes, and none on the other.
TEST(OffsetVariant, KnowsOnWhichSideDeadEndsLie) {
  // The given points come before the corner (10, 0), to which the outline returns, so they form a
  // dead end there. The square itself runs counterclockwise, which makes a positive distance go
  // inwards.
  const auto makeSquare = [](std::vector<Vertex> atCorner) {
    atCorner.insert(atCorner.end(), {{10, 0}, {10, 10}, {0, 10}, {0, 0}});
    return Contours{MakeContour(atCorner)};
  };
  const double round = 140 + kPi;
  // The slit outside adds a strip of 2 * 5 and a half circle at its tip, but a unit square and a
  // quarter circle of that already belong to the grown square: 10 - 1 - pi / 4 + pi / 2. The
  // triangle that is run through both ways leaves a small loop within it and a clockwise one
  // around everything, so its total is negative.
  const OffsetCase cases[] = {
      {"inwards", makeSquare({}), 1, 1, 64},
      {"outwards", makeSquare({}), -1, 1, round},
      {"slit outside, inwards", makeSquare({{10, 0}, {10, -5}}), 1, 1, 64},
      {"slit outside, outwards", makeSquare({{10, 0}, {10, -5}}), -1, 1, round + 2 * 5 - 1 + kPi / 4},
      {"two slits outside, inwards", makeSquare({{10, 0}, {10, -5}, {10, 0}, {15, 0}}), 1, 1, 64},
      {"slit inside, inwards", makeSquare({{10, 0}, {5, 5}}), 1, 1, 64 - (8 * std::sqrt(2) - 1 + kPi / 2)},
      {"slit inside, outwards", makeSquare({{10, 0}, {5, 5}}), -1, 1, round},
      {"only a slit, inwards", {MakeContour({{0, 0}, {10, 0}})}, 1, 0, 0},
      {"only a slit, outwards", {MakeContour({{0, 0}, {10, 0}})}, -1, 1, 20 + kPi},
      {"triangle and slit, there and back",
       {MakeContour({{10, 0}, {0, 0}, {10, 0}, {0, 10}, {0, 0}, {-5, 0}, {0, 0}, {0, 10}})},
       1,
       2,
       50 * std::pow(1 - 1 / (10 - std::sqrt(50)), 2) - (50 + 20 + std::sqrt(200) + kPi + 9 + kPi / 4)},
      {"slit apart, inwards", {makeSquare({})[0], MakeContour({{4, 5}, {6, 5}})}, 1, 2, 64 - 4 - kPi},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    const Contours result = OffsetVariant(row.input, row.distance);
    EXPECT_EQ(result.size(), row.loops);
    EXPECT_NEAR(GetArea(result), row.area, 1e-6);
    for (const Contour& contour : result) EXPECT_TRUE(contour.IsClosed());
  }
}

}  // namespace
}  // namespace cadcam
