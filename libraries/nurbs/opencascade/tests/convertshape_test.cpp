/*
 * Builds small shapes with OpenCASCADE, passes them to exchange::ConvertShape and compares the
 * CadModel it fills with the source. Walls of constant height stand on a wavy ring or a circle, so
 * the expected area is a curve length times the height, and Measure gives the area found. Where
 * the exact form matters, points from Evaluate are held against the source at the same parameters.
 * The remaining tests look at counts: faces, failed faces, borders without a length, and points.
 * ConvertShape adds to the model it gets, so some tests call it more than once on one model.
 */
#include "nurbs/opencascade/convertshape.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_OffsetCurve.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <IGESControl_Controller.hxx>
#include <IGESControl_Writer.hxx>
#include <STEPControl_Controller.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shell.hxx>
#include <gp_Cone.hxx>
#include <gp_Pln.hxx>

#include <array>
#include <cstdio>
#include <numbers>

#include "mathdef/krangles.h"
#include "nurbs/opencascade/repairshape.h"
#include "nurbs/opencascade/tests/measuremodel.h"

namespace {

using namespace kit;
using mathdef::kPi;
// The extrusion direction is a unit vector, so the second surface parameter is a height, and a
// patch from 0 to kHeight has the area of its curve's length times kHeight. The same holds for the
// cylinders.
constexpr double kHeight = 10;

// A closed spline without weights, round z; its parameter runs from 0 to 12.
Handle(Geom_BSplineCurve) MakeWavyRing() {
  // A periodic spline has as many poles as the multiplicities add up to without the last knot: 12
  // simple knots give 12 poles here.
  TColgp_Array1OfPnt poles(1, 12);
  TColStd_Array1OfReal knots(1, 13);
  TColStd_Array1OfInteger multiplicities(1, 13);
  multiplicities.Init(1);
  for (int i = 0; i < 12; ++i) {
    // Radii alternate, so the curvature varies along the ring: pole 1 is (20, 0), pole 2 about
    // (13.86, 8).
    const double angle = i * kPi / 6, radius = i % 2 == 0 ? 20 : 16;
    poles(i + 1) = gp_Pnt(radius * std::cos(angle), radius * std::sin(angle), 0);
  }
  // The 13th knot closes the period. Parameter 12 is the same place as 0.
  for (int i = 0; i <= 12; ++i) knots(i + 1) = i;
  return new Geom_BSplineCurve(poles, knots, multiplicities, 3, true);
}

// Above a line, as a spline surface.
Handle(Geom_Surface) MakeWall(const Handle(Geom_Curve) & line) {
  // An extrusion has no end along its direction, so it must be trimmed before it can become a
  // spline. The false selects the second parameter for the trim; the one along the curve stays
  // whole.
  return GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(
      new Geom_SurfaceOfLinearExtrusion(line, gp_Dir(0, 0, 1)), 0, kHeight, false));
}

// Adds up chords between evenly spaced parameters, which comes out a hair below the true length.
// On a periodic curve the range may run past the period: 10 to 15 on the ring covers 10 to 12 and
// then 0 to 3.
double GetLength(const Handle(Geom_Curve) & curve, double from, double to) {
  constexpr int kSteps = 10000;
  double length = 0;
  for (int i = 0; i < kSteps; ++i) {
    length += curve->Value(from + (to - from) * i / kSteps)
                  .Distance(curve->Value(from + (to - from) * (i + 1) / kSteps));
  }
  return length;
}

// Along these places of the parameter plane.
TopoDS_Face MakeFace(const Handle(Geom_Surface) & surface, const std::vector<gp_Pnt2d>& corners) {
  BRepBuilderAPI_MakeWire wire;
  for (size_t i = 0; i < corners.size(); ++i) {
    // The remainder joins the last corner to the first, so callers list each corner once.
    const gp_Pnt2d &from = corners[i], &to = corners[(i + 1) % corners.size()];
    // Geom2d_Line normalises its direction, so its parameter is the distance from the start, and
    // the edge ends at the distance between the corners.
    wire.Add(
        BRepBuilderAPI_MakeEdge(new Geom2d_Line(from, gp_Vec2d(from, to)), surface, 0, from.Distance(to)));
  }
  TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, wire.Wire());
  // The edges so far only have curves in the parameter plane. This derives their curves in space.
  BRepLib::BuildCurves3d(face);
  return face;
}

