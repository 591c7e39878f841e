/*
 * Turns CAD objects into collision solids and combines solids into new ones. A 3D object is sent
 * to ObjectCreator, which hands primitive shapes on to ShapeCreator; a visit leaves its solid in
 * the visitor's result, which is read once the visitor was accepted. 2D curves are told apart by
 * casts instead. Sums and hulls first express both shapes in the frames of their objects, then
 * join them and place the outcome.
 */
#include "collision/checking/krcollsolidobjectfactory.h"

#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kr3dline.h"
#include "cadcam/geometry/kr3dpoint.h"
#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/mesh/krtmesh.h"
#include "cadcam/shapes/getframe.h"

namespace solid::krCollSolidObjectFactory {

namespace {

using cadcam::krTriangleCorners;
using dt::krShape;
using dt::Point;

Pointer MakeObject(const krShape& shape, const Matrix& localMatrix = {}) {
  return misc::MakeAutoPointer<krCollSolidObject>(shape, localMatrix);
}

// From n points come n - 1 triangles whose last corner is repeated, so a curve takes the same form
// as a mesh. A single point is refused like an empty list, since it gives no segment.
Pointer MakePolyLine(const std::vector<Point>& points, unsigned failureCode, const wchar_t* failure) {
  if (points.size() < 2) throw misc::krException(failureCode, failure);
  std::vector<krTriangleCorners> segments;
  for (size_t i = 1; i < points.size(); ++i) segments.push_back({points[i - 1], points[i], points[i]});
  return MakeObject(krShape(std::move(segments)));
}

// Being [[noreturn]], it may stand at the end of CreateFromGeometry2d, which would otherwise have
// to return a value.
[[noreturn]] void RefuseGeometry() {
  throw misc::krException(0, L"[SolidObjectCreator]: Geometry objects not implemented yet");
}

class ShapeCreator : public cadcam::kr3dShapeVisitor<double> {
 public:
  void Visit(const cadcam::krBox<double>& box) override {
    result = MakeObject(dt::CreateBox(box.GetEdgeLengths()), GetFrame(box));
  }
  void Visit(const cadcam::krCylinder<double>& cylinder) override {
    result = MakeObject(dt::CreateCylinder(cylinder.GetRadius(), cylinder.GetHeight()), GetFrame(cylinder));
  }
  void Visit(const cadcam::krCone<double>& cone) override {
    result = MakeObject(dt::CreateCone(cone.GetRadius1(), cone.GetHeight()), GetFrame(cone));
  }
  void Visit(const cadcam::krClosedTorus<double>& torus) override {
    // The cylinder of height 0 is a disc. With a radius of 10 and a minor radius of 2 the ball
    // carries it to 12 outwards and to 2 above and below its plane.
    result = MakeObject(dt::CreateMinkowskiSum(dt::CreateCylinder(torus.GetRadius(), 0),
                                               dt::CreateSphere(torus.GetMinorRadius())),
                        GetFrame(torus));
  }
  // A thin cone swept over the smaller disc.
  void Visit(const cadcam::krTruncatedCone<double>& cone) override {
    // The construction below needs the wider end first, or the radius of its cone would be
    // negative. The centres are swapped along with the radii, so the frame turns around too. As
    // the comparison is strict, the second call can't swap again.
    if (cone.GetRadius1() < cone.GetRadius2()) {
      return Visit(cadcam::krTruncatedCone<double>(cone.GetCenter2(), cone.GetRadius2(), cone.GetCenter1(),
                                                   cone.GetRadius1()));
    }
    // With radii 5 and 2 and a height of 10, a cone of radius 3 and height 10 is swept over a disc
    // of radius 2: 3 + 2 = 5 at the base and 0 + 2 = 2 at the point. Equal radii leave a cone of
    // radius 0, and the result is a cylinder.
    result = MakeObject(
        dt::CreateMinkowskiSum(dt::CreateCylinder(cone.GetRadius2(), 0),
                               dt::CreateCone(cone.GetRadius1() - cone.GetRadius2(), cone.GetHeight())),
        GetFrame(cone));
  }
  void Visit(const cadcam::krSphere<double>& sphere) override {
    Matrix place;
    place.SetTranslation(sphere.GetCenter());
    result = MakeObject(dt::CreateSphere(sphere.GetRadius()), place);
  }

  Pointer result;
};

class ObjectCreator : public cadcam::kr3dObjectVisitor<double> {
 public:
  explicit ObjectCreator(const Matrix& placement) : placement_(placement) {}

  void Visit(const cadcam::kr3dShape<double>& shape) override {
    ShapeCreator creator;
    shape.AcceptShapeVisitor(creator);
    result = creator.result;
  }
  void Visit(const cadcam::krTMesh<double>& mesh) override {
    if (mesh.GetNumberOfTriangles() == 0) {
      throw misc::krException(10000, L"An empty mesh was passed for cadcam to solid conversion");
    }
    std::vector<krTriangleCorners> triangles;
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      triangles.push_back(
          {mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2)});
    }
    result = MakeObject(krShape(std::move(triangles)), placement_);
  }
  void Visit(const cadcam::kr3dGeometry<double>& geometry) override {
    if (const auto* polyline = dynamic_cast<const cadcam::kr3dPolyLine<double>*>(&geometry)) {
      result = MakePolyLine(polyline->GetPoints(), 10003,
                            L"An empty 3d polyline was passed for cadcam to solid conversion");
    } else if (const auto* line = dynamic_cast<const cadcam::kr3dLine<double>*>(&geometry)) {
      result = MakeObject(dt::CreateSegment(line->GetStartPoint(), line->GetEndPoint()));
    } else if (const auto* point = dynamic_cast<const cadcam::kr3dPoint<double>*>(&geometry)) {
      // A point becomes a segment of length 0, so it needs no kind of shape of its own.
      result = MakeObject(dt::CreateSegment(point->GetStartPoint(), point->GetStartPoint()));
    } else {
      RefuseGeometry();
    }
  }

