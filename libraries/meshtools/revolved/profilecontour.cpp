#include "meshtools/revolved/profilecontour.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/computeradialenvelope.h"
#include "meshtools/revolved/edgeenvelope.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using meshtools::krMeshes;
using Meshes = std::vector<const cadcam::krTMesh<double>*>;

constexpr double kAccuracy = 1e-5;  // of a profile, as a share of its chord

Meshes GetMeshes(const krMeshes& meshes) {
  Meshes pointers;
  for (const auto& mesh : meshes) pointers.push_back(&*mesh);
  return pointers;
}

// The points of all triangles, once each.
std::vector<Point> GetUsedPoints(const Meshes& meshes) {
  std::vector<Point> used;
  for (const cadcam::krTMesh<double>* mesh : meshes) {
    const std::vector<Point>& points = mesh->GetPoints();
    std::vector<char> isUsed(points.size());
    for (const auto& triangle : mesh->GetTriangles()) {
      for (const uint32_t vertex : triangle.vertices) {
        cadcam::RequirePoint(vertex, points.size());
        isUsed[vertex] = true;
      }
    }
    for (size_t i = 0; i < points.size(); ++i) {
      if (isUsed[i]) used.push_back(points[i]);
    }
  }
  return used;
}

PlanePoint ToProfile(const Point& axis, const Point& origin, const Point& point) {
  const PlanePoint axialRadial = meshtools::ToAxialRadial(axis, origin, point);
  return {axialRadial.y, axialRadial.x};
}

std::vector<PlanePoint> ToProfile(const Point& axis, const Point& origin, const std::vector<Point>& points) {
  std::vector<PlanePoint> profile;
  profile.reserve(points.size());
  for (const Point& point : points) profile.push_back(ToProfile(axis, origin, point));
  return profile;
}

// Both ends of a profile: of its extreme points in both directions, the two that lie farthest apart.
std::optional<std::pair<PlanePoint, PlanePoint>> FindEnds(const std::vector<PlanePoint>& points) {
  if (points.empty()) return std::nullopt;
  const auto byX = [](const PlanePoint& a, const PlanePoint& b) { return a.x < b.x; };
  const auto byY = [](const PlanePoint& a, const PlanePoint& b) { return a.y < b.y; };
  const std::array<PlanePoint, 4> extremes = {
      *std::min_element(points.begin(), points.end(), byX),
      *std::max_element(points.begin(), points.end(), byX),
      *std::min_element(points.begin(), points.end(), byY),
      *std::max_element(points.begin(), points.end(), byY),
  };
  double largest = 1e-12;
  std::optional<std::pair<PlanePoint, PlanePoint>> ends;
  for (const PlanePoint& a : extremes) {
    for (const PlanePoint& b : extremes) {
      const double distance = (b - a).SquaredLength();
      if (distance <= largest) continue;
      largest = distance;
      ends.emplace(a, b);
    }
  }
  return ends;
}

// Coordinates along the line from one end to the other, and from there towards the eye.
class Chord {
 public:
  Chord(const PlanePoint& a, const PlanePoint& b, bool seenFromLeft)
      : start_(a),
        length_((b - a).Length()),
        along_((b - a).Normalized()),
        towardsEye_(seenFromLeft ? PlanePoint(-along_.y, along_.x) : PlanePoint(along_.y, -along_.x)) {}

  double GetLength() const { return length_; }
  PlanePoint To(const PlanePoint& p) const { return {along_.Dot(p - start_), towardsEye_.Dot(p - start_)}; }
  bool LooksTowardsAxis() const { return towardsEye_.x > 0; }
  PlanePoint From(const PlanePoint& p) const { return start_ + along_ * p.x + towardsEye_ * p.y; }

 private:
  PlanePoint start_;
  double length_;
  PlanePoint along_, towardsEye_;
};