// Checks that the area survives when a patch crosses the seam, where parameters jump by a period.
// Patches are drawn unbroken in the parameter plane, past the end of the period if need be.
TEST(ConvertShape, FacesOnClosedSurfacesKeepTheirArea) {
  const Handle(Geom_BSplineCurve) ring = MakeWavyRing();
  const Handle(Geom_Surface) sweep = new Geom_SurfaceOfLinearExtrusion(ring, gp_Dir(0, 0, 1));
  const Handle(Geom_Surface) spline =
      GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(sweep, 0, kHeight, false));
  const Handle(Geom_Surface) cylinder = new Geom_CylindricalSurface(gp_Ax3(), 20);
  // Segment changes the curve in place, and the lengths below still need the whole periodic ring,
  // hence the copy.
  const auto half = Handle(Geom_BSplineCurve)::DownCast(ring->Copy());
  half->Segment(0, 6);
  const Handle(Geom_Surface) openSweep = new Geom_SurfaceOfLinearExtrusion(half, gp_Dir(0, 0, 1));
  // On the ring, patch(10, 15) crosses the seam at 12 and ends at what is also parameter 3.
  const auto patch = [](double from, double to) {
    return std::vector<gp_Pnt2d>{{from, 0}, {to, 0}, {to, kHeight}, {from, kHeight}};
  };
  // On the cylinder the first parameter is an angle: 5 to 7 is 2 radians, times radius 20 gives
  // 40, with the seam at about 6.28 in between. The helix case slants a full turn by 4 radians
  // over the height; a sheared parallelogram keeps its area, so 40 pi remains. The open sweep ends
  // at 6 while its border reaches 6.00001, and the expected length stops at 6.
  const struct {
    const char* name;
    TopoDS_Face face;
    double length;  // of the curve that it stands on
  } cases[] = {
      {"whole spline", BRepBuilderAPI_MakeFace(spline, 1e-7), GetLength(ring, 0, 12)},
      {"spline across its seam", MakeFace(spline, patch(10, 15)), GetLength(ring, 10, 15)},
      {"sweep across its seam", MakeFace(sweep, patch(10, 15)), GetLength(ring, 10, 15)},
      {"sweep that ends a hair too early", MakeFace(openSweep, patch(0, 6 + 1e-5)), GetLength(ring, 0, 6)},
      {"cylinder across its seam", MakeFace(cylinder, patch(5, 7)), 40},
      {"cylinder whose seam is a helix",
       MakeFace(cylinder, {{0, 0}, {2 * kPi, 0}, {2 * kPi + 4, kHeight}, {4, kHeight}}), 40 * kPi},
  };
  for (const auto& [name, face, length] : cases) {
    exchange::CadModel model;
    exchange::ConvertShape(face, model);
    EXPECT_EQ(model.failedFaces, 0) << name;
    EXPECT_NEAR(Measure(model, 1e-3).area, length * kHeight, 1e-3 * length * kHeight) << name;
  }
}

