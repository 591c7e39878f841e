/*
 * Closes the small gaps beside arcs in a contour. Nested contours are flattened into one list of
 * pointers, so the arcs change in place. One pass gives each arc the end of its predecessor as
 * start and, unless another arc follows, the start of its successor as end.
 */
#include "shapedepot/jobfile/joinarcs.h"

#include "cadcam/geometry/kr2darc.h"

namespace {

using Geometry = cadcam::kr2dGeometry<double>;
using Arc = cadcam::kr2dArc<double>;

void CollectElements(const cadcam::kr2dContour<double>& contour, std::vector<Geometry*>& elements) {
  for (const auto& element : contour.GetElements()) {
    if (const auto* inner = dynamic_cast<const cadcam::kr2dContour<double>*>(element.Get()))
      CollectElements(*inner, elements);
    else
      elements.push_back(element.Get());
  }
}

// Leaves the arc as it is when the points aren't its ends.
bool SetEnds(Arc& arc, const Arc::Point& start, const Arc::Point& end) {
  try {
    // The assignment happens only if the constructor accepts the points.
    arc = Arc(arc.GetCenter(), arc.GetRadius(), arc.GetStartAngle(), arc.GetSweepAngle(), start, end,
              Arc::kPartSlack);
    return true;
  } catch (const misc::krException&) {
    return false;
  }
}

}  // namespace

void JoinArcs(cadcam::kr2dContour<double>& contour) {
  std::vector<Geometry*> elements;
  CollectElements(contour, elements);
  const size_t count = elements.size();
  for (size_t i = 0; i < count; ++i) {
    auto* arc = dynamic_cast<Arc*>(elements[i]);
    if (!arc) continue;
    // The list wraps round, so the last element neighbours the first; in an open contour those
    // ends lie apart and SetEnds refuses them.
    const Geometry &previous = *elements[(i + count - 1) % count], &next = *elements[(i + 1) % count];
    const bool isNextFixed = !dynamic_cast<const Arc*>(&next);
    SetEnds(*arc, previous.GetEndPoint(), arc->GetEndPoint());
    if (isNextFixed) SetEnds(*arc, arc->GetStartPoint(), next.GetStartPoint());
  }
}