std::optional<Chord> FindChord(const std::vector<PlanePoint>& points, const krProfileOptions& options) {
  const auto ends = FindEnds(points);
  if (!ends) return std::nullopt;
  const auto& [a, b] = *ends;
  return (a.y > b.y) != options.reverse ? Chord(b, a, options.seenFromLeft)
                                        : Chord(a, b, options.seenFromLeft);
}

// Steps of the mesh that are short against the whole profile would only make it rough. Edges across the axis
// bend towards it: of these the corners stay, which lie farther out.
std::vector<PlanePoint> RemoveShortSteps(const std::vector<std::vector<PlanePoint>>& lists, double step) {
  std::vector<PlanePoint> points;
  PlanePoint start;  // of the step
  for (const auto& list : lists) {
    for (const PlanePoint& p : list) {
      if (points.empty() || (p - start).SquaredLength() > step * step) {
        points.push_back(p);
        start = p;
      } else if (p.x > points.back().x && std::abs(p.y - start.y) < 1e-5 * step) {
        points.back() = p;
      }
    }
  }
  return points;
}

// A rim that runs out a little begins at its lowest place, and on its first short steps the profile climbs to
// its highest. Where that was left out, tools would cut into the rim: it takes the place of the point before
// it.
void KeepHighestOfStart(const std::vector<std::vector<PlanePoint>>& lists, const Chord& chord, double step,
                        double reach, double accuracy, std::vector<PlanePoint>& points) {
  const std::vector<PlanePoint> kept = points;
  const auto isWithin = [](const PlanePoint& a, const PlanePoint& b, double distance) {
    return (b - a).SquaredLength() <= distance * distance;
  };
  size_t next = 0;
  double highest = accuracy;  // above the line between two points that were kept
  for (const auto& list : lists) {
    for (const PlanePoint& p : list) {
      if (p == kept[next]) {
        if (++next == kept.size() || !isWithin(kept[0], p, reach)) return;
        highest = accuracy;
      } else if (next > 0 && isWithin(kept[next - 1], p, step)) {
        const PlanePoint from = chord.To(kept[next - 1]), to = chord.To(kept[next]), place = chord.To(p);
        const double height = place.y - from.y - (place.x - from.x) * (to.y - from.y) / (to.x - from.x);
        if (!(height > highest)) continue;
        highest = height;
        points[next - 1] = p;
      }
    }
  }
}

// The cosine of the turn from the first to the second leg.
double GetTurnCosine(const PlanePoint& a, const PlanePoint& b, const PlanePoint& c) {
  return (b - a).Normalized().Dot((c - b).Normalized());
}

// Where an end face was seen as well, the profile starts with a short hook.
void RemoveHooks(std::vector<PlanePoint>& points, double shortLength) {
  const double cosine = std::cos(10 * mathdef::kDegToRad);
  const auto isHook = [&](const PlanePoint& end, const PlanePoint& second, const PlanePoint& third) {
    return (second - end).Length() < shortLength && GetTurnCosine(end, second, third) < cosine;
  };
  if (points.size() < 3) return;
  if (isHook(points[0], points[1], points[2])) points.erase(points.begin());
  const size_t n = points.size();
  if (n > 2 && isHook(points[n - 1], points[n - 2], points[n - 3])) points.pop_back();
}

template <class GetDistance>
double GetLargestDistance(const std::vector<PlanePoint>& points, const GetDistance& getDistance) {
  constexpr size_t kSize = 4096;
  std::vector<double> largest((points.size() + kSize - 1) / kSize);
  misc::krParallelForEach({}, largest, [&](double& farthest, size_t block) {
    const size_t end = std::min(points.size(), (block + 1) * kSize);
    for (size_t i = block * kSize; i < end; ++i) farthest = std::max(farthest, getDistance(points[i]));
  });
  return largest.empty() ? 0 : *std::max_element(largest.begin(), largest.end());
}

double GetDeviation(const krContour& contour, const std::vector<PlanePoint>& points) {
  return GetLargestDistance(points, [&](const PlanePoint& point) {
    return (point - contour.FindT(contour.GetTAtPoint(point.x, point.y)).GetPoint()).Length();
  });
}