// The curvature of their bases jumps at each knot.
TEST(ConvertShape, OffsetsOfSplines) {
  TColStd_Array1OfReal knots(1, 5);
  TColStd_Array1OfInteger multiplicities(1, 5);
  // Degree 2 with multiplicities 3, 1, 1, 1, 3 adds up to 9, which is 6 poles plus degree plus
  // one. Simple inner knots keep the tangent continuous, which an offset needs, but not the second
  // derivative.
  for (int i = 1; i <= 5; ++i) {
    knots(i) = i;
    multiplicities(i) = i == 1 || i == 5 ? 3 : 1;
  }
  TColgp_Array1OfPnt row(1, 6);
  TColgp_Array2OfPnt net(1, 6, 1, 6);
  for (int i = 1; i <= 6; ++i) {
    row(i) = gp_Pnt(8 * i, i % 2 * 4, 0);
    for (int j = 1; j <= 6; ++j) net(i, j) = gp_Pnt(8 * i, 8 * j, (i + j) % 3);
  }
  const Handle(Geom_Curve) curve =
      new Geom_OffsetCurve(new Geom_BSplineCurve(row, knots, multiplicities, 2), 2, gp_Dir(0, 0, 1));
  const Handle(Geom_Surface) surface = new Geom_OffsetSurface(
      new Geom_BSplineSurface(net, knots, knots, multiplicities, multiplicities, 2, 2), 3);
  exchange::CadModel model;
  exchange::ConvertShape(BRepBuilderAPI_MakeEdge(curve), model);
  exchange::ConvertShape(BRepBuilderAPI_MakeFace(surface, 1e-7), model);
  ASSERT_EQ(model.curves.size(), 1);
  ASSERT_EQ(model.faces.size(), 1);
  const auto getGap = [](const gp_Pnt& wanted, const Point& found) {
    return wanted.Distance({found.x, found.y, found.z});
  };
  // Both sides are evaluated at the same parameters, so the conversion must keep the
  // parametrisation and not just the shape. The step of 0.05 puts many samples between
  // neighbouring knots.
  for (double t = 1; t <= 5; t += 0.05) {
    EXPECT_LT(getGap(curve->Value(t), Evaluate(model.curves[0][0].curve, t)), 1e-3) << t;
    for (double s = 1; s <= 5; s += 0.05)
      EXPECT_LT(getGap(surface->Value(t, s), Evaluate(model.faces[0].surface, t, s)), 1e-3) << t << " " << s;
  }
  // Accuracy must not be bought with any number of points; the base surface has 36 poles.
  EXPECT_LT(model.faces[0].surface.net.size(), 10000);
}

