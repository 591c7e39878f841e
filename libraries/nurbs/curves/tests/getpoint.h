// A point of a curve that has one there.
#pragma once

#include <gtest/gtest.h>

#include "nurbs/curves/krcurve.h"

inline cadcam::krTPoint3d<double> GetPoint(const krCurve& curve, double t) {
  cadcam::krTPoint3d<double> point;
  EXPECT_TRUE(curve.EvaluatePoint(t, point));
  return point;
}
