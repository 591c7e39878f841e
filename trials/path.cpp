/*
 * Runs a job's tool path calculation, turns the outcome into a flat list of moves, and measures
 * how jagged such a list is. Only the calculation itself is timed, not the unpacking of passes,
 * slices and sections. Links stay in the list but are marked, since the measuring must step over
 * them: a corner counts only between cutting moves, and the counts end up per metre cut.
 */
#include <chrono>
#include <deque>

#include "trials/judge.h"

namespace trials {

Calculated Calculate(krShapeDepot& job, double size) {
  interact::krUpdateHandlerGeneric handler;
  job.SetUpdateHandler(handler);
  krShapeDepot::krCollisionsReport report;
  const auto start = std::chrono::steady_clock::now();
  cadcam::krToolPath path = job.CalcToolPath(report);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  path.ChangeUnits(mm);
  Calculated result{{}, time.count()};
  for (const auto& pass : path.GetChildren()) {
    for (const auto& slice : pass->GetChildren()) {
      for (const auto& section : slice->GetChildren()) {
        for (const auto& move : *section) {
          // A job resized by 2 has a tip at 20 where the plain wheel has it at 10, so positions
          // are divided by the size, while orientations have no scale.
          result.moves.push_back({{move->GetPosition() / size, Point(move->GetToolOrientation())},
                                  section->GetKind() == cadcam::krTPSectionKind::Link,
                                  move->GetMoveBoolean(),
                                  std::abs(move->GetMoveScalar() - RandomJob::kLinkFeed) < 1e-3});
        }
      }
    }
  }
  return result;
}

Raggedness MeasureRaggedness(const std::vector<Move>& moves) {
  constexpr double kShortest = 1e-3;  // shorter moves have no direction
  constexpr size_t kCrowd = 10;
  const double corner = std::cos(70 * std::numbers::pi / 180), back = std::cos(135 * std::numbers::pi / 180);
  Raggedness ragged;
  double metres = 0, closest = 1e308;
  std::deque<double> last;  // corners, by the way to them
  std::optional<Point> before;
  for (size_t i = 1; i < moves.size(); ++i) {
    const Point way = moves[i].tip - moves[i - 1].tip;
    const double length = way.Length();
    if (moves[i].isLink || moves[i - 1].isLink) {
      before.reset();
      continue;
    }
    metres += length / 1000;
    // The last direction is kept, so a bend spread over tiny moves still shows between the longer
    // ones beside it.
    if (length < kShortest) continue;
    const Point direction = way / length;
    const double straight = before ? before->Dot(direction) : 1;
    before = direction;
    if (straight > corner) continue;
    ++ragged.corners;
    if (straight < back) ++ragged.back;
    last.push_back(metres);
    if (last.size() > kCrowd) last.pop_front();
    // Ten corners within 0.004 m beat ten within 0.006 m, and the index of the tenth is kept.
    if (last.size() < kCrowd || last.back() - last.front() >= closest) continue;
    closest = last.back() - last.front();
    ragged.move = i;
  }
  if (metres > 0) ragged.corners /= metres, ragged.back /= metres;
  return ragged;
}

}  // namespace trials
