// Shows developers how an impeller job takes shape, stage by stage.
#pragma once

#include <map>
#include <string>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kr3dpolyline.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

class krMultibladeDebugVisualizer {
 public:
  // One bit each.
  enum Stage : uint32_t {
    InputGeometry = 1,
    ProcessedGeometry = 2,
    ProcessedGeometry2d = 4,
    Slicing = 8,
    FinishingCuts = 16,
    Tilting = 32,
    Roughing = 64
  };

  // Shows the stages of the mask. Any stage clears what is shown of earlier jobs.
  explicit krMultibladeDebugVisualizer(uint32_t mask = 0);

  bool IsShown(Stage stage) const { return (mask_ & stage) != 0; }
  bool IsShown() const { return mask_ != 0; }
  // Empty for what is no stage.
  static std::string GetGroupFolder(uint32_t stage);

  // Groups are named after stage and name.
  void ShowPolyline(const cadcam::kr3dPolyLine<double>& polyline, const std::string& name, Stage stage,
                    bool isVisible) const;
  // Profiles and outlines lie in the plane z = 0.
  void ShowPolyline(const cadcam::kr2dPolyLine<double>& polyline, const std::string& name, Stage stage,
                    bool isVisible) const;
  void ShowContour(const misc::krAutoPointer<RotConfSpace::krContour>& contour, const std::string& name,
                   Stage stage) const;
  void ShowMeshes(const meshtools::krMeshes& meshes, const std::string& name, Stage stage) const;
  // The name with a number below it, from 0: so the drawings of several layers lie side by side.
  std::string NumberName(const std::string& name) const {
    return name + "/" + std::to_string(drawnCounts_[name]++);
  }
  // The viewer comes up with all that was added.
  void Show() const;

 private:
  uint32_t mask_;
  mutable std::map<std::string, int> drawnCounts_;  // what is drawn is made by one thread
};
