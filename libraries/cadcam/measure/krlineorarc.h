// A line or an arc by value: splitting and offsetting handle many and allocate none.
#pragma once

#include <variant>
#include <vector>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"

namespace cadcam {

using krLineOrArc = std::variant<kr2dLine<double>, kr2dArc<double>>;

inline const kr2dGeometry<double>& AsGeometry(const krLineOrArc& curve) {
  if (const auto* line = std::get_if<kr2dLine<double>>(&curve)) return *line;
  return std::get<kr2dArc<double>>(curve);
}
inline kr2dGeometry<double>& AsGeometry(krLineOrArc& curve) {
  return const_cast<kr2dGeometry<double>&>(AsGeometry(std::as_const(curve)));
}

// A point becomes a line of no length; polylines and contours raise "Not implemented".
KR_EXPORT krLineOrArc ToLineOrArc(const kr2dGeometry<double>& geometry);
KR_EXPORT kr2dContour<double>::Element ToElement(const krLineOrArc& curve);

}  // namespace cadcam