// Also beside upright walls, where GetTAtPoint answers a place farther off. Between fillets that differ a
// floor turns back at one end, behind what the eye sees of it: where the contour leads away from the eye, the
// line goes on as far again.
double GetTrueDeviation(const krContour& contour, const Chord& chord, const std::vector<PlanePoint>& points) {
  cadcam::kr3dPolyLine<double> line;
  const auto add = [&](const PlanePoint& point) { line.AddPoint({point.x, point.y, 0}); };
  const double length = contour.GetLength();
  const auto addBehind = [&](double end, double before) {
    const PlanePoint place = chord.To(contour.FindT(end).GetPoint());
    const double way = chord.To(contour.FindT(before).GetPoint()).y - place.y;
    if (way > 0) add(chord.From({place.x, place.y - way}));
  };
  addBehind(0, 0.1 * length);
  for (const krContourElement& element : contour.GetElements()) add(element.GetPoint());
  addBehind(length, 0.9 * length);
  const cadcam::kr3dDistCalcPolyLineOpt nearest(line);
  return GetLargestDistance(
      points, [&](const PlanePoint& point) { return nearest.Calculate({point.x, point.y, 0}).distance; });
}

// The middles of all triangles. The facets of a round face lie nearer to the axis there than their corners:
// they count with the mean radius of these. What lies much nearer is no such facet, and counts where it is.
// End faces straight across the axis are left out: those that have no points but on their rim don't belong to
// the profile, and the others show by their points.
std::vector<PlanePoint> GetMiddles(const Meshes& meshes, const Point& axis, const Point& origin) {
  constexpr double kLeastShare = 0.9;  // of the mean radius; facets of 55 degrees have it
  constexpr double kAcross = 0.9999;
  std::vector<PlanePoint> middles;
  for (const cadcam::krTMesh<double>* mesh : meshes) {
    const std::vector<Point>& points = mesh->GetPoints();
    for (const auto& triangle : mesh->GetTriangles()) {
      const auto& [i, k, l] = triangle.vertices;
      const Point &a = points[i], &b = points[k], &c = points[l];
      const PlanePoint middle = ToProfile(axis, origin, (a + b + c) / 3);
      const PlanePoint mean =
          (ToProfile(axis, origin, a) + ToProfile(axis, origin, b) + ToProfile(axis, origin, c)) / 3;
      const Point normal = cadcam::GetFaceNormal(a, b, c);
      if (middle.x > kLeastShare * mean.x)
        middles.push_back(mean);
      else if (std::abs(normal.Dot(axis)) < kAcross * normal.Length())
        middles.push_back(middle);
    }
  }
  return middles;
}

struct Envelope {
  misc::krAutoPointer<krContour> contour;
  double widestLeap = 0;  // from one piece that is seen to the next; what lies between them is hidden
};

// The profile along the chord as it is seen. All facets of a body of revolution have the same one: without
// the rounding, which would make their edges cross each other at any place. Edges bend towards the axis, so
// that an eye there would see the facets of a round floor: it takes them as straight. The accuracy is a share
// of the chord.
Envelope CreateEnvelope(const Chord& chord, const Meshes& meshes, const Point& axis, const Point& origin,
                        double accuracy) {
  const double grid = 1e-10 * chord.GetLength();
  const double deviation = chord.LooksTowardsAxis() ? accuracy * chord.GetLength() : 1e308;
  const auto toPlane = [&](const Point& point) {
    const PlanePoint place = chord.To(ToProfile(axis, origin, point)) / grid;
    return PlanePoint(std::round(place.x), std::round(place.y)) * grid;
  };
  auto lists = SegmentMapToPolylines(meshtools::ComputeEdgeEnvelope(meshes, toPlane, deviation));
  for (auto& list : lists) {
    for (PlanePoint& p : list) p = chord.From(p);
  }
  const double step = 0.001 * chord.GetLength(), shortLength = 0.01 * chord.GetLength();
  std::vector<PlanePoint> profile = RemoveShortSteps(lists, step);
  KeepHighestOfStart(lists, chord, step, shortLength, accuracy * chord.GetLength(), profile);
  RemoveHooks(profile, shortLength);
  Envelope envelope = {krContour::FromPoints(profile)};
  for (size_t i = 1; i < lists.size(); ++i)
    envelope.widestLeap = std::max(envelope.widestLeap, (lists[i].front() - lists[i - 1].back()).Length());
  return envelope;
}

