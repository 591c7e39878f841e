// Winds planned turn-mill moves around the part: a move along the axis becomes a helix on the turning part.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "engine/cuts/tpcuts.h"
#include "mathdef/krtcylcoordspace.h"
#include "toolpathstrategies/turnmill/turnmillmove.h"
#include "toolpathstrategies/turnmill/turnmillsettings.h"

struct TurnMillPosition {
  double u = 0, v = 0;
  double angle = 0;  // of the part, radians
  double w = 0;
};

// The part turns on from one move to the next.
class krTurnMill2DTo3DConverter {
 public:
  explicit krTurnMill2DTo3DConverter(const TurnMillSettings& settings);

  // A cut or a link; without points where the move leads nowhere. Raises where the ramp angle or the radius
  // is so small that the part would turn for ever.
  misc::krAutoPointer<CContour> ConvertMove(const TurnMillMove& move);
  // The tool leans by the tilting angle towards the axis, or stands on it.
  void AddPoint(const TurnMillPosition& position, double feedFactor, CContour& contour, bool isTilted = true);

 private:
  double GetAngularStep(double radius) const;
  double GetStepDown(bool isCutting, const TurnMillMove& move) const;
  double GetFeedFactor(bool isCutting, const TurnMillMove& move) const;
  void AddRevolution(const TurnMillMove::Point& place, uint32_t side, CContour& contour);
  void AddHelix(bool isCutting, const TurnMillMove& move, CContour& contour);
  void AddTransitionArc(bool isCutting, const TurnMillMove& move, bool isAtStart, double from, double to,
                        CContour& contour);
  void AddHelixWithTransitions(bool isCutting, const TurnMillMove& move, CContour& contour);
  void AddLine(const TurnMillMove& move, CContour& contour);
  void AddSideChange(const TurnMillMove& move, CContour& contour);
  void LimitAngle();

  const TurnMillSettings settings_;
  const cadcam::krTCylCoordSpace<double> space_;
  const double tiltCosine_, tiltSine_;
  TurnMillPosition current_;
};

// The polyline as a cut on the part at rest; x is U and y is V. Points beyond the axis are left out.
misc::krAutoPointer<CContour> CreateContourFromPolyline(const TurnMillSettings& settings,
                                                        const cadcam::kr2dPolyLine<double>& polyline);
