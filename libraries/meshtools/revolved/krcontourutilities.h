// Makes profile contours from others: moved aside, put together, or in the middle between two.
#pragma once

#include <functional>

#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

struct KR_EXPORT krContourUtilities {
  using Contour = misc::krAutoPointer<krContour>;
  using PolyLine = cadcam::kr2dPolyLine<double>;

  // Moved to the right of its direction. Empty where nothing longer than the tolerance is left.
  static Contour OffsetContour(const Contour& contour, double distance, double tolerance);
  // At each place the one of both that lies to the right, in the direction of the first. If it follows the
  // first one anywhere, it has boundary points: where it last comes to that from the second one, or else its
  // end; and where it leaves that for good, or else a place beyond its end.
  static Contour TopContour(const Contour& first, const Contour& second);
  // Lengthens both until they end beside each other.
  static void ExtendToCommonEnds(krContour& first, krContour& second);
  static Contour ReverseContour(const Contour& contour);
  // The same with points at least so close to each other. Directions then turn only where it bends.
  static Contour AddPoints(const Contour& contour, double longestStep);
  // Whether a at t lies to the right of b. Also gives the place on b.
  static bool IsOnRightSide(const krContour& a, double t, const krContour& b, double& tOnB);

  // From the first at weight 0 to the second at weight 1. Places that face each other are paired; where the
  // lengths don't say which, by the directions.
  static Contour MorphContours(const Contour& first, const Contour& second, double weight);
  static PolyLine MorphPolyLines(const PolyLine& a, const PolyLine& b, double weight);
  // Pairs places at equal parts of both lengths; so does the weight.
  static PolyLine MorphPolyLinesWeighted(const PolyLine& a, const PolyLine& b,
                                         const std::function<double(double)>& weight);
};

}  // namespace RotConfSpace