// Leaves out what lies beyond a sharp corner near either end. From farther away also what the eye sees of a
// collar's foot, past the edge that hangs over it: there the profile turns back.
misc::krAutoPointer<krContour> TrimSharpEnds(const misc::krAutoPointer<krContour>& contour,
                                             const Chord& chord) {
  constexpr double kLongestFoot = 0.1;  // these are shares of the length
  constexpr double kNear = 0.01;
  const krContour::Elements& elements = contour->GetElements();
  const size_t n = elements.size();
  const double length = contour->GetLength();
  const double sharp = std::cos(45 * mathdef::kDegToRad), back = std::cos(100 * mathdef::kDegToRad);
  const auto getHeight = [&](size_t i) { return chord.To(elements[i].GetPoint()).y; };
  const auto isEnd = [&](size_t i, double lengthBeyond, double highestBeyond) {
    const double turn =
        GetTurnCosine(elements[i - 1].GetPoint(), elements[i].GetPoint(), elements[i + 1].GetPoint());
    return lengthBeyond < kNear * length ? turn < sharp : turn < back && highestBeyond < getHeight(i);
  };
  size_t first = 0, last = n;
  double highest = -1e308;
  for (size_t i = 1; i + 1 < n && elements[i].t < kLongestFoot * length; ++i) {
    highest = std::max(highest, getHeight(i - 1));
    if (isEnd(i, elements[i].t, highest)) first = i;
  }
  highest = -1e308;
  for (size_t i = n - 2; n > 2 && i > 0 && elements[i].t > (1 - kLongestFoot) * length; --i) {
    highest = std::max(highest, getHeight(i + 1));
    if (isEnd(i, length - elements[i].t, highest)) last = i + 1;
  }
  if (first == 0 && last == n) return contour;
  std::vector<PlanePoint> points;
  for (size_t i = first; i < last; ++i) points.push_back(elements[i].GetPoint());
  return krContour::FromPoints(points);
}

// From the end with the clearly larger radius to the other one, or else upwards.
bool MustSwap(const PlanePoint& a, const PlanePoint& b) {
  if (std::abs(b.x) <= 1e-12) return false;
  const double ratio = a.x / b.x;
  return ratio < 2.0 / 3 || (ratio <= 1.5 && b.y <= a.y);
}

// 0 if the points reach as far to all four sides of the axis, 1 if they lie on one side.
double GetUnevenness(const Point& axis, const std::vector<Point>& points) {
  cadcam::kr3dBoundingBox<double> box;
  for (const Point& point : points) box.Extend(point);
  double nearest = 1e308, farthest = 0;
  for (int i = 0; i < 3; ++i) {
    if (axis[i] != 0) continue;
    for (const double reach : {-box.min[i], box.max[i]}) {
      nearest = std::min(nearest, reach);
      farthest = std::max(farthest, reach);
    }
  }
  return farthest > 0 ? 1 - std::max(0.0, nearest) / farthest : 1;
}

}  // namespace

krProfile ExtractProfileContour(const krMeshes& meshes, const Point& origin, const Point& axis,
                                const krProfileOptions& options) {
  const Point direction = axis.Normalized();
  const Meshes pointers = GetMeshes(meshes);
  const std::vector<PlanePoint> points = ToProfile(direction, origin, GetUsedPoints(pointers));
  const auto chord = FindChord(points, options);
  if (!chord) return {};
  const auto contour = CreateEnvelope(*chord, pointers, direction, origin, kAccuracy).contour;
  return {TrimSharpEnds(contour, *chord), GetDeviation(*contour, points)};
}

