/*
 * Judges the path of one random shaft by what it leaves on the part and what it cuts by mistake.
 * The job is made from its seed and calculated, then the part, the stock, the mill as a stack of
 * rings and one position for each move go to the cut check. Its report holds the worst findings
 * and the needles, which are searched again here for material left on faces and floors. All of
 * this is in the job's usual size, so the mill is scaled back to fit the moves. A finding's
 * position serves as an index into the moves, so both lists have to keep the same order.
 */
#include "trials/judgeshaft.h"

#include <iostream>

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "examples/cutcheck.h"
#include "trials/wholeshaft.h"

namespace trials {
namespace {

// Of a job in its usual size.
cutcheck::Tool MakeTool(const cadcam::krTool& mill, double size) {
  using Part = cutcheck::ToolPart;
  // Turns the mill's units into those of the shaft and takes the job's size out again: at size 2 a
  // radius of 10 in the same units becomes 5.
  const double scale = measures::krUnitsFactory::GetScaleFactor(mill.GetUnits(), shaft::kUnits) / size;
  cutcheck::Tool tool;
  for (const auto& [bits, part] : {std::pair{cadcam::CuttingPart, Part::Cutter},
                                   {cadcam::NonCuttingPart, Part::Shank},
                                   {cadcam::ArborPart, Part::Holder},
                                   {cadcam::HolderPart, Part::Holder}}) {
    const std::vector<PlanePoint> outline =
        cadcam::kr2dGeometryPolygonizer<double>::Polygonize(
            *cadcam::krToolProfileContourExtractor::GetContour(mill, bits), 0.001 * size)
            .GetPoints();
    for (size_t i = 1; i < outline.size(); ++i) {
      const PlanePoint a = outline[i - 1] * scale, b = outline[i] * scale;
      // In the outline y is the height along the tool and x the radius. Only pieces that rise make
      // a ring; level shoulders have no height, and pieces on the axis have no width.
      if (a.y < b.y - 1e-9 && a.x + b.x > 0) tool.push_back({a.y, b.y, a.x, b.x, part});
    }
  }
  return tool;
}

// Turn-milling makes all its moves at feed. In rotary machining other links may cut.
std::vector<cutcheck::Position> GetPositions(const RandomShaft& job, const std::vector<Move>& moves) {
  std::vector<cutcheck::Position> positions;
  for (const Move& move : moves)
    positions.push_back(
        {move.tip, move.axis, job.kind == RandomShaft::Kind::TurnMilling ? move.isLink : move.isRapid});
  return positions;
}

struct Uncut {
  double share = 0;  // of these faces
  cutcheck::Finding worst{};
};

// What stands higher on round faces, and on those across the axis, than the job leaves it, though the mill
// has room there.
Uncut FindUncutPlaces(const RandomShaft& job, const cutcheck::Report& report) {
  constexpr double kSlack = 0.1;
  const double radius = job.diameter / 2, corner = job.cornerRadius;
  // The height of the ridge that a round corner leaves between two passes: corner 5 and stepover 6
  // give 5 - sqrt(25 - 9) = 1. A stepover wider than twice the corner would make the root's
  // argument negative, so it is held at 0 and the ridge is the whole corner.
  const double ridge = corner - std::sqrt(std::max(0.0, corner * corner - job.stepover * job.stepover / 4));
  const double step = job.stockToLeave + job.depthStep;
  const bool isTurned = job.kind == RandomShaft::Kind::TurnMilling;
  const bool cutsWalls = !isTurned && job.shape != RandomShaft::Shape::Taper;
  const double lower = step + corner + kSlack;  // the next layer, for the side of the mill
  // Turn-milling ends its cuts a mill's width in front of walls.
  const double room = isTurned ? 3 * radius : radius + job.stockToLeave + kSlack;
  const auto hasRoom = [&](const Point& tip, const Point& axis) {
    return std::ranges::none_of(report.needles, [&](const cutcheck::Needle& needle) {
      const Point way = needle.base - tip;
      // The shaft turns under the mill, so whatever stands farther from its axis than the tip is
      // in the way, at whatever angle it lies.
      if (isTurned)
        return std::abs(way.x) < room && std::hypot(needle.base.y, needle.base.z) > std::hypot(tip.y, tip.z);
      // Otherwise the mill is taken for an endless cylinder above its tip. By Pythagoras the way's
      // squared length less that of its height is the squared distance from the mill's axis.
      const double height = way.Dot(axis);
      return height > 0 && way.SquaredLength() - height * height < room * room;
    });
  };
  Uncut uncut;
  size_t all = 0, left = 0;
  for (const cutcheck::Needle& needle : report.needles) {
    const double height = std::hypot(needle.base.y, needle.base.z);
    const Point out = Point(0, needle.base.y, needle.base.z).Normalized();
    double allowed = job.stockToLeave + kSlack;
    // Set before the allowance grows below: the tip is tried at the depth the job asks for, not at
    // the one that is tolerated.
    Point tip = needle.base + out * allowed;
    if (needle.normal.Dot(out) > 0.99) {
      // The flat end of a mill leaves more beside its axis.
      const double base = height + step;
      // With height 19, step 1, stepover 15 and a larger radius, base is 20 and hypot(20, 15) is
      // 25, so 5 are allowed for the flat end and 1 for the step, and then ridge and slack.
      allowed = std::hypot(base, std::min(radius, job.stepover)) - base + step + ridge + kSlack;
    } else if (std::abs(needle.normal.x) > 0.99 && cutsWalls && height > lower) {
      // The tip stands just over the room's width off the wall, so the wall itself doesn't block
      // it, and a layer deeper than the needle. The height checked above keeps it from passing the
      // shaft's axis.
      tip = needle.base + needle.normal * (room + 0.01) - out * lower;
    } else {
      continue;
    }
    // Counted before limits and room are looked at, so the share refers to all needles on these
    // faces, not just to those the mill can reach.
    ++all;
    // The test for room goes through all needles again, so it comes last, for the few that the
    // cheap tests leave.
    if (needle.GetLeft() <= allowed || tip.x < job.axialLimits.first || tip.x > job.axialLimits.second ||
        !hasRoom(tip, out))
      continue;
    ++left;
    uncut.worst.Update({needle.GetLeft(), needle.base});
  }
  if (all > 0) uncut.share = static_cast<double>(left) / static_cast<double>(all);
  return uncut;
}

// What stays on floors that lie on layers, by their names, above the ridges between passes.
std::map<std::string, cutcheck::Finding> FindStockOnFloors(const RandomShaft& job,
                                                           const cutcheck::Report& report) {
  constexpr double kSlack = 0.1;
  const double corner = job.cornerRadius;
  // How far half a stepover reaches beyond the flat of the tip, into the corner. Diameter 10,
  // corner 1 and stepover 9 give 4.5 - 4 = 0.5, and so a ridge of 0.13. At 0 the flats overlap and
  // no ridge stays; the upper bound keeps the root below real.
  const double half = std::clamp(job.stepover / 2 - (job.diameter / 2 - corner), 0.0, corner);
  const double ridge = corner - std::sqrt(corner * corner - half * half);
  std::map<std::string, cutcheck::Finding> worst;
  for (const RandomShaft::Floor& floor : job.floors) {
    // This makes an entry even if no needle lies on the floor, so each name is printed, with 0 if
    // need be. Floors of the same name share their worst finding.
    cutcheck::Finding& finding = worst[floor.name];
    const Point out(0, std::cos(floor.angle), std::sin(floor.angle)), aside(0, -out.z, out.y);
    const double from = std::max(floor.from, job.axialLimits.first) + kSlack;
    const double to = std::min(floor.to, job.axialLimits.second) - kSlack;
    for (const cutcheck::Needle& needle : report.needles) {
      const Point& base = needle.base;
      if (base.x < from || base.x > to) continue;
      // A width of 0 marks a floor that runs round the shaft, measured from the axis. Others are
      // flat, measured along their own direction and bounded sideways.
      const bool isRound = floor.width == 0;
      const double height = isRound ? std::hypot(base.y, base.z) : base.Dot(out);
      if (std::abs(height - floor.radius) > 0.02 * job.diameter) continue;
      if (!isRound && std::abs(base.Dot(aside)) > floor.width / 2 - kSlack) continue;
      const double left = needle.GetLeft() - (floor.isNarrow ? 0 : ridge);
      if (left > kSlack) finding.Update({left, base});
    }
  }
  return worst;
}

// How many more layers there are than the depth step asks for.
int CountNeedlessLayers(const RandomShaft& job, const std::vector<Move>& moves) {
  // Collects the radii of cuts that stay at one distance from the axis; ramps and links belong to
  // no layer. Sorted radii that differ by over a twentieth of the depth step are different layers.
  // Radii 10, 11, 11.5 and 12 with a step of 1 are 4 layers, where 2 steps need 3, so the result
  // is 1. It is negative if layers are farther apart than the step.
  std::vector<double> radii;
  const auto getRadius = [&](size_t i) { return std::hypot(moves[i].tip.y, moves[i].tip.z); };
  for (size_t i = 1; i < moves.size(); ++i) {
    const double radius = getRadius(i);
    if (!moves[i].isLink && std::abs(radius - getRadius(i - 1)) < 1e-3) radii.push_back(radius);
  }
  if (radii.empty()) return 0;
  std::ranges::sort(radii);
  int layers = 1;
  for (size_t i = 1; i < radii.size(); ++i) layers += radii[i] - radii[i - 1] > 0.05 * job.depthStep;
  return layers - 1 - static_cast<int>(std::lround((radii.back() - radii.front()) / job.depthStep));
}

// Prints nothing for a finding without length, and the move only for positions above 0.
void Show(const char* name, const cutcheck::Finding& finding, const std::vector<Move>& moves) {
  if (finding.length <= 0) return;
  const Point& p = finding.place;
  std::cout << name << ": " << finding.length << " at " << p.x << ' ' << p.y << ' ' << p.z;
  if (finding.position > 0) {
    const Move& move = moves[finding.position];
    std::cout << ", move " << finding.position;
    for (const Point& q : {move.tip, move.axis}) std::cout << ", " << q.x << ' ' << q.y << ' ' << q.z;
    std::cout << (move.isRapid ? " rapid" : move.isLink ? " link" : "");
  }
  std::cout << '\n';
}

void Describe(const RandomShaft& job) {
  std::cout << "mill: diameter " << job.diameter << ", corner " << job.cornerRadius << "\njob: depth step "
            << job.depthStep << ", stepover " << job.stepover << ", stock to leave " << job.stockToLeave
            << ", tolerance " << job.tolerance;
  // A lower limit of -1e9 or less stands for none, and then neither limit is printed.
  if (job.axialLimits.first > -1e9)
    std::cout << ", from " << job.axialLimits.first << " to " << job.axialLimits.second;
  std::cout << '\n';
}

}  // namespace

std::vector<Move> JudgeShaft(uint64_t seed, const JobOptions& options,
                             const std::vector<std::wstring>& warnings) {
  const std::unique_ptr<RandomShaft> made = MakeShaft(seed, options);
  RandomShaft& job = *made;
  // Flushed before the calculation, so seed and kind can be read even if that never returns.
  std::cout << seed << ' ' << RandomShaft::kKinds[static_cast<int>(job.kind)] << ' '
            << RandomShaft::kShapes[static_cast<int>(job.shape)] << std::flush;
  auto [moves, seconds] = Calculate(job.depot, options.size);

  // Whole measures have long parts with many layers.
  const cutcheck::Options sparse{.spacing = 1.5, .step = 0.5};
  const cutcheck::Report report =
      cutcheck::Check(*job.part, *job.stock, MakeTool(*job.depot.GetToolInfo(), options.size),
                      GetPositions(job, moves), options.isWhole ? sparse : cutcheck::Options());
  // Finishing jobs and parts with named floors skip this search and show 0 as uncut; the floors
  // have figures of their own.
  const bool looksEverywhere = job.kind != RandomShaft::Kind::Finishing && job.floors.empty();
  const Uncut uncut = looksEverywhere ? FindUncutPlaces(job, report) : Uncut();
  std::cout.precision(3);
  // Cuts into the part are given in tolerances, so 1 is just the tolerance, and bites in depth
  // steps. Rapid and stock are plain lengths, and uncut is in percent.
  std::cout << " cut=" << report.gouge.length / job.tolerance << " rapid=" << report.linkCut.length
            << " stock=" << std::max(report.shank.length, report.holder.length)
            << " bite=" << report.bite.length / job.depthStep << " uncut=" << 100 * uncut.share;
  const auto floors = FindStockOnFloors(job, report);
  for (const auto& [name, worst] : floors) std::cout << ' ' << name << '=' << worst.length;
  if (options.isWhole && job.kind != RandomShaft::Kind::TurnMilling)
    std::cout << " layers=" << CountNeedlessLayers(job, moves);
  const Raggedness ragged = MeasureRaggedness(moves);
  std::cout << " corners=" << ragged.corners << " back=" << ragged.back << " warnings=" << warnings.size()
            << " hits=0 moves=" << moves.size() << " time=" << seconds << '\n';
  Describe(job);
  std::cout.precision(6);
  Show("cut", report.gouge, moves);
  Show("rapid", report.linkCut, moves);
  Show("shank", report.shank, moves);
  Show("holder", report.holder, moves);
  Show("bite", report.bite, moves);
  Show("uncut", uncut.worst, moves);
  // Borrows a finding to show the place: its length is here the count of corners on a metre, not a
  // depth.
  if (ragged.move > 0) Show("corners", {ragged.corners, moves[ragged.move].tip, ragged.move}, moves);
  for (const auto& [name, worst] : floors) Show(name.c_str(), worst, moves);
  return moves;
}

}  // namespace trials
