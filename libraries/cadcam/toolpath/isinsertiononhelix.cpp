/*
 * Builds a reference move at the candidate's angle, blended from the two ends of the run, and
 * accepts the candidate only if it and the middles towards both neighbours match their references.
 */
#include "cadcam/toolpath/isinsertiononhelix.h"

#include "cadcam/toolpath/krmovepair.h"
#include "cadcam/toolpath/krmovescompmethods.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Move = misc::krAutoPointer<krCNCMove>;

// The angle about the axis in the helix's own sense of turning, from the start on.
double GetAngleOnHelix(const geoDef::Helix3d& helix, const krTPoint3d<double>& p) {
  constexpr double kTolerance = 1e-12;
  const auto& frame = helix.GetCoordSystem();
  const geoDef::Vector3 v = geoDef::Vector3(p) - frame.GetOrigin();
  const double angle = std::atan2(v.Dot(frame.GetAxis(1)), v.Dot(frame.GetAxis(0)));
  // For a negative sweep, pi/2 becomes -3pi/2. The tolerance keeps a point that rounding puts just
  // behind the start near 0 instead of a whole turn away.
  if (helix.GetSweepAngle() < 0) return angle > kTolerance ? angle - 2 * mathdef::kPi : angle;
  return angle < -kTolerance ? angle + 2 * mathdef::kPi : angle;
}

bool IsMoveOnHelix(const krHelixOfMoves& run, const Move& move) {
  const double angle = GetAngleOnHelix(run.helix, move->GetPosition());
  const Move reference = krMovePair{run.start, run.last}.InterpolateAtRatio(angle, run.helix.GetSweepAngle());
  // The blend lies on the chord between the ends, so its position is replaced by the helix point.
  reference->SetPosition(krTPoint3d<double>(run.helix.GetPointAt(angle)));
  return krMovesCompMethods::ExactCompare(*move, *reference, run.distanceTolerance, run.angleCosine);
}

}  // namespace

bool IsInsertionOnHelix(const krHelixOfMoves& run, const Move& move, const Move& previous, const Move& next) {
  // The middles lie on chords, so they also bound how far a straight step leaves the helix.
  return IsMoveOnHelix(run, move) && IsMoveOnHelix(run, krMovePair{previous, move}.Interpolate(0.5, 0.5)) &&
         IsMoveOnHelix(run, krMovePair{next, move}.Interpolate(0.5, 0.5));
}

}  // namespace cadcam
