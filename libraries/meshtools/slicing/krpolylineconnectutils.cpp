/*
 * Joins lines end to end in rounds, until a round leaves as many lines as it found. In a round
 * each end looks for its nearest partner within the tolerance, and only pairs that chose each
 * other stay. Cycles that merely run to and fro along a straight line are then cut open, and
 * chains are built from free ends first, from the rest afterwards. The order matters: the walks
 * along partners rely on mutual pairs, and building a chain takes the points out of the input
 * lines.
 */
#include "meshtools/slicing/krpolylineconnectutils.h"

#include <algorithm>
#include <cmath>

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr int64_t kNoPartner = -1;

// Whether the point lies within a hundredth of the chord's length of the line through the chord.
bool IsNearChord(const Point& point, const Point& start, const Point& chord) {
  // This is the squared length, so the test compares fourth powers; the cross product is the
  // distance from the line times the length. With a chord of 10 the left side is 100 * 100 *
  // 0.0001 = 1, and a point 0.1 off gives (0.1 * 10) squared = 1, which still passes.
  const double length = chord.SquaredLength();
  return length * length * 0.01 * 0.01 >= (point - start).Cross(chord).SquaredLength();
}

bool IsStraight(const CutLine& line) {
  if (line.size() <= 2) return true;
  const Point &start = line.front().position, chord = line.back().position - start;
  // A line whose last point equals its first has no chord and counts as straight, too. So it is
  // neither joined to itself nor closed once more.
  return chord == Point() || std::all_of(line.begin(), line.end(), [&](const CutLinePoint& point) {
           return IsNearChord(point.position, start, chord);
         });
}

// One round of joining. End 2 * i is the beginning of line i, end 2 * i + 1 its last point.
class LineConnector {
 public:
  LineConnector(std::vector<CutLine>& lines, const krLineConnectOptions& options);
  std::vector<CutLine> Connect();

 private:
  struct End {
    Point position, direction;
    int64_t partner = kNoPartner;
  };

  static int64_t GetOtherEnd(int64_t end) { return end ^ 1; }
  void FindPartner(int64_t end);
  void KeepMutualPartners();
  std::vector<int64_t> GetCycle(int64_t end) const;
  void OpenStraightCycles();
  int64_t FindChainStart(int64_t end) const;
  CutLine BuildChain(int64_t end);

  std::vector<CutLine>& lines_;
  const krLineConnectOptions& options_;
  std::vector<End> ends_;
  std::vector<bool> isUsed_, isStraight_;  // by line
};

LineConnector::LineConnector(std::vector<CutLine>& lines, const krLineConnectOptions& options)
    : lines_(lines), options_(options), isUsed_(lines.size()) {
  for (const CutLine& line : lines) {
    isStraight_.push_back(IsStraight(line));
    for (const bool isBack : {false, true}) {
      End& end = ends_.emplace_back();
      end.position = (isBack ? line.back() : line.front()).position;
      end.direction = isBack ? GetEndDirection(line) : GetStartDirection(line);
      if (end.direction != Point()) end.direction.Normalize();
    }
  }
}

void LineConnector::FindPartner(int64_t end) {
  // At angle 0 the limit is 1, which refuses only equal directions. A negative angle turns the
  // limit round: -30 degrees gives -0.866 and asks for more than 150 degrees between the
  // directions.
  const double cosine = options_.angle >= 0 ? std::cos(options_.angle) : -std::cos(options_.angle);
  double nearest = options_.tolerance * options_.tolerance;
  const End& from = ends_[end];
  const auto tryEnd = [&](int64_t other) {
    const double distance = SquaredDistance(from.position, ends_[other].position);
    // The first candidate may lie exactly at the tolerance, which lets coinciding ends join at
    // tolerance 0. Later ones must be nearer, so the earlier of equals stays.
    if (distance > nearest || (distance == nearest && ends_[end].partner != kNoPartner)) return;
    if (!(cosine > from.direction.Dot(ends_[other].direction))) return;
    nearest = distance;
    ends_[end].partner = other;
  };
  for (int64_t i = 0; i < static_cast<int64_t>(ends_.size()); ++i) {
    // Of equally near ends of a line, the one that keeps its direction comes first.
    const int64_t other = end & 1 ? i : GetOtherEnd(i);
    const bool isSameLine = other / 2 == end / 2;
    if (other == end || (isSameLine && isStraight_[end / 2])) continue;
    if ((other & 1) != (end & 1) || options_.allowReverse) tryEnd(other);
  }
}

// If A chose B, but B and C chose each other, A is set free here and can try again in the next
// round.
void LineConnector::KeepMutualPartners() {
  std::vector<int64_t> partners;
  for (const End& end : ends_) partners.push_back(end.partner);
  for (size_t end = 0; end < ends_.size(); ++end) {
    if (partners[end] != kNoPartner && partners[partners[end]] != static_cast<int64_t>(end))
      ends_[end].partner = kNoPartner;
  }
}

