// Faces as other programs write them.
#include "nurbs/opencascade/tests/stepface.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "mathdef/krangles.h"
#include "misc/tests/childprocess.h"
#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/kit/kitfit.h"
#include "nurbs/opencascade/tests/measuremodel.h"

namespace {

using namespace kit;
using mathdef::kPi;
const Point kX(1, 0, 0), kY(0, 1, 0), kZ(0, 0, 1);

// Sends a file's text through the reader and measures what comes back. The expectations don't stop
// the test, since gtest's ASSERT macros can't be used in a function that returns a value. A model
// without faces counts as area 0, so the caller's comparison fails as well.
double ReadArea(const std::string& file, double tolerance = 5e-3) {
  std::istringstream stream(file);
  const Result<exchange::CadModel> model = exchange::ReadStep(stream);
  EXPECT_EQ(model.value.faces.size(), 1);
  EXPECT_EQ(model.value.failedFaces, 0);
  return model.value.faces.empty() ? 0 : Measure(model.value, tolerance).area;
}

// Each end is a border of its own. The last two walls have only one: they end in a tip.
TEST(StepFace, ClosedWallsWithoutSeams) {
  // Both profiles are straight, as their middle points lie halfway between their ends. The first
  // goes from radius 10 to radius 6 over a height of 8. The second reaches the axis at z = 12.
  const Curve slope{2, {{10, 0, 0, 1}, {8, 0, 4, 1}, {6, 0, 8, 1}}, {0, 0, 0, 1, 1, 1}};
  const Curve spire{2, {{10, 0, 0, 1}, {5, 0, 6, 1}, {0, 0, 12, 1}}, {0, 0, 0, 1, 1, 1}};
  std::vector<Point> places;
  for (int i = 0; i <= 12; ++i) {
    // The remainder makes place 12 the very same numbers as place 0, so the curve closes exactly.
    // The radius is 22 at places 0, 3, 6 and 9, and 20 between them.
    const double angle = i % 12 * kPi / 6, radius = i % 3 == 0 ? 22 : 20;
    places.push_back({radius * std::cos(angle), radius * std::sin(angle), 0});
  }
  const Curve cam = Interpolate(places, 3).value;
  const auto addRing = [](StepFace& face, double radius, double z, bool isForward) {
    face.AddBorder(face.AddCircle({0, 0, z}, kZ, kX, radius), {radius, 0, z}, isForward);
  };

  StepFace side;
  Curve top = cam;
  // Moving the control points moves the whole curve, so the wall has the same height of 7
  // everywhere and its area is 7 times the length of the curve.
  for (cadcam::krControlPoint& p : top.points) p.z += 7;
  side.AddBorder(side.AddSpline(cam), places[0], true);
  // The upper border runs against the lower one. Both then have the wall on their left.
  side.AddBorder(side.AddSpline(top), places[0] + Point(0, 0, 7), false);
  EXPECT_NEAR(ReadArea(side.Finish(side.AddExtrusion(side.AddSpline(cam), kZ))), 7 * GetLength(cam), 0.5);

  StepFace turned;
  addRing(turned, 10, 0, true);
  addRing(turned, 6, 8, false);
  EXPECT_NEAR(ReadArea(turned.Finish(turned.AddRevolution(turned.AddSpline(slope), {}, kZ))),
              kPi * 16 * std::hypot(4, 8), 0.2);

  // Some programs write the tip, too.
  for (const bool hasTip : {false, true}) {
    // The same cone twice: once as a turned spline, once as a conical surface. Both must give the
    // area π · 10 · √(10² + 12²), about 491.
    StepFace pointed, cone;
    for (StepFace* face : {&pointed, &cone}) {
      addRing(*face, 10, 0, true);
      if (hasTip) face->AddTip({0, 0, 12});
    }
    const double area = kPi * 10 * std::hypot(10, 12);
    EXPECT_NEAR(ReadArea(pointed.Finish(pointed.AddRevolution(pointed.AddSpline(spire), {}, kZ))), area, 0.2);
    // A conical surface widens along its axis, starting from the radius given at its place. With
    // the axis downwards, the radius of 10 at z = 0 shrinks to 0 at z = 12.
    const std::string down = cone.AddPlace({}, -kZ, kX);
    EXPECT_NEAR(ReadArea(cone.Finish(cone.Add("CONICAL_SURFACE(''," + down + ",10.," +
                                              StepFace::Write(std::atan2(10, 12)) + ")"))),
                area, 0.2);
  }
}

// A knob whose seam ends at its tip. Its lengths are written with the digits that such files have.
TEST(StepFace, TipsOfPartsInInches) {
  const Point profile[] = {
      {0.581997130391, 0.452996491213, 0.778116688943},  {0.594893747989, 0.383006257638, 0.774667200012},
      {0.667125408129, 0.279839851819, 0.755948232042},  {0.830579767795, 0.169161558313, 0.713844209292},
      {0.895204843357, -0.030078101967, 0.696873988072}, {0.947451925909, -0.277255247366, 0.682975012693},
      {0.901084788275, -0.462842579064, 0.694467175669}, {0.830850093470, -0.563331014249, 0.712250799872}};
  const Point centre(0.248607100521, 0.171404506410, 0.862938589711),
      axis(0.613210188805, -0.773813189340, -0.158702275814),
      x(0.749924769635, 0.633410676428, -0.190797680475);
  double areas[2];
  for (const bool inch : {false, true}) {
    // The part keeps its real size: its numbers are written as they are for inches, and 25.4 times
    // as large for millimetres.
    const double unit = inch ? 1 : 25.4;
    Curve curve{3, {}, {0, 0, 0, 0, 1, 2, 3, 4, 5, 5, 5, 5}};
    for (const Point& p : profile) curve.points.push_back(ToControlPoint(unit * p));
    StepFace face;
    const std::string foot = face.AddVertex(GetStart(curve)), tip = face.AddVertex(GetEnd(curve)),
                      spline = face.AddSpline(curve), seam = face.AddEdge(foot, tip, spline),
                      ring = face.AddEdge(foot, foot,
                                          face.AddCircle(unit * centre, axis, x, unit * 0.44456463284));
    // The seam is walked to the tip and back again, so that one closed border holds both the ring
    // and the tip.
    face.AddBorder({{ring}, {seam}, {seam, false}});
    // The tolerance shrinks with the unit, so both parts are measured equally finely: 5e-3 for
    // millimetres and 5e-3 / 25.4 for inches.
    areas[inch] =
        ReadArea(face.Finish(face.AddRevolution(spline, unit * centre, axis), inch), 5e-3 * unit / 25.4);
  }
  // Two areas of 0 would agree with each other too, so the size is checked before the comparison.
  EXPECT_GT(areas[0], 1000);
  // The area read from the inch file is expected in square inches, hence the factor 25.4 twice.
  EXPECT_NEAR(areas[1] * 25.4 * 25.4, areas[0], 1);
}

// A border cuts a ball in two: the face is what lies on its left.
TEST(StepFace, BallsKeepTheSideOfTheirBorder) {
  constexpr double kRadius = 20, kWhole = 4 * kPi * kRadius * kRadius;
  const struct {
    const char* name;
    double tilt, turn, size;  // of the border's axis against that of the ball, and of the border; in degrees
  } cases[] = {{"round the pole", 0, 0, 30},      {"beside the pole", 31, 50, 30},
               {"next to the pole", 30.1, 0, 30}, {"past the pole", 29.95, 200, 30},
               {"across the seam", 90, 10, 25},   {"away from the seam", 80, 120, 40},
               {"half a ball", 70, 300, 90}};
  // The tilt less the size tells how far the border stays from the pole. 30.1 and 30 leave it 0.1
  // degrees outside, while 29.95 puts it 0.05 degrees inside. With a tilt of 90, a turn of 10 and
  // a size of 25, the border reaches from -15 to 35 degrees and so crosses the seam at 0.
  for (const auto& [name, tilt, turn, size] : cases) {
    SCOPED_TRACE(name);
    const double a = tilt * kPi / 180, b = turn * kPi / 180, c = size * kPi / 180;
    // The second vector is at right angles to the axis and has length 1, so the circle's start can
    // be computed from it below.
    const Point axis(std::sin(a) * std::cos(b), std::sin(a) * std::sin(b), std::cos(a)),
        x(std::cos(a) * std::cos(b), std::cos(a) * std::sin(b), -std::sin(a));
    // The area of a cap is 2πr²(1 - cos c). For a size of 30 degrees that is about 337 of the
    // ball's 5027, so picking the wrong side can't go unnoticed.
    const double cap = 2 * kPi * kRadius * kRadius * (1 - std::cos(c));
    for (const bool isForward : {true, false}) {
      StepFace face;
      const Point centre = kRadius * std::cos(c) * axis;
      face.AddBorder(face.AddCircle(centre, axis, x, kRadius * std::sin(c)),
                     centre + kRadius * std::sin(c) * x, isForward);
      // Forwards, the circle runs counterclockwise about an axis that points out of the ball, and
      // the cap is on its left. Backwards, the rest of the ball is.
      EXPECT_NEAR(ReadArea(face.Finish(face.AddBall(kRadius))), isForward ? cap : kWhole - cap, 1);
    }
  }
}

// All of it, without any edge. Some programs write no border at all.
TEST(StepFace, WholeBall) {
  for (const bool hasTip : {true, false}) {
    StepFace face;
    if (hasTip) face.AddTip({0, 0, -20});
    EXPECT_NEAR(ReadArea(face.Finish(face.AddBall(20))), 1600 * kPi, 2);
  }
  // A plane has no end then.
  StepFace endless;
  std::istringstream stream(endless.Finish(endless.Add("PLANE(''," + endless.AddPlace({}, kZ, kX) + ")")));
  EXPECT_EQ(exchange::ReadStep(stream).status, Status::InvalidInput);
}

// The control points of this hole reach beyond the outline.
TEST(StepFace, HolesAreNoOutline) {
  // A closed curve of degree 5 without clamped ends: the first five of its 24 points come again at
  // the end, which makes 29 points and 35 knots. Its control points alternate between radius 15
  // and radius 1, but the curve averages them and stays near radius 8, well inside the square of
  // 20 by 20.
  Curve ring{5, {}, {}};
  constexpr int kCount = 24;
  for (int i = 0; i < kCount + ring.degree; ++i) {
    const double angle = i % kCount * 2 * kPi / kCount, radius = i % 2 == 0 ? 15 : 1;
    ring.points.push_back(ToControlPoint({radius * std::cos(angle), radius * std::sin(angle), 0}));
  }
  for (size_t i = 0; i < ring.points.size() + 6; ++i) ring.knots.push_back(static_cast<double>(i));
  const Curve hole = CutPiece(ring, ring.GetDomain());
  StepFace face;
  const Point corners[] = {{-10, -10, 0}, {10, -10, 0}, {10, 10, 0}, {-10, 10, 0}};
  std::vector<std::string> vertices;
  std::vector<StepFace::Side> sides;
  for (const Point& corner : corners) vertices.push_back(face.AddVertex(corner));
  // Neighbouring sides share a vertex, and the last one returns to the first. The corners go
  // counterclockwise, which puts the plate on the left of its outline.
  for (size_t i = 0; i < 4; ++i) {
    const size_t next = (i + 1) % 4;
    sides.push_back(
        {face.AddEdge(vertices[i], vertices[next], face.AddSpline(MakeLine(corners[i], corners[next])))});
  }
  face.AddBorder(sides);
  // The hole was drawn counterclockwise too, so it is walked backwards to have the plate on its
  // left.
  face.AddBorder(face.AddSpline(hole), GetStart(hole), false);
  EXPECT_NEAR(ReadArea(face.Finish(face.Add("PLANE(''," + face.AddPlace({}, kZ, kX) + ")"))),
              400 - std::abs(GetLoopArea(hole)), 0.5);
}

// A small fillet that ends at a slant. Parameter curves aren't in the file: the reader makes them.
TEST(StepFace, BordersAreExactWhateverTheFileClaims) {
  constexpr double kRadius = 2;
  std::vector<Point> places;
  for (int i = 0; i <= 24; ++i) {
    const double angle = i * kPi / 24;
    // The height is 3 + 0.2x, so the upper border lies in a slanted plane, between z = 2.6 and z =
    // 3.4.
    places.push_back({kRadius * std::cos(angle), kRadius * std::sin(angle), 3 + 0.4 * std::cos(angle)});
  }
  const Curve cut = Interpolate(places, 3).value;
  StepFace face;
  // The file claims a hundred times the gap that the test allows at its end. A reader that settled
  // for the claimed accuracy would fail.
  face.claimedAccuracy = 0.1;
  const Point low[] = {{kRadius, 0, 0}, {-kRadius, 0, 0}};
  const std::string a = face.AddVertex(low[0]), b = face.AddVertex(low[1]), c = face.AddVertex(places.back()),
                    d = face.AddVertex(places.front());
  // Along the lower half circle, up at x = -2, back along the cut and down at x = 2. The last two
  // edges were made in the other direction and are therefore walked backwards.
  face.AddBorder({{face.AddEdge(a, b, face.AddCircle({}, kZ, kX, kRadius))},
                  {face.AddEdge(b, c, face.AddSpline(MakeLine(low[1], places.back())))},
                  {face.AddEdge(d, c, face.AddSpline(cut)), false},
                  {face.AddEdge(a, d, face.AddSpline(MakeLine(low[0], places.front()))), false}});
  std::istringstream stream(
      face.Finish(face.Add("CYLINDRICAL_SURFACE(''," + face.AddPlace({}, kZ, kX) + ",2.)")));
  const exchange::CadModel model = exchange::ReadStep(stream).value;
  ASSERT_EQ(model.faces.size(), 1);
  ASSERT_EQ(model.faces[0].loops.size(), 1);
  const Curve& loop = model.faces[0].loops[0];
  double gap = 0;
  for (int i = 0; i < 1000; ++i) {
    // The loop lies in the plane of the surface's parameters: its x and y are u and v, and the
    // surface turns them into a place.
    const Point p = Evaluate(loop, std::lerp(loop.GetDomain().low, loop.GetDomain().high, i / 1000.0)),
                place = Evaluate(model.faces[0].surface, p.x, p.y);
    // Keeps the samples on the slanted cut. The lower circle is at z = 0, and the two uprights are
    // at y = 0. Near the corners some of the cut is left out as well.
    if (place.z > 2 && std::abs(place.y) > 0.1)
      gap = std::max(gap, (FindClosestPoint(cut, place).point - place).Length());
  }
  EXPECT_LT(gap, 1e-3);
}

// Twice the same part. Without one of its placements it would come once, and not say so.
TEST(StepFace, AssembliesWithoutTexts) {
  StepFace face;
  face.AddTip({0, 0, -20});
  std::string file = face.FinishAssembly(face.AddBall(20), {{100, 0, 0}, {0, 300, 0}});
  std::istringstream stream(file);
  const exchange::CadModel model = exchange::ReadStep(stream).value;
  ASSERT_EQ(model.faces.size(), 2);
  EXPECT_EQ(model.lostPlacements, 0);
  std::vector<Point> centres;
  for (const exchange::ModelFace& ball : model.faces) {
    const Interval u = ball.surface.GetDomainU(), v = ball.surface.GetDomainV();
    // One end of v is the south pole and the other the north pole, whatever u is. Their middle is
    // the centre of the ball.
    centres.push_back(0.5 * (Evaluate(ball.surface, u.low, v.low) + Evaluate(ball.surface, u.low, v.high)));
  }
  EXPECT_LT((centres[0] - Point(100, 0, 0)).Length(), 1e-6);
  EXPECT_LT((centres[1] - Point(0, 300, 0)).Length(), 1e-6);

  // Takes the names of the part and of the whole out of the first relation. The first case below
  // then writes the whole's name in place of the part's.
  const std::string relation = "REPRESENTATION_RELATIONSHIP($,$,";
  const size_t part = file.find(relation) + relation.size(), whole = file.find(',', part) + 1;
  const std::string wholeName = file.substr(whole, file.find(')', whole) - whole);
  const struct {
    std::string from, to;
  } cases[] = {{relation + file.substr(part, whole - part), relation + wholeName + ","},  // in itself
               {"ITEM_DEFINED_TRANSFORMATION", "UNKNOWN"},
               {"NEXT_ASSEMBLY_USAGE_OCCURRENCE", "UNKNOWN"},
               {"(100.000000000000,0.000000000000,", "(100.000000000000,"}};
  for (const auto& [from, to] : cases) {
    std::string damaged = file;
    // Damages the first match and leaves the other placement as it is, so exactly one must be
    // reported as lost. If the text isn't found, replace() throws, and a changed way of writing
    // files can't pass unnoticed.
    damaged.replace(damaged.find(from), from.size(), to);
    std::istringstream other(damaged);
    EXPECT_EQ(exchange::ReadStep(other).value.lostPlacements, 1) << from;
  }
}

// The modeller calls itself for each level, and looks into all copies: small files can take it for ever.
TEST(StepFace, NestedWithoutEnd) {
  constexpr int kDeep = 20000;
  const auto assemble = [](const std::vector<Point>& places, int levels, bool holdsItself = false) {
    StepFace face;
    face.AddTip({0, 0, -20});
    return face.FinishAssembly(face.AddBall(20), places, levels, holdsItself);
  };
  // Each level uses the curve before it twice, so the number of lines doubles while the file grows
  // by two entities: 3 levels make 8 lines, 30 levels more than a thousand million.
  const auto joinTwice = [](int levels, int parts = 1) {
    StepFace file;
    std::string curve = file.AddSpline(MakeLine({}, kX));
    for (int i = 0; i < levels; ++i) {
      const std::string piece = file.Add("COMPOSITE_CURVE_SEGMENT(.CONTINUOUS.,.T.," + curve + ")");
      curve = file.Add("COMPOSITE_CURVE('',(" + piece + "," + piece + "),.F.)");
    }
    return file.FinishCompositeCurve({curve}, parts);
  };
  // Wraps the ball's surface in 20000 others, each of which refers to the one before.
  const auto nest = [](const std::string& start, const std::string& end) {
    StepFace face;
    face.AddTip({0, 0, -20});
    std::string surface = face.AddBall(20);
    for (int i = 0; i < kDeep; ++i) surface = face.Add(start + surface + end);
    return face.Finish(surface);
  };
  // Six levels of twos are 2^6 = 64 balls, which must all come, while 2^30 must give none. Of 5000
  // levels with a single copy, 4800 placements are reported as lost, and the ball still comes
  // once. The 500 parts have 2^11 = 2048 lines each, and four of them are expected.
  const struct {
    const char* name;
    std::string file;
    size_t faces, curves, lostPlacements;
  } cases[] = {{"assembly of twos", assemble({{}, {50, 0, 0}}, 6), 64, 0, 0},
               {"large assembly of twos", assemble({{}, {50, 0, 0}}, 30), 0, 0, 0},
               {"deep assembly", assemble({{}}, 5000), 1, 0, 4800},
               {"assembly in itself", assemble({{}}, 3, true), 1, 0, 4},
               {"curves of twos", joinTwice(3), 0, 1, 0},
               {"long curves of twos", joinTwice(30), 0, 0, 0},
               {"curves of twos in many parts", joinTwice(11, 500), 0, 4, 0},
               {"offsets of offsets", nest("OFFSET_SURFACE('',", ",0.1,.F.)"), 0, 0, 0},
               {"parts of parts", nest("RECTANGULAR_TRIMMED_SURFACE('',", ",0.,1.,0.,1.,.T.,.T.)"), 0, 0, 0}};
  for (const auto& [name, file, faces, curves, lostPlacements] : cases) {
    SCOPED_TRACE(name);
    exchange::CadModel model;
    const auto read = [&, &text = file] {
      std::istringstream stream(text);
      model = exchange::ReadStep(stream).value;
    };
    // The first reading happens in a process of its own, so running out of stack fails this case
    // rather than ending the whole test program. What the child reads stays in the child, so the
    // file is read again here for the checks.
    ASSERT_EQ(CallInChildProcess(read), "");
    read();
    EXPECT_EQ(model.faces.size(), faces);
    EXPECT_EQ(model.curves.size(), curves);
    EXPECT_EQ(model.lostPlacements, lostPlacements);
  }
}

// The seam runs from pole to pole, and a flat lies across it.
TEST(StepFace, BallsWithABorderAcrossTheirSeam) {
  constexpr double kRadius = 20, kSize = 0.6;
  // The flat is at right angles to the x axis. Its rim meets the seam at two places, straight
  // above and below its centre.
  const Point centre = kRadius * std::cos(kSize) * kX, step = kRadius * std::sin(kSize) * kZ;
  StepFace face;
  const std::string high = face.AddVertex(centre + step), low = face.AddVertex(centre - step),
                    north = face.AddVertex(kRadius * kZ), south = face.AddVertex(-kRadius * kZ),
                    rim = face.AddCircle(centre, kX, kZ, kRadius * std::sin(kSize)),
                    near = face.AddEdge(high, low, rim), far = face.AddEdge(low, high, rim),
                    up = face.AddEdge(high, north, face.AddCircle({}, -kY, kX, kRadius)),
                    down = face.AddEdge(low, south, face.AddCircle({}, kY, kX, kRadius));
  // One border holds everything: up the seam to the north pole and back, half the rim, down to the
  // south pole and back, and the other half of the rim. The rim is walked backwards, so the flat's
  // cap is left out and the large rest remains.
  face.AddBorder({{up}, {up, false}, {far, false}, {down}, {down, false}, {near, false}});
  EXPECT_NEAR(ReadArea(face.Finish(face.AddBall(kRadius))),
              2 * kPi * kRadius * kRadius * (1 + std::cos(kSize)), 2);
}

// Both sides of a border on a ring make up all of it.
TEST(StepFace, RingsKeepTheSideOfTheirBorder) {
  constexpr double kLarge = 20, kSmall = 6;
  const struct {
    double u, v;  // where the middle of the border is
  } cases[] = {{0, 0}, {0, kPi}, {2, 0.1}, {3, 3}};
  // The seams are at u = 0 and v = 0. The first border crosses both, the second the one of u, the
  // third the one of v, and the last neither.
  for (const auto& [u, v] : cases) {
    std::vector<Point> places;
    for (int i = 0; i <= 40; ++i) {
      // An ellipse in the parameters, 0.3 wide to each side in u and 0.8 in v. The remainder
      // closes it exactly.
      const double t = i % 40 * kPi / 20, a = u + 0.3 * std::cos(t), b = v + 0.8 * std::sin(t),
                   distance = kLarge + kSmall * std::cos(b);
      places.push_back({distance * std::cos(a), distance * std::sin(a), kSmall * std::sin(b)});
    }
    double areas[2];
    for (const bool isForward : {false, true}) {
      StepFace face;
      face.AddBorder(face.AddSpline(Interpolate(places, 3).value), places[0], isForward);
      areas[isForward] =
          ReadArea(face.Finish(face.Add("TOROIDAL_SURFACE(''," + face.AddPlace({}, kZ, kX) + ",20.,6.)")));
    }
    EXPECT_NEAR(areas[0] + areas[1], 4 * kPi * kPi * kLarge * kSmall, 5) << u << " " << v;
    // The ellipse's area times the stretch of the surface at its middle. The stretch changes a
    // little over the patch, which the tolerance of 10 allows for.
    EXPECT_NEAR(areas[1], kPi * 0.3 * 0.8 * kSmall * (kLarge + kSmall * std::cos(v)), 10) << u << " " << v;
  }
}

// A circle that crosses the axis about which it turns: the inside of such a torus is pointed. Programs don't
// agree on which side is the front there.
TEST(StepFace, PointedDomes) {
  constexpr double kRing = 5, kTube = 13, kTip = 12;
  // The tube meets the axis where 5 + 13 cos(t) = 0, at a height of √(13² - 5²) = 12. An angle of
  // 2.6 lies beyond that, so the distance from the axis has its sign turned. Integrating 2π times
  // that distance along the arc gives an area of about 174.
  const double steepest = std::acos(-kRing / kTube), angle = 2.6, radius = -kRing - kTube * std::cos(angle),
               height = kTube * std::sin(angle),
               area = 2 * kPi * kTube * (kTip - height - kRing * (angle - steepest));
  const auto addTorus = [&](StepFace& face) {
    return face.Add("DEGENERATE_TOROIDAL_SURFACE(''," + face.AddPlace({}, kZ, kX) + "," +
                    StepFace::Write(kRing) + "," + StepFace::Write(kTube) + ",.F.)");
  };
  // The same torus as a turned circle. Its inside and outside then lie on one surface.
  const auto addSweep = [&](StepFace& face) {
    return face.AddRevolution(face.AddCircle(kRing * kX, -kY, kX, kTube), {}, kZ);
  };
  for (const double turn : {0.25, 0.5, 0.75, 1.0}) {
    for (const bool isForward : {true, false}) {
      StepFace face;
      std::string vertices[2], meridians[2];
      const std::string tip = face.AddVertex({0, 0, kTip});
      for (int i = 0; i < (turn < 1 ? 2 : 1); ++i) {
        const double a = i * turn * 2 * kPi;
        const Point out(std::cos(a), std::sin(a), 0);
        vertices[i] = face.AddVertex(radius * out + height * kZ);
        meridians[i] =
            face.AddEdge(vertices[i], tip, face.AddCircle(-kRing * out, out.Cross(kZ), out, kTube));
      }
      // A full turn has a single meridian, which serves as a seam and is walked both ways. The
      // foot then starts and ends at the same vertex.
      const int end = turn < 1 ? 1 : 0;
      const std::string foot =
          face.AddEdge(vertices[0], vertices[end], face.AddCircle(height * kZ, kZ, kX, radius));
      // Both orders go round the same piece in opposite directions, and both must give the piece
      // that reaches the tip.
      if (isForward) {
        face.AddBorder({{foot}, {meridians[end]}, {meridians[0], false}});
      } else {
        face.AddBorder({{meridians[0]}, {meridians[end], false}, {foot, false}});
      }
      EXPECT_NEAR(ReadArea(face.Finish(addTorus(face))), turn * area, 0.2) << turn << " " << isForward;
    }
  }
  // Without an edge to the tip, the direction of the border tells.
  for (const bool isSweep : {true, false}) {
    // The dome lies on the inside and the apple on the outside, though the torus is written with
    // the same flag for both. For the apple, the arc from the widest place to the tip gives about
    // 1783.
    StepFace dome, apple;
    dome.AddBorder(dome.AddCircle(height * kZ, kZ, kX, radius), {radius, 0, height}, false);
    EXPECT_NEAR(ReadArea(dome.Finish(isSweep ? addSweep(dome) : addTorus(dome))), area, 0.2);
    apple.AddBorder(apple.AddCircle({}, kZ, kX, kRing + kTube), {kRing + kTube, 0, 0}, true);
    EXPECT_NEAR(ReadArea(apple.Finish(isSweep ? addSweep(apple) : addTorus(apple))),
                2 * kPi * kTube * (kRing * steepest + kTip), 1);
  }
}

// All corners lie at the tips, where the inside of such a sweep meets its outside. Its front looks inwards.
TEST(StepFace, SlicesOfALemon) {
  constexpr double kRing = 3, kTube = 5, kTip = 4;
  // The whole inside, from tip to tip: 4π · 5 · (4 - 3 acos(0.6)), about 77.
  const double area = 4 * kPi * kTube * (kTip - kRing * std::acos(kRing / kTube));
  for (const double turn : {0.2, 0.5, 0.9}) {
    for (const bool isForward : {true, false}) {
      StepFace face;
      const std::string low = face.AddVertex({0, 0, -kTip}), high = face.AddVertex({0, 0, kTip});
      std::string meridians[2];
      for (int i = 0; i < 2; ++i) {
        const double angle = 1 + i * turn * 2 * kPi;
        const Point out(std::cos(angle), std::sin(angle), 0);
        meridians[i] = face.AddEdge(low, high, face.AddCircle(-kRing * out, out.Cross(kZ), out, kTube));
      }
      // Swapping the meridians leaves the corners and edges as they are and turns the border
      // round. The face is then the rest of the lemon, so 0.2 of a turn becomes 0.8.
      face.AddBorder({{meridians[isForward ? 0 : 1]}, {meridians[isForward ? 1 : 0], false}});
      const std::string sweep = face.AddRevolution(face.AddCircle(kRing * kX, -kY, kX, kTube), {}, kZ);
      EXPECT_NEAR(ReadArea(face.Finish(sweep)), (isForward ? turn : 1 - turn) * area, 0.2) << turn;
    }
  }
}

// A wide gap parts it, and costs nothing of what lies behind it.
TEST(StepFace, CompositeCurvesWithGaps) {
  StepFace file;
  std::vector<std::string> curves;
  const Point corners[][2] = {{{0, 0, 0}, {10, 0, 0}},
                              {{13, 0, 0}, {13, 20, 0}},
                              {{13, 20, 0}, {8, 20, 0}},
                              {{8, 24, 0}, {0, 24, 0}}};
  // Between the first two lines there is a gap of 3, and between the last two one of 4. The middle
  // lines touch at (13, 20), so they stay one chain of 20 + 5 = 25.
  for (const auto& [start, end] : corners) curves.push_back(file.AddSpline(MakeLine(start, end)));
  std::istringstream stream(file.FinishCompositeCurve(curves));
  const exchange::CadModel model = exchange::ReadStep(stream).value;
  std::vector<double> lengths;
  for (const exchange::CurveChain& chain : model.curves) {
    lengths.push_back(0);
    for (const exchange::ModelCurve& curve : chain) lengths.back() += GetLength(curve.curve);
  }
  ASSERT_EQ(lengths.size(), 3);
  for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(lengths[i], std::vector<double>({10, 25, 8})[i], 1e-9);
}

}  // namespace
