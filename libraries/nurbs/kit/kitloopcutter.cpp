/*
 * Cuts a closed loop down to the part of its area that lies in a box. CutLoopToBox closes the
 * loop, makes it run counter-clockwise and has CutOut collect the stretches inside the box. A
 * bridge along the border then leads from the end of each stretch to the start of the next, and
 * CompleteRound decides which way round the bridges go. Stretches and bridges in turn are joined
 * to the result. Without any stretch it is either the whole border or nothing.
 */
#include "nurbs/kit/kitloopcutter.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/intersect/krpointlocation.h"
#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/kit/kitpolyline.h"

namespace kit {
namespace {

using Box = cadcam::kr2dBoundingBox<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;

// The border of the box. Places on it are numbers from 0, the lowest corner, counter-clockwise to 4.
class Border {
 public:
  explicit Border(const Box& box)
      : corners_{Point(box.min.x, box.min.y, 0), Point(box.max.x, box.min.y, 0),
                 Point(box.max.x, box.max.y, 0), Point(box.min.x, box.max.y, 0)} {}

  // The whole part is the side and the rest the share of it: 2.25 is a quarter along the upper
  // side, from its right end. Places must not be negative, but may go beyond 4, as the corners
  // repeat.
  Point GetPoint(double place) const {
    const double side = std::floor(place), share = place - side;
    const Point &start = GetCorner(static_cast<int>(side)), &end = GetCorner(static_cast<int>(side) + 1);
    return start + share * (end - start);
  }
  // The place next to a point.
  double FindPlace(const Point& point) const {
    double best = 0, nearest = INFINITY;
    for (int side = 0; side < 4; ++side) {
      const Point start = GetCorner(side), way = GetCorner(side + 1) - start;
      const double share = std::clamp((point - start).Dot(way) / way.SquaredLength(), 0.0, 1.0);
      const double distance = (start + share * way - point).Length();
      if (distance >= nearest) continue;
      nearest = distance;
      best = side + share;
    }
    // Place 4 is the same corner as 0, so results stay below 4.
    return best < 4 ? best : 0;
  }
  // From one place to another, forwards or backwards. Places above 4 are on the next round.
  Curve MakeWay(double from, double to) const {
    // Only corners strictly between the places are added: from 0.5 to 2.25 these are 1 and 2,
    // which gives four points and the knots 0 0 1 2 3 3.
    std::vector<Point> points{GetPoint(from)};
    if (from < to) {
      for (double corner = std::floor(from) + 1; corner < to; ++corner) points.push_back(GetPoint(corner));
    } else {
      for (double corner = std::ceil(from) - 1; corner > to; --corner) points.push_back(GetPoint(corner));
    }
    points.push_back(GetPoint(to));
    Curve way{1, {}, {0}};
    for (size_t i = 0; i < points.size(); ++i) {
      way.points.push_back(ToControlPoint(points[i]));
      way.knots.push_back(static_cast<double>(i));
    }
    way.knots.push_back(way.knots.back());
    return way;
  }

