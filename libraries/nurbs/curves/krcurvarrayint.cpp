#include "nurbs/curves/krcurvarrayint.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <limits>
#include <numeric>
#include <unordered_map>
#include <utility>

#include "misc/krkrshapedepotexception.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr size_t kNone = SIZE_MAX;

struct Ends {
  Point start, end;
  double length;  // at least that of the curve
};

struct End {
  size_t curve = kNone;
  bool isStart = true;

  End GetOther() const { return {curve, !isStart}; }
  bool operator==(const End&) const = default;
};

struct Link {
  size_t curve = 0;
  bool isReversed = false;

  End GetStart() const { return {curve, !isReversed}; }
  End GetEnd() const { return {curve, isReversed}; }
  static bool IsBefore(const Link& a, const Link& b) { return a.curve < b.curve; }
};

struct Chain {
  std::deque<Link> links;
  bool isRing = false;

  // In the list of curves.
  const Link& GetFirst() const { return *std::min_element(links.begin(), links.end(), Link::IsBefore); }
};

// Tells which ends meet. Ends that were rounded meet whatever the tolerance: else a line that ends at exactly
// the same place would take that of a round that goes on.
class Meetings {
 public:
  Meetings(std::vector<Ends> ends, double tolerance) : ends_(std::move(ends)), tolerance_(tolerance) {
    double longest = 0;
    for (const Ends& curve : ends_) longest = std::max(longest, curve.length);
    reach_ = std::max(tolerance, GetMostRounding(longest));
  }

  size_t GetCount() const { return ends_.size(); }
  double GetReach() const { return reach_; }  // no ends meet that are farther apart
  double GetLength(size_t curve) const { return ends_[curve].length; }
  const Point& GetPlace(const End& end) const {
    return end.isStart ? ends_[end.curve].start : ends_[end.curve].end;
  }
  double GetGap(const End& a, const End& b) const {
    const double gap = (GetPlace(a) - GetPlace(b)).Length();
    return gap <= kit::kModelTolerance ? 0 : gap;
  }
  End GetNearer(const End& from, size_t curve) const {
    const End start{curve, true}, end{curve, false};
    return GetGap(from, start) <= GetGap(from, end) ? start : end;
  }

  bool AreWithinTolerance(const End& a, const End& b) const {
    return (GetPlace(a) - GetPlace(b)).SquaredLength() <= tolerance_ * tolerance_;
  }
  bool AreRounded(const End& a, const End& b) const {
    return GetGap(a, b) <= GetMostRounding(std::min(GetLength(a.curve), GetLength(b.curve)));
  }
  bool Meet(const End& a, const End& b) const {
    if ((GetPlace(a) - GetPlace(b)).SquaredLength() > reach_ * reach_) return false;  // as most ends are
    return AreWithinTolerance(a, b) || AreRounded(a, b);
  }
  // The ends of what is no longer than the gap meet, too.
  bool AreEndsOfRing(const End& a, const End& b, double length) const {
    return Meet(a, b) && length > 2 * tolerance_;
  }
  bool IsClosed(size_t curve) const { return GetGap({curve, true}, {curve, false}) == 0; }
  bool IsRing(size_t curve) const {
    return IsClosed(curve) || AreEndsOfRing({curve, true}, {curve, false}, GetLength(curve));
  }

 private:
  // Nobody draws gaps that are so much shorter than the lines. 4 decimals leave some 0.0002, and those of
  // angles more.
  static double GetMostRounding(double length) { return std::min(0.01, 0.01 * length); }

  std::vector<Ends> ends_;
  double tolerance_, reach_;
};

// Finds curves that touch a chain, among those that no chain has taken yet. Their ends lie in cubes, which
// forget taken curves: thousands may end in one point.
class ChainBuilder {
 public:
  ChainBuilder(const Meetings& meetings, const std::vector<size_t>& curves)
      : meetings_(meetings),
        isTaken_(meetings.GetCount(), true),
        partners_(2 * meetings.GetCount()),
        cubeSize_(std::max(4 * meetings.GetReach(), 1e-12)) {
    for (size_t i = curves.size(); i-- > 0;) {
      isTaken_[curves[i]] = false;
      for (const bool isStart : {false, true}) {
        const End end{curves[i], isStart};
        cubes_[GetCube(meetings_.GetPlace(end))].push_back(end);
      }
    }
  }