// It asks for many points there, but not all over the surface.
TEST(ConvertShape, OffsetsWithASharpBend) {
  constexpr int kCount = 40;
  TColgp_Array2OfPnt net(1, kCount, 1, kCount);
  for (int i = 1; i <= kCount; ++i) {
    // The net is flat but for one raised pole, so the bend is confined to a small part of the
    // surface.
    for (int j = 1; j <= kCount; ++j) net(i, j) = gp_Pnt(4 * i, 4 * j, i == 20 && j == 12 ? 4 : 0);
  }
  TColStd_Array1OfReal knots(1, kCount - 2);
  TColStd_Array1OfInteger multiplicities(1, kCount - 2);
  for (int i = 1; i <= kCount - 2; ++i) {
    knots(i) = i;
    multiplicities(i) = i == 1 || i == kCount - 2 ? 4 : 1;
  }
  const Handle(Geom_Surface) surface = new Geom_OffsetSurface(
      new Geom_BSplineSurface(net, knots, knots, multiplicities, multiplicities, 3, 3), -2);
  exchange::CadModel model;
  exchange::ConvertShape(BRepBuilderAPI_MakeFace(surface, 1e-7), model);
  ASSERT_EQ(model.faces.size(), 1);
  // The base has 1600 poles. Refining the whole surface as finely as the bend needs would break
  // this limit.
  EXPECT_LT(model.faces[0].surface.net.size(), 50'000);
  // With degree 3 the raised pole acts from 17 to 21 in the first parameter and from 9 to 13 in
  // the second. The line at 10.4 therefore crosses the bump, and 15 to 22 takes in flat surface on
  // both sides.
  for (double t = 15; t < 22; t += 0.07) {
    const Point found = Evaluate(model.faces[0].surface, t, 10.4);
    EXPECT_LT(surface->Value(t, 10.4).Distance({found.x, found.y, found.z}), 1e-3) << t;
  }
}

// A round fillet as the modeller reads it: the surface ends a hair beside where it starts, and both sides of
// the seam got the same parameter curve.
TEST(ConvertShape, BordersOfNearlyClosedSurfaces) {
  const Handle(Geom_BSplineCurve) ring = MakeWavyRing();
  const double length = GetLength(ring, 0, 12);
  ring->Segment(0, 12);  // then it isn't periodic
  // After Segment the last pole is the end point of the curve, so moving it opens a gap of 2e-4
  // between end and start.
  ring->SetPole(ring->NbPoles(), ring->StartPoint().Translated(gp_Vec(0, 2e-4, 0)));
  const Handle(Geom_Surface) surface = MakeWall(ring);
  const gp_Pnt2d corners[] = {{0, 0}, {12, 0}, {12, kHeight}, {0, kHeight}};
  TopoDS_Wire wire;
  BRep_Builder builder;
  builder.MakeWire(wire);
  // Pairs of corner indices. The last edge should close the loop at parameter 0, from corner 3 to
  // 0, but runs from 2 to 1 at parameter 12 instead. In the parameter plane the border thus jumps
  // from (0, 10) to (12, 10), though in space the two places are a hair apart.
  for (const auto& [from, to] : {std::pair{0, 1}, {1, 2}, {2, 3}, {2, 1}}) {
    const gp_Pnt2d &start = corners[from], &end = corners[to];
    builder.Add(wire, BRepBuilderAPI_MakeEdge(new Geom2d_Line(start, gp_Vec2d(start, end)), surface, 0,
                                              start.Distance(end)));
  }
  TopoDS_Face face;
  // The tolerance of 1e-3 is wider than the gap of 2e-4.
  builder.MakeFace(face, surface, 1e-3);
  builder.Add(face, wire);
  BRepLib::BuildCurves3d(face);
  exchange::CadModel model;
  exchange::ConvertShape(face, model);
  EXPECT_NEAR(Measure(model, 1e-3).area, length * kHeight, 1e-3 * length * kHeight);
}

// The modeller fits parameter curves that leave their edge round thin ends of blades: neighbours have a crack
// between them there.
TEST(ConvertShape, BordersFollowTheirEdges) {
  const Handle(Geom_BSplineCurve) ring = MakeWavyRing();
  ring->Segment(1, 7);
  const Handle(Geom_Surface) surface = MakeWall(ring);
  const TopoDS_Face face = MakeFace(surface, {{1, 2}, {7, 2}, {7, 8}, {1, 8}});
  TColgp_Array1OfPnt2d places(1, 5);
  TColStd_Array1OfReal knots(1, 5);
  TColStd_Array1OfInteger multiplicities(1, 5);
  // A curve of degree 1 passes through its poles at the knots. It follows the straight edge from
  // (1, 2) to (7, 2) at the same parameters, except for a spike up to 2.06 at 1.04, which starts
  // at 1.02 and is over at 1.06.
  for (int i = 1; i <= 5; ++i) {
    knots(i) = std::array{0., 0.02, 0.04, 0.06, 6.}[static_cast<size_t>(i) - 1];
    places(i) = {1 + knots(i), i == 3 ? 2.06 : 2};
    multiplicities(i) = i == 1 || i == 5 ? 2 : 1;
  }
  // This replaces the parameter curve of the first edge, the low side. Its curve in space was
  // built in MakeFace and remains straight, so the two now disagree at the spike. The face shares
  // the edge and sees the change.
  BRep_Builder().UpdateEdge(TopoDS::Edge(TopExp_Explorer(face, TopAbs_EDGE).Current()),
                            new Geom2d_BSplineCurve(places, knots, multiplicities, 1), face, 1e-7);
  exchange::CadModel model;
  exchange::ConvertShape(face, model);
  ASSERT_EQ(model.faces.size(), 1);
  ASSERT_EQ(model.faces[0].loops.size(), 1);
  const Curve& loop = model.faces[0].loops[0];
  const Interval domain = loop.GetDomain();
  for (int i = 0; i <= 10000; ++i) {
    const Point p = Evaluate(loop, std::lerp(domain.low, domain.high, i / 10000.0));
    // Picks the low side: the limits on x leave out the upright sides and the corners, the one on
    // y the top at 8. Other points are replaced by 2 and pass. The spike of 0.06 is 30 times the
    // allowed deviation.
    const bool isLowSide = p.x > 1.01 && p.x < 6.99 && p.y < 5;
    ASSERT_NEAR(isLowSide ? p.y : 2, 2, 2e-3) << p.x;
  }
}

// Programs that convert parts to splines write such ones for bores: they end where their edge does, but on
// the other side of the seam.
TEST(ConvertShape, ParameterCurvesWhoseLastPieceRunsBack) {
  const Handle(Geom_BSplineCurve) ring = MakeWavyRing();
  const double length = GetLength(ring, 3, 12);
  ring->Segment(0, 12);  // then it isn't periodic
  const Handle(Geom_Surface) surface = MakeWall(ring);
  const TopoDS_Face face = MakeFace(surface, {{3, 0}, {12, 0}, {12, kHeight}, {3, kHeight}});
  // Draws a polyline that reaches each corner at the parameter given with it. Both lists must have
  // the same length, and the parameters must rise.
  const auto draw = [](const std::vector<gp_Pnt2d>& corners, const std::vector<double>& parameters) {
    const int count = static_cast<int>(corners.size());
    TColgp_Array1OfPnt2d poles(1, count);
    TColStd_Array1OfReal knots(1, count);
    TColStd_Array1OfInteger multiplicities(1, count);
    for (int i = 1; i <= count; ++i) {
      poles(i) = corners[static_cast<size_t>(i) - 1];
      knots(i) = parameters[static_cast<size_t>(i) - 1];
      multiplicities(i) = i == 1 || i == count ? 2 : 1;
    }
    return new Geom2d_BSplineCurve(poles, knots, multiplicities, 1);
  };
  // The first curve keeps pace with its edge up to 11.5 at parameter 8.5, then runs back to 0 in
  // the last 0.5, where the edge goes on to 12. The second lies at 0 instead of 12, and the third
  // mirrors the first. In space their ends are right, since 0 and 12 are the same place.
  const Handle(Geom2d_Curve)
      curves[] = {draw({{3, 0}, {11.5, 0}, {0, 0}}, {0, 8.5, 9}), draw({{0, 0}, {0, kHeight}}, {0, kHeight}),
                  draw({{0, kHeight}, {11.5, kHeight}, {3, kHeight}}, {0, 0.5, 9})};
  // Relies on the explorer giving the edges in the order MakeFace added them: bottom, far side,
  // top. The fourth, at parameter 3, keeps its curve.
  TopExp_Explorer edge(face, TopAbs_EDGE);
  for (const Handle(Geom2d_Curve) & curve : curves) {
    BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), curve, face, 1e-7);
    edge.Next();
  }
  // Must come before ProcessShape, which looks up its settings under the names of STEP parameters
  // that this registers.
  STEPControl_Controller::Init();
  const exchange::ShapeRepairer repairer;
  const XSAlgo_AlgoContainer& modeller = repairer;
  Handle(Standard_Transient) changes;
  exchange::CadModel model;
  exchange::ConvertShape(modeller.ProcessShape(face, 1e-4, 1, "read.step.resource.name", "read.step.sequence",
                                               changes, Message_ProgressRange(), false),
                         model);
  EXPECT_NEAR(Measure(model, 1e-3).area, length * kHeight, 1e-3 * length * kHeight);
}