// The ends of all lines on the way back to this end; empty when the way ends before.
std::vector<int64_t> LineConnector::GetCycle(int64_t end) const {
  std::vector<int64_t> cycle;
  int64_t at = end;
  // The walk ends at a free end or back at its start, because the pairs are mutual here and no end
  // is entered from two others.
  do {
    cycle.push_back(at);
    cycle.push_back(GetOtherEnd(at));
    at = ends_[GetOtherEnd(at)].partner;
    if (at == kNoPartner) return {};
  } while (at != end);
  return cycle;
}

// A cycle that runs along a straight line and back is cut where it turns.
void LineConnector::OpenStraightCycles() {
  std::vector<bool> isDone(lines_.size());
  for (int64_t end = 0; end < static_cast<int64_t>(ends_.size()); end += 2) {
    if (isDone[end / 2]) continue;
    const std::vector<int64_t> cycle = GetCycle(end);
    std::pair<int64_t, int64_t> farthest;
    double distance = 0;
    for (size_t i = 0; i < cycle.size(); ++i) {
      isDone[cycle[i] / 2] = true;
      for (size_t j = i + 1; j < cycle.size(); ++j) {
        const double d = SquaredDistance(ends_[cycle[i]].position, ends_[cycle[j]].position);
        if (d > distance) distance = d, farthest = {cycle[i], cycle[j]};
      }
    }
    if (distance == 0) continue;
    const Point &start = ends_[farthest.first].position, chord = ends_[farthest.second].position - start;
    const bool isStraight = std::all_of(cycle.begin(), cycle.end(), [&](int64_t at) {
      const CutLine& line = lines_[at / 2];
      return std::all_of(line.begin(), line.end(), [&](const CutLinePoint& point) {
        return IsNearChord(point.position, start, chord);
      });
    });
    // Only these two ends are freed; their former partners still name them, which FindChainStart
    // and BuildChain check. For one line from 0 to 10 and one back, ends 0 to 3 lie at 0, 10, 10,
    // 0: ends 0 and 1 are freed, 3 and 2 still name them, and two separate lines come out.
    if (isStraight) ends_[farthest.first].partner = ends_[farthest.second].partner = kNoPartner;
  }
}

// Where the chain begins that goes through this end; the end itself on a cycle.
int64_t LineConnector::FindChainStart(int64_t end) const {
  int64_t at = end;
  for (;;) {
    const int64_t before = ends_[at].partner;
    if (before == kNoPartner || ends_[before].partner != at) return at;
    at = GetOtherEnd(before);
    if (at == end) return end;
  }
}

CutLine LineConnector::BuildChain(int64_t first) {
  CutLine chain;
  for (int64_t at = first;;) {
    CutLine& line = lines_[at / 2];
    if (at & 1) std::reverse(line.begin(), line.end());
    line.front().isPieceStart = true;
    if (chain.empty())
      chain.swap(line);
    else
      chain.insert(chain.end(), line.begin(), line.end());
    isUsed_[at / 2] = true;
    const int64_t end = GetOtherEnd(at);
    at = ends_[end].partner;
    // An end that was set free lets nobody in.
    if (at == kNoPartner || at == first || ends_[at].partner != end) return chain;
  }
}

std::vector<CutLine> LineConnector::Connect() {
  const auto count = static_cast<int64_t>(ends_.size());
  for (int64_t end = 0; end < count; ++end) FindPartner(end);
  KeepMutualPartners();
  OpenStraightCycles();
  std::vector<CutLine> chains;
  for (int64_t end = 0; end < count; end += options_.allowReverse ? 1 : 2) {
    if (!isUsed_[end / 2] && ends_[end].partner == kNoPartner) chains.push_back(BuildChain(end));
  }
  // What is left are cycles, and chains whose first end still names an end that was freed.
  for (int64_t end = 0; end < count; ++end) {
    if (isUsed_[end / 2]) continue;
    CutLine& chain = chains.emplace_back(BuildChain(FindChainStart(end)));
    const double gap = SquaredDistance(chain.front().position, chain.back().position);
    if (!IsStraight(chain) && gap <= options_.tolerance * options_.tolerance) Close(chain);
  }
  return chains;
}

}  // namespace

std::vector<CutLine> krPolylineConnectUtils::ConnectLineEndings(std::vector<CutLine> lines,
                                                                const krLineConnectOptions& options) {
  std::erase_if(lines, [](const CutLine& line) { return line.empty(); });
  // Starts one too high so that the first round runs. A joined line can find a new partner or its
  // own other end only in the round after.
  for (size_t count = lines.size() + 1; lines.size() < count;) {
    count = lines.size();
    lines = LineConnector(lines, options).Connect();
  }
  return lines;
}

}  // namespace meshtools