  bool IsTaken(size_t curve) const { return isTaken_[curve]; }
  void Take(const Chain& chain) {
    for (const Link& link : chain.links) isTaken_[link.curve] = true;
  }
  bool LeadsOn(size_t curve) {
    return FindNearest({curve, true}).curve != kNone && FindNearest({curve, false}).curve != kNone;
  }

  std::vector<Chain> BuildAll() {
    PairInOrder();
    std::vector<Chain> chains;
    for (size_t first = 0; first < isTaken_.size(); ++first) {
      if (!isTaken_[first]) chains.push_back(Build(first));
    }
    return chains;
  }

 private:
  // Programs write one outline after the other. So curves that follow each other belong together where they
  // meet, until the outline is back at its start: at corners that outlines share the nearest end is chance.
  void PairInOrder() {
    End start, end;  // of the outline so far
    size_t last = kNone;
    for (size_t next = 0; next < isTaken_.size(); ++next) {
      if (isTaken_[next] || meetings_.IsRing(next)) continue;
      const size_t curve = std::exchange(last, next);
      if (curve == kNone) continue;
      if (end.curve == kNone) {  // an outline begins, and may run either way
        const End a{curve, true}, b{curve, false};
        const auto getGap = [&](const End& from) {
          return meetings_.GetGap(from, meetings_.GetNearer(from, next));
        };
        end = getGap(a) < getGap(b) ? a : b;
        start = end.GetOther();
      }
      const End from = std::exchange(end, End()), to = meetings_.GetNearer(from, next);
      if (!meetings_.AreRounded(from, to) || HaveNearerOnes(from, to)) continue;
      Pair(from, to);
      end = to.GetOther();
      if (!meetings_.AreRounded(start, end)) continue;
      Pair(start, end);
      end = {};
      last = kNone;
    }
  }
  // As at corners of outlines that lie side by side and were drawn line by line in turn.
  bool HaveNearerOnes(const End& a, const End& b) {
    const double gap = meetings_.GetGap(a, b);
    if (gap == 0) return false;
    const End atA = FindNearest(a), atB = FindNearest(b);
    return meetings_.GetGap(a, atA) < gap && meetings_.GetGap(b, atB) < gap && atA != atB;
  }
  void Pair(const End& a, const End& b) {
    GetPartner(a) = b;
    GetPartner(b) = a;
  }
  End& GetPartner(const End& end) { return partners_[2 * end.curve + (end.isStart ? 0 : 1)]; }

  Chain Build(size_t first) {
    isTaken_[first] = true;
    std::deque<Link> chain{{first, false}};
    End start{first, true}, end{first, false};
    double length = meetings_.GetLength(first);
    while (meetings_.GetGap(start, end) > 0 && GetPartner(start) != end) {
      const bool isRing = meetings_.AreEndsOfRing(start, end, length);
      const End atEnd = FindNeighbour(end, start, isRing), atStart = FindNeighbour(start, end, isRing);
      const size_t next = std::min(atEnd.curve, atStart.curve);
      if (next == kNone) return {std::move(chain), isRing};
      isTaken_[next] = true;
      length += meetings_.GetLength(next);
      if (next == atEnd.curve) {
        chain.push_back({next, !atEnd.isStart});
        end = atEnd.GetOther();
      } else {
        chain.push_front({next, atStart.isStart});
        start = atStart.GetOther();
      }
    }
    return {std::move(chain), true};
  }
  // Rings only take what lies in their gap, which goes on to the other end.
  End FindNeighbour(const End& end, const End& other, bool isRing) {
    const auto fits = [&](const End& next) { return !isRing || Narrows(next, end, other); };
    const End& partner = GetPartner(end);
    if (partner.curve != kNone) return fits(partner) ? partner : End();
    return FindNearest(end, [&](const End& next) { return GetPartner(next).curve == kNone && fits(next); });
  }
  // Whether the curve lies in the gap of a ring, and leaves less of it.
  bool Narrows(const End& next, const End& from, const End& to) const {
    return meetings_.GetLength(next.curve) <= 2 * meetings_.GetReach() &&
           meetings_.GetGap(next.GetOther(), to) < meetings_.GetGap(from, to);
  }

