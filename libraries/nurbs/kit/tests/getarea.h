// The area in a closed curve, summed up along it.
#pragma once

#include "nurbs/kit/kitcurve.h"

namespace kit {

// Positive when the curve runs counter-clockwise.
inline double GetArea(const Curve& loop) {
  double area = 0;
  for (const Interval& span : GetSpans(loop)) {
    for (int i = 0; i < 200; ++i) {
      const Point a = Evaluate(loop, span.low + span.GetLength() * i / 200),
                  b = Evaluate(loop, span.low + span.GetLength() * (i + 1) / 200);
      area += 0.5 * (a.x * b.y - a.y * b.x);
    }
  }
  return area;
}

}  // namespace kit
