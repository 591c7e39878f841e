#include "trials/judgeshaft.h"

#include <chrono>
#include <iostream>

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "examples/cutcheck.h"
#include "trials/randomshaft.h"

namespace trials {
namespace {

cutcheck::Tool MakeTool(const cadcam::krTool& mill) {
  using Part = cutcheck::ToolPart;
  cutcheck::Tool tool;
  for (const auto& [bits, part] : {std::pair{cadcam::CuttingPart, Part::Cutter},
                                   {cadcam::NonCuttingPart, Part::Shank},
                                   {cadcam::ArborPart, Part::Holder},
                                   {cadcam::HolderPart, Part::Holder}}) {
    const std::vector<PlanePoint> outline =
        cadcam::kr2dGeometryPolygonizer<double>::Polygonize(
            *cadcam::krToolProfileContourExtractor::GetContour(mill, bits), 0.001)
            .GetPoints();
    for (size_t i = 1; i < outline.size(); ++i) {
      const PlanePoint &a = outline[i - 1], &b = outline[i];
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
      if (isTurned)
        return std::abs(way.x) < room && std::hypot(needle.base.y, needle.base.z) > std::hypot(tip.y, tip.z);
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
    Point tip = needle.base + out * allowed;
    if (needle.normal.Dot(out) > 0.99) {
      // The flat end of a mill leaves more beside its axis.
      const double base = height + step;
      allowed = std::hypot(base, std::min(radius, job.stepover)) - base + step + ridge + kSlack;
    } else if (std::abs(needle.normal.x) > 0.99 && cutsWalls && height > lower) {
      tip = needle.base + needle.normal * (room + 0.01) - out * lower;
    } else {
      continue;
    }
    ++all;
    if (needle.GetLeft() <= allowed || tip.x < job.axialLimits.first || tip.x > job.axialLimits.second ||
        !hasRoom(tip, out))
      continue;
    ++left;
    uncut.worst.Update({needle.GetLeft(), needle.base});
  }
  if (all > 0) uncut.share = static_cast<double>(left) / static_cast<double>(all);
  return uncut;
}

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
  if (job.axialLimits.first > -1e9)
    std::cout << ", from " << job.axialLimits.first << " to " << job.axialLimits.second;
  std::cout << '\n';
}

}  // namespace

std::vector<Move> JudgeShaft(uint64_t seed, bool isBored, const std::vector<std::wstring>& warnings) {
  RandomShaft job(seed, isBored);
  std::cout << seed << ' ' << RandomShaft::kKinds[static_cast<int>(job.kind)] << ' '
            << RandomShaft::kShapes[static_cast<int>(job.shape)] << std::flush;
  interact::krUpdateHandlerGeneric handler;
  job.depot.SetUpdateHandler(handler);
  krShapeDepot::krCollisionsReport collisions;
  const auto start = std::chrono::steady_clock::now();
  std::vector<Move> moves = GetMoves(job.depot.CalcToolPath(collisions));
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;

  const cutcheck::Report report =
      cutcheck::Check(*job.part, *job.stock, MakeTool(*job.depot.GetToolInfo()), GetPositions(job, moves));
  const Uncut uncut = job.kind == RandomShaft::Kind::Finishing ? Uncut() : FindUncutPlaces(job, report);
  std::cout.precision(3);
  std::cout << " cut=" << report.gouge.length / job.tolerance << " rapid=" << report.linkCut.length
            << " stock=" << std::max(report.shank.length, report.holder.length)
            << " bite=" << report.bite.length / job.depthStep << " uncut=" << 100 * uncut.share
            << " warnings=" << warnings.size() << " hits=0 moves=" << moves.size() << " time=" << time.count()
            << '\n';
  Describe(job);
  std::cout.precision(6);
  Show("cut", report.gouge, moves);
  Show("rapid", report.linkCut, moves);
  Show("shank", report.shank, moves);
  Show("holder", report.holder, moves);
  Show("bite", report.bite, moves);
  Show("uncut", uncut.worst, moves);
  return moves;
}

}  // namespace trials