  using Cube = std::array<double, 3>;
  struct Hash {
    size_t operator()(const Cube& cube) const {
      size_t hash = 0;
      for (const double value : cube) hash = hash * 0x9E3779B97F4A7C15 + std::hash<double>()(value);
      return hash;
    }
  };
  Cube GetCube(const Point& p) const {
    return {std::floor(p.x / cubeSize_), std::floor(p.y / cubeSize_), std::floor(p.z / cubeSize_)};
  }

  // The nearest end of another free curve that isn't closed: where curves are shorter than the tolerance,
  // several meet. Of those at one place the first curve wins.
  // In the middle of stars and fans thousands meet: looking at all each time would take long.
  template <class Accepts>
  End FindNearest(const End& end, const Accepts& accepts) {
    const Point& point = meetings_.GetPlace(end);
    const Point reach(meetings_.GetReach(), meetings_.GetReach(), meetings_.GetReach());
    const Cube low = GetCube(point - reach), high = GetCube(point + reach);
    constexpr int kMostMeeting = 200;
    int meeting = 0;
    std::pair<double, size_t> nearest(std::numeric_limits<double>::infinity(), kNone);
    End result;
    for (int corner = 0; corner < 8; ++corner) {
      Cube cube = low;
      bool isKnown = false;
      for (int axis = 0; axis < 3; ++axis) {
        if ((corner >> axis & 1) == 0) continue;
        cube[axis] = high[axis];
        isKnown = isKnown || low[axis] == high[axis];
      }
      const auto found = cubes_.find(cube);
      if (isKnown || found == cubes_.end()) continue;
      VisitFree(found->second, [&](const End& next) {
        if (next.curve == end.curve || !meetings_.Meet(next, end) || meetings_.IsClosed(next.curve))
          return true;
        ++meeting;
        if (!accepts(next)) return meeting < kMostMeeting;
        const double gap = meetings_.GetGap(next, end);
        if (const std::pair candidate(gap, next.curve); candidate < nearest) {
          nearest = candidate;
          result = next;
        }
        return gap > 0 && meeting < kMostMeeting;
      });
    }
    return result;
  }
  End FindNearest(const End& end) {
    return FindNearest(end, [](const End&) { return true; });
  }
  // From the lowest number, which is the last one in the list, until the visitor has seen enough.
  template <class Visit>
  void VisitFree(std::vector<End>& ends, const Visit& visit) const {
    std::vector<End> passed;
    bool goesOn = true;
    while (!ends.empty() && goesOn) {
      const End end = ends.back();
      ends.pop_back();
      if (isTaken_[end.curve]) continue;
      passed.push_back(end);
      goesOn = visit(end);
    }
    ends.insert(ends.end(), passed.rbegin(), passed.rend());
  }

  const Meetings& meetings_;
  std::vector<bool> isTaken_;
  std::vector<End> partners_;  // two for each curve
  double cubeSize_;
  std::unordered_map<Cube, std::vector<End>, Hash> cubes_;
};

// A path may run round and end at itself, as in the figure 6. The curve before the ring then leads to it.
bool IsEndOfPath(const Chain& ring, const Meetings& meetings, const ChainBuilder& builder) {
  const size_t first = ring.GetFirst().curve, last = first + ring.links.size() - 1;
  const auto isInOrder = [&](const Link& link) { return link.curve <= last; };
  if (first == 0 || builder.IsTaken(first - 1)) return false;
  if (!std::all_of(ring.links.begin(), ring.links.end(), isInOrder)) return false;
  for (const bool isStart : {false, true}) {
    const End end{first - 1, isStart};
    if (meetings.AreRounded(end, meetings.GetNearer(end, first)) &&
        meetings.AreRounded(end, meetings.GetNearer(end, last)))
      return true;
  }
  return false;
}

