// The profile on which the ball's lowest point moves in a layer, and what else is made from hub and shroud.
#pragma once

#include <vector>

#include "engine/slicer/krlayerdefinition.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krvirtualcontour.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayerinfo.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

class krImpellerParams;

namespace RotConfSpace {

class krContourCreator {
 public:
  using Contour = misc::krAutoPointer<krContour>;
  using VirtualContour = misc::krAutoPointer<krVirtualContour>;

  krContourCreator(const krImpellerParams& params, const krWheel& wheel, const krImpellerLayerInfo& info,
                   double toolRadius, double calcTol);

  // Of the layer. Begins and ends where the ball is clear of the blades, if need be on straight ends. Its
  // boundary points are the ends of the stretch on the hub, where a layer follows the shroud. Holds no
  // contour when nothing is left at the layer's offsets; the rest is missing then.
  const misc::krAutoPointer<krCachedContour>& GetContour() const { return contour_; }
  const misc::krAutoPointer<krLayerDefinition>& GetLayerDefinition() const { return layerDefinition_; }
  // The ball's centre on the job's lowest and on its highest layer.
  const Contour& GetLowestCenterContour() const { return lowestCenterContour_; }
  const Contour& GetHighestCenterContour() const { return highestCenterContour_; }
  // The shroud raised by the ball's radius; missing on open wheels.
  const Contour& GetShroudContour() const { return shroudContour_; }

  struct Contours {
    VirtualContour hub, shroud;  // at their offsets
    VirtualContour layer;        // between them by the blend value
  };
  Contours CreateContour(double hubOffset, double shroudOffset, double blendValue) const;
  // The layer between them as the ball passes it: beside the blades, and raised where the ball doesn't get to
  // the ground. Missing when nothing is left.
  Contour CreateLayer(double hubOffset, double shroudOffset, double blendValue) const;

  // What stands of the blank beside the blades while the layer is machined, up to the one before it: closed
  // outlines in radius and height, none when nothing is left.
  std::vector<cadcam::kr2dPolyLine<double>> GetStandingOutlines(const krImpellerLayerInfo& info,
                                                                double tolerance) const;

  // How far layers go beyond the blades.
  struct Reach {
    double always = 0;                 // until the ball is clear of them, if need be on straight ends
    double trailing = 0, leading = 0;  // further on, for longer cuts: only as far as the profile goes
    double ballRadius = 0;
    double clearance = 0;  // of the ball's centre from the blades, where it is clear of them
  };

 private:
  Contour GetContour(const VirtualContour& contour) const;

  VirtualContour floor_, shroud_;
  std::vector<krContourElement::Point> blades_;  // the outline of their silhouette
  Reach reach_;
  double toolRadius_, calcTol_;
  misc::krAutoPointer<krCachedContour> contour_;
  misc::krAutoPointer<krLayerDefinition> layerDefinition_;
  Contour lowestCenterContour_, highestCenterContour_, shroudContour_;
};

}  // namespace RotConfSpace
