// A twisted blade with a known formula on a cylindrical hub around the z axis.
#pragma once

#include <cmath>
#include <numbers>

#include "meshtools/blades/krplainspline.h"

namespace meshtools::test {

struct TestBlade {
  using Point = cadcam::krTPoint3d<double>;

  double hubRadius = 30, height = 30;
  double halfLength = 20, halfThickness = 5;
  double twist = 0.4;  // radians from hub to tip
  double start = 0;    // where on the section u = 0 lies; its ends are at 0 and 0.5
  double part = 1;     // of the section that the surface covers

  // v beyond 0 and 1 continues the blade.
  Point GetPoint(double u, double v) const {
    const double around = 2 * std::numbers::pi * (start + part * u), turn = twist * v;
    const double along = halfLength * std::cos(around), across = halfThickness * std::sin(around);
    const double z = along * std::cos(turn) - across * std::sin(turn);
    const double angle = (along * std::sin(turn) + across * std::cos(turn)) / hubRadius;
    const double radius = hubRadius + height * v;
    return {radius * std::cos(angle), radius * std::sin(angle), z};
  }
  // Out of the blade.
  Point GetNormal(double u, double v) const {
    constexpr double kStep = 1e-5;
    const Point du = GetPoint(u + kStep, v) - GetPoint(u - kStep, v);
    const Point dv = GetPoint(u, v + kStep) - GetPoint(u, v - kStep);
    return du.Cross(dv).Normalized() * -1;
  }
  misc::krAutoPointer<const krPlainSpline> MakeSpline(int uCount, int vCount) const {
    using Spline = mathdef::krTBCSpline<Point>;
    typename Spline::Grid points, normals;
    for (int j = 0; j <= vCount; ++j) {
      points.vParams.push_back(static_cast<double>(j) / vCount);
      for (int i = 0; i <= uCount; ++i) {
        const double u = static_cast<double>(i) / uCount, v = points.vParams.back();
        if (j == 0) points.uParams.push_back(u);
        points.values.push_back(GetPoint(u, v));
        normals.values.push_back(GetNormal(u, v));
      }
    }
    points.isClosed = normals.isClosed = part == 1;
    normals.uParams = points.uParams;
    normals.vParams = points.vParams;
    return misc::MakeAutoPointer<krPlainSpline>(misc::MakeAutoPointer<Spline>(std::move(points)),
                                                misc::MakeAutoPointer<Spline>(std::move(normals)));
  }
};

}  // namespace meshtools::test