  Pointer result;

 private:
  const Matrix& placement_;
};

Pointer WithName(const Pointer& object, const misc::krstring& name) {
  object->name = name;
  return object;
}

// The shape in the frame of its object.
krShape GetConvexShape(const krCollSolidObject& object) {
  // The function built below describes a shape by its farthest point in a direction, which is
  // enough for convex shapes only.
  if (!object.GetShape().IsConvex()) throw krSolidAdaptersException(6301);
  return krShape(
      [farthest = object.GetShape().GetFarthest(), matrix = object.GetLocalMatrix()](const Point& d) {
        // The dot products with the columns turn the direction back into the shape's own frame;
        // the point found there is then brought forward by the whole matrix. After a quarter turn
        // about z the first column is (0, 1, 0), so the direction (0, 1, 0) is asked as (1, 0, 0).
        // This holds for matrices whose columns are perpendicular unit vectors.
        const Point local(d.Dot(matrix.GetColumn(0)), d.Dot(matrix.GetColumn(1)), d.Dot(matrix.GetColumn(2)));
        return farthest(local).Transform(matrix);
      });
}

Pointer Combine(const Pointer& a, const Pointer& b, krShape (*combine)(const krShape&, const krShape&)) {
  const auto first = a.DynamicCast<krCollSolidObject>(), second = b.DynamicCast<krCollSolidObject>();
  if (!first.IsSet() || !second.IsSet()) throw krSolidAdaptersException(6300);
  // The shapes are joined in one common orientation, so the rotation of a can stand for both when
  // the result is placed.
  if (RotationsDiffer(a->GetMatrix(), b->GetMatrix())) throw krSolidAdaptersException(6302);
  const Pointer result = MakeObject(combine(GetConvexShape(*first), GetConvexShape(*second)));
  Matrix matrix = a->GetMatrix();
  // Column 3 is the translation: objects at (1, 0, 0) and (0, 2, 0) give a result at (1, 2, 0).
  // The local matrices don't appear here, because GetConvexShape has worked them into the shapes
  // already.
  matrix.SetColumn(3, a->GetMatrix().GetColumn(3) + b->GetMatrix().GetColumn(3));
  result->SetMatrix(matrix);
  result->filterBits = a->filterBits + b->filterBits;
  return WithName(result, a->name + L" + " + b->name);
}

}  // namespace

Pointer CreateFromObject(const cadcam::kr3dObject<double>& object, const misc::krstring& name,
                         const Matrix& placement) {
  ObjectCreator creator(placement);
  object.AcceptVisitor(creator);
  return WithName(creator.result, name);
}

Pointer CreateFromGeometry2d(const cadcam::kr2dGeometry<double>& geometry, const misc::krstring& name) {
  const auto lift = [](const cadcam::krTPoint2d<double>& p) { return Point(p.x, p.y, 0); };
  if (const auto* polyline = dynamic_cast<const cadcam::kr2dPolyLine<double>*>(&geometry)) {
    std::vector<Point> points;
    for (const auto& p : polyline->GetPoints()) points.push_back(lift(p));
    return WithName(
        MakePolyLine(points, 10001, L"An empty 2d polyline was passed for cadcam to solid conversion"), name);
  }
  if (dynamic_cast<const cadcam::kr2dLine<double>*>(&geometry) ||
      dynamic_cast<const cadcam::kr2dPoint<double>*>(&geometry)) {
    return WithName(
        MakeObject(dt::CreateSegment(lift(geometry.GetStartPoint()), lift(geometry.GetEndPoint()))), name);
  }
  RefuseGeometry();
}

Pointer CreateGroup(const std::vector<Pointer>& objects, const misc::krstring& name) {
  const auto group = misc::MakeAutoPointer<collision::krCollGroup>();
  for (const Pointer& object : objects) group->Add(object);
  return WithName(group, name);
}

Pointer CreateGroupFromObjects(const std::vector<misc::krAutoPointer<cadcam::kr3dObject<double>>>& objects,
                               const misc::krstring& name) {
  std::vector<Pointer> members;
  for (const auto& object : objects) {
    // The number is taken before the member is added, hence the + 1. A single object gets no
    // number and is called "name [shape]".
    const std::wstring number = objects.size() == 1 ? L"" : L" " + std::to_wstring(members.size() + 1);
    members.push_back(CreateFromObject(*object, name + L" [shape" + number + L"]"));
  }
  return CreateGroup(members, name);
}

Pointer CreateMinkowskiSum(const Pointer& a, const Pointer& b) {
  return Combine(a, b, dt::CreateMinkowskiSum);
}

Pointer CreateConvexHull(const Pointer& a, const Pointer& b) {
  return Combine(a, b, dt::CreateHull);
}

}  // namespace solid::krCollSolidObjectFactory