// Adds what is left of the chain when it is cut where the tolerance doesn't allow to join. Each piece runs in
// the direction of its first curve.
void AddPieces(const Chain& chain, const Meetings& meetings, std::vector<Chain>& pieces) {
  const auto isGap = [&](const Link& a, const Link& b) {
    return !meetings.AreWithinTolerance(a.GetEnd(), b.GetStart());
  };
  std::deque<Link> links = chain.links;
  const auto gap = std::adjacent_find(links.begin(), links.end(), isGap);
  const bool isClosed = chain.isRing && !isGap(links.back(), links.front()), isWhole = gap == links.end();
  if (isClosed && !isWhole) std::rotate(links.begin(), gap + 1, links.end());
  while (!links.empty()) {
    auto end = std::adjacent_find(links.begin(), links.end(), isGap);
    if (end != links.end()) ++end;
    Chain piece{{links.begin(), end}, isClosed && isWhole};
    links.erase(links.begin(), end);
    if (piece.GetFirst().isReversed) {
      std::reverse(piece.links.begin(), piece.links.end());
      for (Link& link : piece.links) link.isReversed = !link.isReversed;
    }
    pieces.push_back(std::move(piece));
  }
}

std::vector<Chain> FindChains(const Meetings& meetings) {
  std::vector<size_t> curves(meetings.GetCount());
  std::iota(curves.begin(), curves.end(), 0);
  ChainBuilder builder(meetings, curves);
  // Outlines come first, and without the lines that end at their corners and lead nowhere else.
  std::erase_if(curves, [&](size_t curve) { return !builder.LeadsOn(curve); });
  std::vector<Chain> chains;
  for (const Chain& chain : ChainBuilder(meetings, curves).BuildAll()) {
    if (!chain.isRing || IsEndOfPath(chain, meetings, builder)) continue;
    builder.Take(chain);
    AddPieces(chain, meetings, chains);
  }
  for (const Chain& chain : builder.BuildAll()) AddPieces(chain, meetings, chains);
  std::sort(chains.begin(), chains.end(),
            [](const Chain& a, const Chain& b) { return Link::IsBefore(a.GetFirst(), b.GetFirst()); });
  return chains;
}

}  // namespace

const krCurveInt& krCurvArrayInt::GetAt(size_t index) const {
  if (index >= curves_.size()) throw krKRShapeDepotException(2012);
  return curves_[index];
}

void krCurvArrayInt::Append(const krCurvArrayInt& other) {
  const size_t count = other.curves_.size();  // the other list may be this one
  curves_.reserve(curves_.size() + count);
  for (size_t i = 0; i < count; ++i) curves_.push_back(other.curves_[i]);
}

void krCurvArrayInt::SetCurve(const krCurveInt& curve, size_t index) {
  if (index >= curves_.size()) throw krKRShapeDepotException(2012);
  curves_[index] = curve;
}

void krCurvArrayInt::AddNurbsCurve(const std::vector<cadcam::krControlPoint>& points, short degree,
                                   const std::vector<double>& knots, const krCurveInt::Geometry& geometry) {
  AddCurve(krCurveInt(points, degree, knots, krCurveSpace::euclidean3d, geometry));
}

void krCurvArrayInt::ConcatenateCurves(double tolerance) {
  if (curves_.empty()) return;
  std::vector<Ends> ends;
  for (const krCurveInt& curve : curves_) {
    curve.GetDegree();  // raises for an empty curve
    const kit::Curve& shape = *curve.GetCurve();
    ends.push_back({kit::GetStart(shape), kit::GetEnd(shape), kit::GetPolygonLength(shape)});
  }
  const Meetings meetings(std::move(ends), tolerance);
  std::vector<krCurveInt> joined;
  for (const Chain& chain : FindChains(meetings)) {
    std::vector<krCurveInt> pieces;
    for (const Link& link : chain.links) {
      pieces.push_back(curves_[link.curve]);
      if (link.isReversed) pieces.back().Reverse();
    }
    const double gap = meetings.GetGap(chain.links.back().GetEnd(), chain.links.front().GetStart());
    joined.push_back(krCurveInt::Join(pieces, chain.isRing && gap > 0));
  }
  curves_ = std::move(joined);
}
