// Finds where tools with a flat tip have passed over what they were to finish.
//
// Cuts are made for a ball. A flat tip that leans aside stands on one side of its rim, and in a wide fillet
// on both: what the ball would have touched may be left to no cut at all. So places all over the surfaces are
// compared with the tools of all cuts.
#pragma once

#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "collision/checking/colloptmesh.h"
#include "engine/link/krturnedblank.h"
#include "meshtools/krmeshes.h"
#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"

namespace RotConfSpace {

class krUntouchedPlaces {
 public:
  using Point = krToolPosition::Point;
  enum class Cuts { OnHub, OnBlades, InBlends };
  // The distance of the tool's corner from its axis, and the corner's radius.
  krUntouchedPlaces(Cuts cuts, double bullMajor, double bullMinor, double tolerance)
      : cuts_(cuts),
        bullMajor_(bullMajor),
        bullMinor_(bullMinor),
        tolerance_(tolerance),
        spacing_((bullMajor + bullMinor) / 8) {}

  // What the cuts finish, where they pass along it. The job leaves the stock on purpose.
  void AddSurfaces(const meshtools::krMeshes& meshes, double stock);
  // Where these leave no room for the ball, nothing is asked of the tool.
  void AddObstacle(const misc::krAutoPointer<cc::CollOptMesh>& mesh, double stock);
  // What is to be finished ends where the blades do, while cuts go on until the tool is clear of them.
  void SetChannels(krTurnedBlank channels) { channels_ = std::move(channels); }
  // Cuts lie as far apart as this, or as was allowed before.
  void AllowSpacing(double spacing);
  // Several threads may add cuts at once. Those that clear channels cut the surfaces, too, but aren't asked
  // to.
  enum class Purpose { Finishes, Clears };
  void AddCut(const std::vector<krToolStop>& stops, Purpose purpose = Purpose::Finishes);

  struct Areas {
    double finished = 0;
    double left = 0;                // where more stays than the spacing explains
    double rest = 0;                // how much, at least on half of that
    krToolPosition::Point place{};  // where it is that much
  };
  // Looks no further once enough is left.
  Areas Measure(double enough = 1e308, interact::krUpdateHandlerExecutant* progress = nullptr) const;
  // The rest that a machinist has to be told of, 0 without one, and a place that has it. Most jobs leave a
  // little somewhere.
  double FindRest(interact::krUpdateHandlerExecutant* progress = nullptr,
                  std::optional<krToolPosition::Point>* place = nullptr) const;

 private:
  struct Stand {
    Point center, ahead;  // of the ball, and the direction of its way
    Point tip, axis;
    Point back;  // the tip's way to the stand before
    Purpose purpose;
  };
  struct Surface {
    meshtools::krMeshPointer mesh;
    double stock;
  };
  struct Obstacle {
    misc::krAutoPointer<cc::CollOptMesh> mesh;
    double stock;
  };
  class Judge;

  Cuts cuts_;
  double bullMajor_, bullMinor_, tolerance_;
  double spacing_;  // never so small that facets would blur what lies between two cuts
  std::vector<Surface> surfaces_;
  std::vector<Obstacle> obstacles_;
  std::optional<krTurnedBlank> channels_;
  std::mutex mutex_;  // of what follows
  std::vector<Stand> stands_;
};

}  // namespace RotConfSpace