 private:
  const Point& GetCorner(int i) const { return corners_[static_cast<size_t>(i % 4)]; }
  std::array<Point, 4> corners_;
};

double GetSignedArea(const PolyLine& outline) {
  // Adds up triangles from the first point, which gives twice the area; only its sign is used.
  // Positive means counter-clockwise.
  double area = 0;
  const auto& points = outline.GetPoints();
  for (size_t i = 2; i < points.size(); ++i) area += (points[i - 1] - points[0]).Cross(points[i] - points[0]);
  return area;
}

// The stretches of the loop inside the box.
std::vector<Curve> CutOut(const Curve& loop, const Box& box, double tolerance) {
  const Interval domain = loop.GetDomain();
  // Between two neighbouring cuts the loop crosses none of the four lines through the sides, so
  // its middle tells for the whole stretch.
  std::vector<double> cuts{domain.low, domain.high};
  for (const auto& corner : {box.min, box.max}) {
    for (const Point& normal : {Point(1, 0, 0), Point(0, 1, 0)}) {
      const std::vector<double> crossings = FindPlaneCrossings(loop, {corner.x, corner.y, 0}, normal);
      cuts.insert(cuts.end(), crossings.begin(), crossings.end());
    }
  }
  std::sort(cuts.begin(), cuts.end());
  const double margin = 1e-12 * domain.GetLength();
  std::vector<Interval> inside;
  for (size_t i = 1; i < cuts.size(); ++i) {
    if (cuts[i] - cuts[i - 1] <= margin) continue;
    const Point middle = Evaluate(loop, 0.5 * (cuts[i - 1] + cuts[i]));
    // The tolerance lets stretches that run along the border count as inside.
    const bool isInside = middle.x >= box.min.x - tolerance && middle.x <= box.max.x + tolerance &&
                          middle.y >= box.min.y - tolerance && middle.y <= box.max.y + tolerance;
    if (!isInside) continue;
    // A cut where the loop stays inside, such as a mere touch of a side, doesn't split the
    // stretch.
    if (!inside.empty() && cuts[i - 1] - inside.back().high <= margin) {
      inside.back().high = cuts[i];
    } else {
      inside.push_back({cuts[i - 1], cuts[i]});
    }
  }
  // Where the loop only rests on the border there is nothing.
  const double size = std::max(box.max.x - box.min.x, box.max.y - box.min.y);
  std::erase_if(inside,
                [&](const Interval& piece) { return GetLength(CutPiece(loop, piece)) <= 1e-12 * size; });
  std::vector<Curve> pieces;
  for (const Interval& piece : inside) pieces.push_back(CutPiece(loop, piece));
  // The loop may start in the middle of a stretch.
  if (pieces.size() > 1 && inside.front().low == domain.low && inside.back().high == domain.high) {
    const Curve ends[] = {pieces.back(), pieces.front()};
    pieces.front() = Join(ends).value;
    pieces.pop_back();
  }
  return pieces;
}

// Places on the border where a way begins and ends. It runs clockwise if `to` is smaller, and `to`
// may be above 4 for a way past the lowest corner.
struct Bridge {
  double from, to;
};

// Each bridge first takes the way that doesn't pass place 0. Together they then run along the parts of the
// border inside the loop, or along all of it once too seldom.
void CompleteRound(const Border& border, const PolyLine& outline, double fineness,
                   std::vector<Bridge>& bridges) {
  // Between two neighbouring places each bridge passes everywhere or nowhere, so one point tells
  // for the stretch. The widest stretch with a point clear of the loop decides.
  std::vector<double> places{0, 4};
  for (const Bridge& bridge : bridges) places.insert(places.end(), {bridge.from, bridge.to});
  std::sort(places.begin(), places.end());
  // How often they should pass a place that doesn't lie on the loop shows how often they do elsewhere.
  int missing = 0;
  double widest = 0;
  for (size_t i = 1; i < places.size(); ++i) {
    for (const double share : {0.5, 0.29, 0.83}) {
      const double width = places[i] - places[i - 1], place = places[i - 1] + share * width;
      if (width <= widest) break;
      const Point point = border.GetPoint(place);
      const cadcam::PointLocation location =
          cadcam::GetPointLocation({point.x, point.y}, outline, 2 * fineness);
      if (location == cadcam::PointLocation::OnBoundary) continue;
      widest = width;
      // Counts the passes that are wanted, once inside the loop and none outside, less those made;
      // backward passes count as -1. For a bridge from 3.5 to 0.5 round an outside place 2 this
      // gives 0 + 1 = 1.
      missing = location == cadcam::PointLocation::Inside;
      for (const Bridge& bridge : bridges) {
        missing -= bridge.from < place && place < bridge.to;
        missing += bridge.to < place && place < bridge.from;
      }
    }
  }
  if (missing <= 0) return;
  // The smallest difference is the longest way backwards. Adding a round turns it forwards: 3.5 to
  // 0.5 becomes 3.5 to 4.5 and passes only the lowest corner. There must be at least one bridge.
  const auto longest = std::min_element(bridges.begin(), bridges.end(), [](const Bridge& a, const Bridge& b) {
    return a.to - a.from < b.to - b.from;
  });
  longest->to += 4;
}

}  // namespace

Result<Curve> CutLoopToBox(const Curve& given, const Box& box, double tolerance) {
  if (!(box.max.x > box.min.x && box.max.y > box.min.y)) return {{}, Status::InvalidInput};
  Curve loop = given;
  for (cadcam::krControlPoint& p : loop.points) p.z = 0;
  if (GetStart(loop) != GetEnd(loop)) {
    const Curve closed[] = {loop, MakeLine(GetEnd(loop), GetStart(loop))};
    if (!IsClosed(loop)) loop = Join(closed).value;
  }
  // The polygon only comes close to the loop, so locations are tested with twice this distance,
  // and points in that band count as on the boundary. A box of 100 by 40 gives 0.0004.
  const double fineness = 1e-5 * std::min(box.max.x - box.min.x, box.max.y - box.min.y);
  PolyLine outline = MakePolygon(loop, fineness);
  // CompleteRound counts on a counter-clockwise loop, so the outline is made again after
  // reversing.
  if (GetSignedArea(outline) < 0) {
    loop = Reverse(loop);
    outline = MakePolygon(loop, fineness);
  }

  const Border border(box);
  std::vector<Curve> pieces = CutOut(loop, box, tolerance);
  if (pieces.empty()) {
    // The loop doesn't enter the box, so the box lies either wholly within it or apart from it.
    // One place on the border would tell; the others are for places too close to the loop.
    for (const double place : {0.5, 1.3, 2.7, 3.6, 0.2}) {
      const Point point = border.GetPoint(place);
      const cadcam::PointLocation location =
          cadcam::GetPointLocation({point.x, point.y}, outline, 2 * fineness);
      if (location == cadcam::PointLocation::Inside) return {border.MakeWay(0, 4)};
      if (location == cadcam::PointLocation::Outside) break;
    }
    return {{}, Status::OutsideOfDomain};
  }
  const double length = loop.GetDomain().GetLength();
  // A single stretch over the whole domain means that there is nothing to cut. The small allowance
  // is for rounding at the cuts.
  if (pieces.size() == 1 && pieces[0].GetDomain().GetLength() > (1 - 1e-9) * length) return {std::move(loop)};

  std::vector<Bridge> bridges;
  for (size_t i = 0; i < pieces.size(); ++i) {
    // Bridge i follows stretch i, and the last one leads back to the first stretch. A single
    // stretch is bridged to its own start.
    bridges.push_back(
        {border.FindPlace(GetEnd(pieces[i])), border.FindPlace(GetStart(pieces[(i + 1) % pieces.size()]))});
  }
  CompleteRound(border, outline, fineness, bridges);
  std::vector<Curve> parts;
  for (size_t i = 0; i < pieces.size(); ++i) {
    parts.push_back(std::move(pieces[i]));
    // Stretches that meet on the border need no bridge. A full round differs by 4 and isn't left
    // out.
    if (std::abs(bridges[i].to - bridges[i].from) > 1e-12)
      parts.push_back(border.MakeWay(bridges[i].from, bridges[i].to));
  }
  return Join(parts);
}

}  // namespace kit
