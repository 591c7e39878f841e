#include "toolpathstrategies/multiblade/layers/krcutplacer.h"

#include <cmath>

#include "collision/checking/krcollopmeshset.h"
#include "meshtools/revolved/krcontour.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"
#include "toolpathstrategies/multiblade/tool/krpositionprojector.h"

namespace RotConfSpace {

namespace {

std::vector<krToolPosition::Point> GetSphereCenters(const krCut& cut) {
  std::vector<krToolPosition::Point> centers;
  for (const auto& position : cut) centers.push_back(position->GetSphereCenter());
  return centers;
}

}  // namespace

double krCutPlacer::GetHeight(const krToolPosition::Point& center) const {
  return task_.contours->GetContour()->GetContour()->GetSignedDistance(*task_.GetWheel()->space, center) -
         task_.GetToolRadius();
}

// Balls that were placed between others sink along the hub's normals until they touch. Those that collide go
// back midway between the normal and the way from the blade: along a wall they would rise to its top.
void krCutPlacer::DoProjectCuts(krBlade& blade) const {
  cc::krCollOpMeshSet ball = tool_.MakeBall();
  const double lowest = 0.5 * task_.GetCalcTol();  // above the layer
  // The facets of a hub lie below its contour, here more and there less.
  if (task_.GetWheel()->checksFullToolAgainstHub)
    ball.AddMesh(task_.GetWheel()->GetMesh(krWheel::Hub),
                 cc::krCollOpToolParams::FromOffset(task_.info.GetHubOffset() + lowest), 0);
  std::vector<krPositionProjector> projectors(krOpenMPParams::GetWorkerCount(),
                                              {ball, task_.GetToolRadius()});
  for (const auto& slice : blade) {
    const double side = slice->IsClockwise() ? -1 : 1;  // on which the way from the blade lies
    for (const auto& cut : *slice) {
      const std::vector<krToolPosition::Point> centers = GetSphereCenters(*cut);
      const std::vector<std::shared_ptr<krToolPosition>> positions(cut->begin(), cut->end());
      std::vector<krToolPosition::Point> moved(positions.size());
      misc::krParallelForEach({}, positions, [&](const auto& position, size_t i) {
        const krToolPosition::Point along =
            centers[std::min(i + 1, centers.size() - 1)] - centers[i > 0 ? i - 1 : i];
        const krToolPosition::Point up = position->GetHubDir(), away = along.Cross(up) * side;
        const double lift = lowest - GetHeight(centers[i]);
        const krToolPosition::Point center = centers[i] + up * std::max(0.0, lift);
        const auto move = [&](const krToolPosition::Point& back) {
          const auto contact = projectors[misc::GetWorkerNumber()].MoveToContact(
              {center - back * task_.GetToolRadius(), back, cadcam::GetPerpendicular(back)},
              std::min(0.0, lift));
          return contact.position.point + back * task_.GetToolRadius();
        };
        moved[i] = move(up);
        if ((moved[i] - center).Dot(up) > 0)
          moved[i] = move((up + away / std::max(away.Length(), 1e-300)).Normalized());
      });
      for (size_t i = 0; i < moved.size(); ++i) positions[i]->SetSphereCenter(moved[i]);
    }
  }
}

// Blades that are alike are placed once. Those where a ball would collide or touch nothing have their own
// places.
void krCutPlacer::DoProjectCuts(krBlades& blades) const {
  if (task_.GetWheel()->checksFullToolAgainstHub) {  // which may be another one at each blade
    for (const auto& blade : blades) DoProjectCuts(*blade);
    return;
  }
  const double tolerance = 0.25 * task_.GetCalcTol(), lowest = 0.5 * task_.GetCalcTol();
  const cc::krCollOpMeshSet smaller = tool_.MakeBall(-tolerance), larger = tool_.MakeBall(tolerance);
  const auto fits = [&](const krBlade& blade) {
    cc::krCollOpMeshSet colliding = smaller, touching = larger;
    for (const auto& slice : blade) {
      for (const auto& cut : *slice) {
        for (const auto& position : *cut) {
          const krToolPosition::Point &center = position->GetSphereCenter(), up = position->GetHubDir();
          const cc::krStaticPos place{center - up * task_.GetToolRadius(), up, cadcam::GetPerpendicular(up)};
          if (colliding.CheckPosition(place)) return false;
          if (GetHeight(center) > lowest + tolerance && !touching.CheckPosition(place)) return false;
        }
      }
    }
    return true;
  };
  const auto place = [&](const krBladeKind& some) {
    for (const krAlikeBlade& alike : some) DoProjectCuts(*alike.blade);
  };
  const std::vector<krBladeKind> kinds =
      FindAlikeBlades(blades, *tool_.positionCreator, {.tolerance = tolerance, .startTolerance = tolerance});
  const auto repeat = [&](const krAlikeBlade& other, size_t kind) {
    const auto turned = TurnBlade(*kinds[kind][0].blade, other.turn, *tool_.positionCreator);
    if (!fits(*turned)) return false;
    std::ranges::copy(*turned, other.blade->begin());
    return true;
  };
  for (const krBladeKind& others : RepeatFirstOnes(kinds, place, repeat)) place(others);
}

// The ends stay where the cuts before and behind a transition end. Up a blade the balls between them turn
// until they touch it, elsewhere only out of collisions.
void krCutPlacer::DoPlaceTransition(krBlade& blade) const {
  for (const auto& cut : *blade.front()) {
    for (auto at = std::next(cut->begin()); std::next(at) != cut->end(); ++at) {
      krToolPosition& position = **at;
      if (!task_.info.transition->turnsOntoBlades) {
        position.SetLayerDistance(std::max(0.0, position.GetLayerDistance()));
        tool_.positionCreator->UpdateSphereCenter(position, false, true, true);
      }
      const krBallOnContourCollisionChecker::Ball ball{position.GetR(), position.GetH()};
      const double angle = position.GetAngleAroundPart();
      if (!task_.info.transition->turnsOntoBlades && !tool_.bladeChecker->Check(ball, angle)) continue;
      const auto up = tool_.bladeChecker->FindCollisionStatusChange(ball, angle, true);
      const auto down = tool_.bladeChecker->FindCollisionStatusChange(ball, angle, false);
      const auto& nearest = up.angle - angle < angle - down.angle ? up : down;
      if (nearest.triangle == krBallOnContourCollisionChecker::NoTriangle) continue;
      *at = tool_.positionCreator->CreateToolPositionDetached(position, position.GetT(), nearest.angle,
                                                              nearest.triangle, false);
      (*at)->SetOnSurface(true);
    }
  }
}

}  // namespace RotConfSpace