krProfile ExtractFloorProfile(const krMeshes& meshes, const Point& origin, const Point& axis,
                              const krProfileOptions& options) {
  const Point direction = axis.Normalized();
  const Meshes pointers = GetMeshes(meshes);
  const std::vector<PlanePoint> points = ToProfile(direction, origin, GetUsedPoints(pointers));
  const auto chord = FindChord(points, options);
  if (!chord) return {};
  std::vector<PlanePoint> places = GetMiddles(pointers, direction, origin);
  places.insert(places.end(), points.begin(), points.end());
  const auto look = [&](const Chord& from) {
    return CreateEnvelope(from, pointers, direction, origin, kAccuracy);
  };
  const auto [contour, widestLeap] = look(*chord);
  krProfile floor = {TrimSharpEnds(contour, *chord), GetTrueDeviation(*contour, *chord, places)};
  if (widestLeap > floor.deviation) {
    // An end face may hide the end of a closed body's side.
    const Chord back = *FindChord(points, {!options.seenFromLeft, options.reverse});
    const double behind = GetTrueDeviation(*look(back).contour, back, places);
    floor.deviation = std::max(floor.deviation, std::min(widestLeap, behind));
  }
  return floor;
}

misc::krAutoPointer<krContour> ExtractStraightProfile(const krMeshes& meshes, const Point& origin,
                                                      const Point& axis, const krProfileOptions& options) {
  std::vector<PlanePoint> points = ToProfile(axis.Normalized(), origin, GetUsedPoints(GetMeshes(meshes)));
  const auto chord = FindChord(points, options);
  if (!chord) return {};
  for (PlanePoint& point : points) point = chord->To(point);
  std::ranges::sort(points);
  std::vector<PlanePoint> hull;  // its side towards the eye
  for (const PlanePoint& point : points) {
    while (hull.size() > 1 && (hull.back() - hull.end()[-2]).Cross(point - hull.back()) >= 0) hull.pop_back();
    hull.push_back(point);
  }
  const double first = points.front().x, last = points.back().x, middle = (first + last) / 2;
  const auto end = std::ranges::lower_bound(hull.begin() + 1, hull.end() - 1, middle, {}, &PlanePoint::x);
  const PlanePoint start = end[-1], way = *end - start;
  const auto getPoint = [&](double x) { return chord->From({x, start.y + (x - start.x) * way.y / way.x}); };
  return krContour::FromPoints({getPoint(first), getPoint(last)});
}

std::optional<Point> FindCoordinateRotaryAxis(const krMeshes& meshes) {
  const Meshes pointers = GetMeshes(meshes);
  const std::vector<Point> points = GetUsedPoints(pointers);
  std::array<std::pair<double, Point>, 3> axes = {{{0, {1, 0, 0}}, {0, {0, 1, 0}}, {0, {0, 0, 1}}}};
  for (auto& [unevenness, axis] : axes) unevenness = GetUnevenness(axis, points);
  std::ranges::stable_sort(axes, {}, &std::pair<double, Point>::first);
  std::optional<Point> best;
  double smallest = 1e308;
  for (const auto& [unevenness, axis] : axes) {
    const std::vector<PlanePoint> profile = ToProfile(axis, {}, points);
    const auto ends = FindEnds(profile);
    if (!ends) continue;
    auto [a, b] = *ends;
    if (MustSwap(a, b)) std::swap(a, b);
    // About another axis the points lie far from it.
    const double deviation =
        GetDeviation(*CreateEnvelope(Chord(a, b, false), pointers, axis, {}, 1e-3).contour, profile);
    if (!(deviation < smallest)) continue;
    smallest = deviation;
    best = a.y > b.y ? -axis : axis;
    // What goes all round one axis this closely could only do so round another if it were a ball.
    constexpr double kEven = 0.01, kClose = 0.001;
    if (unevenness < kEven && deviation < kClose * (b - a).Length()) break;
  }
  return best;
}

}  // namespace RotConfSpace
