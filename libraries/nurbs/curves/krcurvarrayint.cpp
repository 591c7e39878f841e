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
  bool MeetButForRounding(const End& a, const End& b) const {
    return GetGap(a, b) <= GetMostRounding(std::min(GetLength(a.curve), GetLength(b.curve)));
  }
  bool Meet(const End& a, const End& b) const {
    if ((GetPlace(a) - GetPlace(b)).SquaredLength() > reach_ * reach_) return false;  // as most ends are
    return AreWithinTolerance(a, b) || MeetButForRounding(a, b);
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
  // Nobody draws gaps of less than 1 % of a line. 4 decimals leave some 0.0002, and those of angles more.
  static double GetMostRounding(double length) { return std::min(0.01, 0.01 * length); }

  std::vector<Ends> ends_;
  double tolerance_, reach_;
};

// Curves that follow each other in the list and meet.
struct Run {
  size_t firstCurve, lastCurve;
  End start, end;
  bool isClosed = false;
};

// Finds curves that touch a chain, among those that no chain has taken yet. Their ends lie in cubes, which
// forget taken curves: thousands may end in one point.
class ChainBuilder {
 public:
  ChainBuilder(const Meetings& meetings, const std::vector<size_t>& curves)
      : meetings_(meetings),
        isTaken_(meetings.GetCount(), true),
        cubeSize_(std::max(4 * meetings.GetReach(), 1e-12)) {
    for (size_t i = curves.size(); i-- > 0;) {
      isTaken_[curves[i]] = false;
      for (const bool isStart : {false, true}) {
        const End end{curves[i], isStart};
        cubes_[GetCube(meetings_.GetPlace(end))].push_back(end);
      }
    }
  }

  void Take(const Chain& chain) {
    for (const Link& link : chain.links) isTaken_[link.curve] = true;
  }
  bool LeadsOn(size_t curve) {
    const auto isAny = [](const End&) { return true; };
    return IsMet({curve, true}, isAny) && IsMet({curve, false}, isAny);
  }
  // Whether no other curves end where the run does.
  bool IsWholePath(const Run& run) {
    const auto isOther = [&](const End& end) {
      return end.curve < run.firstCurve || end.curve > run.lastCurve;
    };
    return !run.isClosed && run.firstCurve != run.lastCurve && !IsMet(run.start, isOther) &&
           !IsMet(run.end, isOther);
  }

  // Programs write one outline after the other. So curves that follow each other belong together where they
  // meet, until the outline is back at its start: at corners that outlines share the nearest end is chance.
  std::vector<Run> PairInOrder() {
    partners_.assign(2 * isTaken_.size(), {});
    std::vector<Run> runs;
    for (size_t curve = 0; curve < isTaken_.size(); ++curve) {
      if (isTaken_[curve] || meetings_.IsRing(curve)) continue;
      if (runs.empty() || !GoesOn(runs.back(), curve))
        runs.push_back({curve, curve, {curve, true}, {curve, false}});
    }
    return runs;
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
  bool GoesOn(Run& run, size_t next) {
    if (run.isClosed) return false;
    const auto getGap = [&](const End& from) {
      return meetings_.GetGap(from, meetings_.GetNearer(from, next));
    };
    if (run.firstCurve == run.lastCurve && getGap(run.start) < getGap(run.end)) std::swap(run.start, run.end);
    const End to = meetings_.GetNearer(run.end, next);
    if (!meetings_.MeetButForRounding(run.end, to) || HaveNearerOnes(run.end, to)) return false;
    Pair(run.end, to);
    run.lastCurve = next;
    run.end = to.GetOther();
    run.isClosed = meetings_.MeetButForRounding(run.start, run.end);
    if (run.isClosed) Pair(run.start, run.end);
    return true;
  }
  // As at corners of outlines that lie side by side and were drawn line by line in turn.
  bool HaveNearerOnes(const End& a, const End& b) {
    const double gap = meetings_.GetGap(a, b);
    if (gap == 0) return false;
    const End atA = FindNearest(a, [&](const End& end) { return meetings_.GetGap(a, end) < gap; });
    const End atB = FindNearest(b, [&](const End& end) { return meetings_.GetGap(b, end) < gap; });
    return atA.curve != kNone && atB.curve != kNone && atA != atB;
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
    if (partner.curve != kNone) return !isTaken_[partner.curve] && fits(partner) ? partner : End();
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

  // The nearest end that meets this one: where curves are shorter than the tolerance, several do. Of those at
  // one place the first curve wins.
  template <class Accepts>
  End FindNearest(const End& end, const Accepts& accepts) {
    std::pair<double, size_t> nearest(std::numeric_limits<double>::infinity(), kNone);
    End result;
    VisitMeeting(end, [&](const End& next) {
      if (!accepts(next)) return true;
      const double gap = meetings_.GetGap(next, end);
      if (const std::pair candidate(gap, next.curve); candidate < nearest) {
        nearest = candidate;
        result = next;
      }
      return gap > 0;
    });
    return result;
  }
  template <class Accepts>
  bool IsMet(const End& end, const Accepts& accepts) {
    bool isMet = false;
    VisitMeeting(end, [&](const End& next) {
      isMet = isMet || accepts(next);
      return !isMet;
    });
    return isMet;
  }
  // Visits the ends of other free curves that aren't closed, in each cube until the visitor has seen enough.
  // In the middle of stars and fans thousands meet: looking at all each time would take long.
  template <class Visit>
  void VisitMeeting(const End& end, const Visit& visit) {
    const Point& point = meetings_.GetPlace(end);
    const Point reach(meetings_.GetReach(), meetings_.GetReach(), meetings_.GetReach());
    const Cube low = GetCube(point - reach), high = GetCube(point + reach);
    constexpr int kMostMeeting = 200;
    int meeting = 0;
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
        return visit(next) && ++meeting < kMostMeeting;
      });
    }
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
  // Paths may end at themselves, as the figure 6 does, or have lines across that would close a part of them.
  std::vector<size_t> pathSizes(curves.size());
  for (const Run& run : builder.PairInOrder()) {
    if (!builder.IsWholePath(run)) continue;
    for (size_t curve = run.firstCurve; curve <= run.lastCurve; ++curve)
      pathSizes[curve] = run.lastCurve - run.firstCurve + 1;
  }

  // Outlines come first, and without the lines that end at their corners and lead nowhere else.
  std::erase_if(curves, [&](size_t curve) { return !builder.LeadsOn(curve); });
  std::vector<Chain> chains;
  for (const Chain& chain : ChainBuilder(meetings, curves).BuildAll()) {
    const auto isOnLongerPath = [&](const Link& link) { return pathSizes[link.curve] > chain.links.size(); };
    if (!chain.isRing || std::any_of(chain.links.begin(), chain.links.end(), isOnLongerPath)) continue;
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