// A writer has lost the hole of this face: its border is a point in space, but for a hair.
TEST(ConvertShape, BordersWithoutALengthInIgesFilesAreCounted) {
  const Handle(Geom_BSplineCurve) ring = MakeWavyRing();
  ring->Segment(0, 12);
  const Handle(Geom_Surface) surface = MakeWall(ring);
  for (const auto& [isLost, isSolid] :
       {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
    // Built anew in each round, because the hole is added to the face itself.
    TopoDS_Face face = MakeFace(surface, {{1, 1}, {9, 1}, {9, 9}, {1, 9}});
    TColgp_Array1OfPnt2d corners(1, 4);
    TColgp_Array1OfPnt places(1, 4);
    TColStd_Array1OfReal knots(1, 4);
    TColStd_Array1OfInteger multiplicities(1, 4);
    for (int i = 1; i <= 4; ++i) {
      // A closed triangle, drawn clockwise against the outer border, so it bounds a hole.
      corners(i) = std::array{gp_Pnt2d(4, 4), gp_Pnt2d(5, 6), gp_Pnt2d(6, 4),
                              gp_Pnt2d(4, 4)}[static_cast<size_t>(i) - 1];
      // A lost hole keeps its triangle in the parameter plane, but its curve in space stays at the
      // first corner. The heights differ by 1e-7 per pole, so from first to last it is 3e-7 long
      // instead of nothing.
      places(i) = surface->Value(corners(isLost ? 1 : i).X(), corners(isLost ? 1 : i).Y());
      if (isLost) places(i).SetZ(places(i).Z() + 1e-7 * i);
      knots(i) = i;
      multiplicities(i) = i == 1 || i == 4 ? 2 : 1;
    }
    const TopoDS_Edge edge =
        BRepBuilderAPI_MakeEdge(new Geom2d_BSplineCurve(corners, knots, multiplicities, 1), surface);
    BRep_Builder builder;
    builder.UpdateEdge(edge, new Geom_BSplineCurve(places, knots, multiplicities, 1), 1e-7);
    TopoDS_Wire hole;
    builder.MakeWire(hole);
    builder.Add(hole, edge);
    builder.Add(face, hole);
    IGESControl_Controller::Init();
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    builder.Add(shell, face);
    // The flag becomes the writer's mode: 0 writes separate trimmed faces, 1 a boundary
    // representation. The count has to be the same for both.
    IGESControl_Writer writer("MM", isSolid);
    writer.AddShape(shell);
    const std::string path = testing::TempDir() + "lostborder.igs";
    ASSERT_TRUE(writer.Write(path.c_str()));
    EXPECT_EQ(exchange::ReadIges(path).value.emptyBorders, isLost ? 1 : 0) << isSolid;
    std::remove(path.c_str());
  }
}

// Planes and cones without an end can't be meshed.
TEST(ConvertShape, ConstructionGeometryIsNoFace) {
  exchange::CadModel model;
  exchange::ConvertShape(BRepBuilderAPI_MakeFace(gp_Pln()), model);
  exchange::ConvertShape(BRepBuilderAPI_MakeFace(gp_Cone(gp_Ax3(), 0.5, 10)), model);
  // Unbounded faces are passed over: they neither enter the model nor count as failures.
  EXPECT_EQ(model.faces.size(), 0);
  EXPECT_EQ(model.failedFaces, 0);
}

// An assembly holds each part once, and the model all of its copies.
TEST(ConvertShape, CopiesUpToSoManyPoints) {
  const TopoDS_Shape parts[] = {
      BRepBuilderAPI_MakeEdge(MakeWavyRing()),
      MakeFace(new Geom_CylindricalSurface(gp_Ax3(), 20), {{0, 0}, {1, 0}, {1, kHeight}, {0, kHeight}})};
  for (const TopoDS_Shape& part : parts) {
    TopoDS_Compound copies;
    BRep_Builder builder;
    builder.MakeCompound(copies);
    // The compound refers to one and the same part ten times, yet each reference must count
    // towards the points.
    for (int i = 0; i < 10; ++i) builder.Add(copies, part);
    exchange::CadModel model;
    const size_t points = exchange::ConvertShape(part, model);
    // Guards the checks below: with 0 points the limit in the last one would wrap round to the
    // largest size_t.
    EXPECT_GT(points, 8);
    // The limit is inclusive and applies to a single call: the model already holds the points of
    // the part from before, and exactly ten times as many still pass. One less throws.
    EXPECT_EQ(exchange::ConvertShape(copies, model, 10 * points), 10 * points);
    EXPECT_THROW(exchange::ConvertShape(copies, model, 10 * points - 1), Standard_Failure);
  }
}

// Its border goes on where its curve has ended. Without parameter curves the modeller finds no area.
TEST(ConvertShape, FacesThatCannotBeConvertedAreCounted) {
  const Handle(Geom_BSplineCurve) ring = MakeWavyRing();
  ring->Segment(0, 12);  // then it isn't periodic
  const Handle(Geom_Surface) surface = MakeWall(ring);
  BRep_Builder builder;
  const TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(ring);
  // The curve ends at 12, so the second half of this range has nothing under it. On the periodic
  // ring 6 to 18 would have been a valid full turn.
  builder.Range(edge, 6, 18);
  TopoDS_Wire wire;
  builder.MakeWire(wire);
  builder.Add(wire, edge);
  TopoDS_Face face;
  builder.MakeFace(face, surface, 1e-7);
  builder.Add(face, wire);
  exchange::CadModel model;
  exchange::ConvertShape(face, model);
  // A face that fails must leave nothing behind in the model but its count.
  EXPECT_EQ(model.faces.size(), 0);
  EXPECT_EQ(model.failedFaces, 1);
}

}  // namespace
