// The nearest points of a surface.
#pragma once

#include "nurbs/kit/kitsurface.h"

namespace kit {

struct Foot {
  double u = 0, v = 0;
  Point point;
};

// Takes samples of the surface once. Queries are then safe from many threads at once; the surface must
// outlive the projector.
class KR_EXPORT SurfaceProjector {
 public:
  explicit SurfaceProjector(const Surface& surface);

  // The places of the surface, its border included, that are nearer to the point than all around them and not
  // farther away than the limit; the nearest one first.
  std::vector<Foot> FindFeet(const Point& point, double maxDistance) const;
  // The place next to a given one, if there is one within the limit: steps down from there.
  Foot Approach(const Point& point, double u, double v) const;

 private:
  // Where the surface may have edges along one parameter.
  struct Creases {
    std::vector<double> parameters;  // with the borders
    std::vector<bool> isEdge;        // for each sample
    // The smooth stretches that a parameter belongs to: two where there may be an edge.
    std::vector<Interval> FindStretches(double t) const;
  };
  static Creases FindCreases(const std::vector<double>& knots, int degree,
                             const std::vector<double>& samples);
  // A line of samples that are one point. There the surface goes on in many directions at once: a narrow ring
  // around the point tells which of them come nearer.
  struct Pole {
    bool isRow;
    size_t line;
    struct Ring {
      double parameter;  // along the other direction it has the parameters of the samples
      std::vector<Point> points;
    };
    std::vector<Ring> rings;  // on each side
  };
  void FindPoles();

  Foot Descend(const Point& point, Foot foot) const;
  std::vector<Foot> FindPlacesBehindBends(const Point& point, const Foot& foot) const;
  void AddFeetAtPole(const Point& point, const Pole& pole, std::vector<Foot>& feet) const;

  const Surface& surface_;
  std::vector<double> u_, v_;
  Creases creasesU_, creasesV_;
  std::vector<Point> samples_;  // at all pairs
  std::vector<Pole> poles_;
  std::vector<bool> isPole_;  // for each sample
};

}  // namespace kit
