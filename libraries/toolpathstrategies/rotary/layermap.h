// Tells most places of a layer at once: where the tool surely collides, and where nothing is near.
//
// The body is drawn once, unrolled about the axis, as the range of radii that its surface has in each of many
// small fields. For a layer each field then says how far around it the tool touches what stands there. Only
// places near the outlines are left to exact checks.
#pragma once

#include <optional>
#include <vector>

#include "collision/checking/colloptmesh.h"
#include "collision/checking/krcolltool.h"
#include "engine/slicer/krcollcheck2manifold.h"
#include "mathdef/krtcylcoordspace.h"

namespace kr::Rotary {

struct MapGrid {
  int columns = 0, rows = 0;    // around the axis, from angle 0 on, and along it
  double start = 0;             // the height where the rows begin
  double turn = 0, height = 0;  // of a field

  int GetColumn(double angle) const;
  int GetRow(double v) const;  // -1 or the number of rows beyond them
};

// What of a body stands farther out than a radius.
class KR_EXPORT BodyMap {
 public:
  using Space = cadcam::krTCylCoordSpace<double>;

  // Fields are about so wide and so high, unless there would be too many. The progress may be missing; with
  // it the host can stop this, which takes long for small fields.
  BodyMap(const cc::CollOptMesh& body, const Space& space, double innermost, double fieldSize,
          interact::krUpdateHandlerExecutant* progress = nullptr);

  struct Field {
    float low = 1e30F, high = 0;  // no part of the surface lies beyond them
    // The outermost known point of the surface that lies in the field; 0 for none. Of several the one with
    // the smallest angle.
    float top = 0, topAngle = 0;

    void AddTop(float radius, float angle) {
      if (radius > top || (radius == top && angle < topAngle)) top = radius, topAngle = angle;
    }
  };
  const MapGrid& GetGrid() const { return grid_; }
  // Row by row.
  const std::vector<Field>& GetFields() const { return fields_; }

 private:
  MapGrid grid_;
  std::vector<Field> fields_;
};

class KR_EXPORT LayerMap {
 public:
  using Stretch = RotConfSpace::krCollCheck2Manifold::krStretch;

  // The tool stands upright on a cylinder with this radius. Of tools with pieces that are meshes it tells
  // nothing.
  LayerMap(const BodyMap& body, const cc::krCollTool& tool, double radius);

  // At an angle and a height, and up to which angle the same holds. Nothing where an exact check is needed.
  std::optional<Stretch> Find(double angle, double height) const;
  // Whether the tool surely collides all round at a height, or is free there.
  bool IsSameAllRound(double height) const;
  // The angles of what stands out of the layer at a height, and may do so by so little that the tool meets it
  // on a short way only.
  std::vector<double> GetCrests(double height) const;
  // Between places at a height where the tool surely collides: angles from and to where it may do so or not,
  // up to about so far apart. The second may lie beyond the seam.
  std::vector<std::pair<double, double>> GetTightStretches(double height, double widest) const;

 private:
  enum State : char { Unknown, Free, Colliding };

  void FindCrests(const BodyMap& body, double radius, double tipRadius, int margin);

  MapGrid grid_;
  std::vector<State> states_;
  std::vector<std::vector<double>> crests_;  // for each row
};

}  // namespace kr::Rotary
