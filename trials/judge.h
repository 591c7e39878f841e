// What a machinist would send back, measured by plain distances, without the library's own collision checks.
#pragma once

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/toolpath/krtoolpath.h"
#include "trials/millshape.h"
#include "trials/pointcloud.h"

namespace trials {

struct Move : Pose {
  bool isLink = false, isRapid = false;
  bool isOnCleared = false;  // from one adaptive cut to the next
};

struct Calculated {
  std::vector<Move> moves;  // mm, as if the job had its usual size
  double seconds = 0;
};
Calculated Calculate(krShapeDepot& job, double size);

// How ragged cuts are: where their direction changes by more than 70 degrees, and where they turn back, by
// more than 135. Both are counts on a metre of cuts.
struct Raggedness {
  double corners = 0, back = 0;
  size_t move = 0;  // where corners follow each other most closely
};
Raggedness MeasureRaggedness(const std::vector<Move>& moves);

// Visits places on the way to each move: visit(pose, index of the move).
template <class Visit>
void Follow(const std::vector<Move>& moves, double step, double length, const Visit& visit) {
  for (size_t i = 0; i < moves.size(); ++i) {
    const Move &from = moves[i ? i - 1 : 0], &to = moves[i];
    const Point way = to.tip - from.tip, turn = to.axis - from.axis;
    const int steps = 1 + static_cast<int>(std::max(way.Length(), (way + turn * length).Length()) / step);
    for (int k = 1; k <= steps; ++k) {
      const double t = static_cast<double>(k) / steps;
      visit(Pose{from.tip + way * t, (from.axis + turn * t).Normalized()}, i);
    }
  }
}

// A measured value, the move where it is worst, and the place.
struct Worst {
  double value = 0;
  size_t move = 0;
  void Update(double other, size_t i) {
    if (other > value) *this = {other, i};
  }
};

struct Verdict {
  Worst cut, link, shank, holder, clamp;  // how deep they are in the wheel, or in clamps
  Worst rapid;                            // how deep rapid moves are in standing stock
  Worst slide;                            // how far they go on touching the wheel
  Worst stock;                            // how deep shank and holder are in it on all others
  double deep = 0;  // the share of its way through stock on which the mill takes several layers at once
  // In degrees, on a millimetre of the mill's way; over 10 only where there is room for less.
  Worst turn;
  Worst tilt;       // by how many degrees the tool leans over farther than it may
  double lean = 0;  // the share of straight cuts on which the mill leans by over 30 degrees and needn't
  Worst leanAt;
  double uncut = 0;  // the share that is left of what the job asked for
  double left = 0;   // with what the mill can't get at
  Point uncutAt;     // where most of it stands
};

// Of a tool from the wheel's axis, in degrees.
inline double GetTilt(const Point& axis) {
  return std::acos(std::clamp(axis.z, -1.0, 1.0)) * 180 / std::numbers::pi;
}

// A wheel with its mill and clamps, ready to be measured.
struct Scene {
  explicit Scene(const RandomJob& randomJob);

  // Blades that lean, with large fillets, have feet as wide as the mill.
  bool IsInBlade(const Point& p) const;
  // Whether the mill has room there, and leaves what the job wants to stay on hub and blades.
  bool IsFree(const Point& center, const Point& axis) const { return IsFree(center, axis, 0); }
  // The same for a mill that is turned there. The rim of a flat tip would leave the ball and dig into what it
  // cuts, so the flutes may rise; shank and holder have to be free without that.
  bool CanTurnTo(const Point& center, const Point& axis) const {
    return IsFree(center, axis, job.mill.radius - job.mill.corner);
  }
  // Of a ball with the mill's radius that touches what the tip touches.
  Point GetCenter(const Pose& pose) const { return pose.tip + pose.axis * job.mill.radius; }

  const RandomJob& job;
  const Tool tool;
  const Surface wheel, hub, flanks, clamps;
  const distTool::krDistToolMeshPoint toWheel, toBlades;
  // Blends finish the corners of blades and hub, not those at a shroud or at the hub's disc.
  const meshtools::krMeshes openBlades;
  const distTool::krDistToolMeshPoint toOpenBlades;
  double outwards = 1;  // the sign of the blades' normals

 private:
  bool IsFree(const Point& center, const Point& axis, double liftOfFlutes) const;
};

// Spread evenly over the sphere. 40,000 are a degree from each other.
std::vector<Point> SpreadDirections(int count);

void MeasureDepths(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict);
void MeasureTurns(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict);
void MeasureLeaning(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict);
void MeasureUncutPlaces(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict);
// Takes out what these moves cut, and measures those in the stock.
void CutStock(const Scene& scene, const std::vector<Move>& moves, Cloud& stock, Verdict& verdict);

}  // namespace trials
