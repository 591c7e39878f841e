// STEP files with a single face, as small as they can be: no parameter curves, and no edges but the borders.
#pragma once

#include <iomanip>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "nurbs/kit/kitsurface.h"

// The Add methods write their entities to text_ at once and return a name such as "#7" for later
// ones to refer to. Borders gather in borders_ until Finish or FinishAssembly builds the face from
// them. Nothing is cleared afterwards, so an object serves for one file: a second Finish would put
// another model beside the first.
class StepFace {
 public:
  using Point = kit::Point;

  // Read while a Finish method writes the context, so it must be set before that.
  double claimedAccuracy = 0;  // what the file says of its lengths; 0: nothing

  // All of them return the name of what they add.
  std::string Add(const std::string& entity) {
    // Arguments are evaluated first, so what a nested Add writes stands before the entity that
    // names it.
    text_ += "#" + std::to_string(++count_) + "=" + entity + ";\n";
    return "#" + std::to_string(count_);
  }
  std::string AddPoint(const Point& p) { return Add("CARTESIAN_POINT(''," + Write(p) + ")"); }
  std::string AddDirection(const Point& p) { return Add("DIRECTION(''," + Write(p) + ")"); }
  std::string AddPlace(const Point& origin, const Point& axis, const Point& x) {
    return Add("AXIS2_PLACEMENT_3D(''," + Join({AddPoint(origin), AddDirection(axis), AddDirection(x)}) +
               ")");
  }
  std::string AddCircle(const Point& centre, const Point& axis, const Point& x, double radius) {
    return Add("CIRCLE(''," + AddPlace(centre, axis, x) + "," + Write(radius) + ")");
  }
  std::string AddRevolution(const std::string& profile, const Point& origin, const Point& axis) {
    // The axis is a line through origin; profile is the name of a curve that has been added
    // already.
    const std::string line = Add("AXIS1_PLACEMENT(''," + Join({AddPoint(origin), AddDirection(axis)}) + ")");
    return Add("SURFACE_OF_REVOLUTION(''," + Join({profile, line}) + ")");
  }
  std::string AddExtrusion(const std::string& profile, const Point& direction) {
    // The surface has no end of its own along this direction; the face's borders limit it.
    const std::string way = Add("VECTOR(''," + AddDirection(direction) + ",1.)");
    return Add("SURFACE_OF_LINEAR_EXTRUSION(''," + Join({profile, way}) + ")");
  }
  // Its poles lie on the z axis.
  std::string AddBall(double radius) {
    return Add("SPHERICAL_SURFACE(''," + Join({AddPlace({}, {0, 0, 1}, {1, 0, 0}), Write(radius)}) + ")");
  }
  // All its weights are 1. Where the file calls a closed one so, edges may run on past its start.
  std::string AddSpline(const kit::Curve& curve, bool isCalledClosed = false) {
    std::vector<std::string> points;
    for (const cadcam::krControlPoint& p : curve.points) points.push_back(AddPoint(kit::ToPoint(p)));
    return AddSpline(curve, points, isCalledClosed);
  }
  // The same curve in space and in the parameter plane of the surface.
  std::string AddSplineOnSurface(const std::string& spline, const std::string& surface,
                                 const kit::Curve& inPlane, bool isCalledClosed = true) {
    std::vector<std::string> points;
    // Two coordinates only, so AddPoint with its three won't do.
    for (const cadcam::krControlPoint& p : inPlane.points)
      points.push_back(Add("CARTESIAN_POINT('',(" + Join({Write(p.x), Write(p.y)}) + "))"));
    // The 2 is the number of dimensions: the parameter curve needs a context apart from that of
    // the space.
    const std::string plane =
                          Add("(GEOMETRIC_REPRESENTATION_CONTEXT(2)PARAMETRIC_REPRESENTATION_CONTEXT()"
                              "REPRESENTATION_CONTEXT('',''))"),
                      way = Add("DEFINITIONAL_REPRESENTATION('',(" +
                                AddSpline(inPlane, points, isCalledClosed) + ")," + plane + ")");
    // The result takes the spline's place as the curve of an edge. PCURVE_S1 tells readers to
    // prefer the parameter curve.
    return Add("SURFACE_CURVE(''," + spline + ",(" + Add("PCURVE(''," + Join({surface, way}) + ")") +
               "),.PCURVE_S1.)");
  }
  // Its weights are 1, too.
  std::string AddSplineSurface(const kit::Surface& surface) {
    std::vector<std::string> rows;
    // The outer list follows the first parameter, the inner ones the second.
    for (size_t i = 0; i < surface.rows; ++i) {
      std::vector<std::string> points;
      for (size_t j = 0; j < surface.columns; ++j)
        points.push_back(AddPoint(kit::ToPoint(surface.GetPoint(i, j))));
      rows.push_back("(" + Join(points) + ")");
    }
    const auto [countsU, knotsU] = WriteKnots(surface.knotsU);
    const auto [countsV, knotsV] = WriteKnots(surface.knotsV);
    // Both lists of counts come before both lists of knots. The three .F. say that it is closed in
    // neither direction and doesn't cut itself.
    return Add("B_SPLINE_SURFACE_WITH_KNOTS(''," + std::to_string(surface.degreeU) + "," +
               std::to_string(surface.degreeV) + ",(" + Join(rows) + "),.UNSPECIFIED.,.F.,.F.,.F.," +
               Join({countsU, countsV, knotsU, knotsV}) + ",.UNSPECIFIED.)");
  }
  std::string AddVertex(const Point& p) { return Add("VERTEX_POINT(''," + AddPoint(p) + ")"); }
  // Start and end are names of vertices, and .T. says that the curve runs from the one to the
  // other.
  std::string AddEdge(const std::string& start, const std::string& end, const std::string& curve) {
    return Add("EDGE_CURVE(''," + Join({start, end, curve}) + ",.T.)");
  }
  // Edges that follow each other, with the face on their left.
  struct Side {
    std::string edge;
    // False walks the edge from its end to its start, while the edge itself keeps the direction of
    // its curve.
    bool isForward = true;
  };
  void AddBorder(const std::vector<Side>& sides) {
    std::vector<std::string> edges;
    // The stars leave the two vertices to be taken from the edge.
    for (const Side& side : sides)
      edges.push_back(Add("ORIENTED_EDGE('',*,*," + side.edge + (side.isForward ? ",.T.)" : ",.F.)")));
    borders_.push_back(Add("FACE_BOUND(''," + Add("EDGE_LOOP('',(" + Join(edges) + "))") + ",.T.)"));
  }
  // The tip of a cone or the pole of a ball.
  void AddTip(const Point& p) {
    borders_.push_back(Add("FACE_BOUND(''," + Add("VERTEX_LOOP(''," + AddVertex(p) + ")") + ",.T.)"));
  }
  // Of one closed edge.
  void AddBorder(const std::string& curve, const Point& start, bool isForward) {
    // The same vertex at both ends closes the edge.
    const std::string vertex = AddVertex(start);
    AddBorder({{AddEdge(vertex, vertex, curve), isForward}});
  }

  // The whole file, in mm or inches.
  std::string Finish(const std::string& surface, bool inch = false) {
    // Coordinates are written as they are; inch changes only the unit they are read in, so 1 then
    // means 25.4 mm.
    AddPart("MANIFOLD_SURFACE", AddModel(surface), inch);
    return GetFile();
  }
  // Instead of the face: curves that follow each other, as one, in so many parts.
  std::string FinishCompositeCurve(const std::vector<std::string>& curves, int parts = 1) {
    // The curves must come in order, head to tail, as .T. keeps the direction of each.
    std::vector<std::string> segments;
    for (const std::string& curve : curves)
      segments.push_back(Add("COMPOSITE_CURVE_SEGMENT(.CONTINUOUS.,.T.," + curve + ")"));
    const std::string whole = Add("COMPOSITE_CURVE('',(" + Join(segments) + "),.F.)");
    // The parts share one curve entity, but each gets a context and a product of its own.
    for (int i = 0; i < parts; ++i)
      AddPart("GEOMETRICALLY_BOUNDED_WIREFRAME", Add("GEOMETRIC_CURVE_SET('',(" + whole + "))"), false);
    return GetFile();
  }
  // The face comes at each of these places, all turned alike. Further levels place the one before there; the
  // lowest may hold the last but one. Its texts are missing.
  std::string FinishAssembly(const std::string& surface, const std::vector<Point>& places, int levels = 1,
                             bool holdsItself = false) {
    // parts[0] holds the face, and each level adds one assembly behind it. With 3 places and 2
    // levels the face comes 3 * 3 = 9 times.
    std::vector<Part> parts{AddPart("MANIFOLD_SURFACE", AddModel(surface), false)};
    // The context is a copy, since the vector moves its parts as it grows. The frame at the origin
    // is where each use starts from.
    const std::string context = parts[0].context, own = AddPlace({}, {0, 0, 1}, {1, 0, 0});
    for (int level = 0; level < levels; ++level) {
      std::vector<std::string> items;
      for (const Point& p : places) items.push_back(AddPlace(p, {0, 0, 1}, {1, 0, 0}));
      parts.push_back(
          {AddProduct(), Add("SHAPE_REPRESENTATION($,(" + Join(items) + ")," + context + ")"), context});
      AddShape(parts.back().product, parts.back().shape);
      for (const std::string& place : items) AddUse(parts[parts.size() - 2], parts.back(), own, place);
    }
    // With 2 levels parts[1] is used in itself; with 3, parts[1] and parts[2] hold each other.
    // With 1 it is only the face that comes once more, so a ring takes at least 2.
    if (holdsItself) AddUse(parts[parts.size() - 2], parts[1], own, own);
    return GetFile();
  }

  static std::string Write(double value) {
    std::ostringstream text;
    // Fixed notation keeps the decimal point that a STEP real needs: 20 becomes 20.000000000000.
    // Twelve places still tell 1e-9 from 0.
    text << std::fixed << std::setprecision(12) << value;
    return text.str();
  }

 private:
  std::string AddSpline(const kit::Curve& curve, const std::vector<std::string>& points,
                        bool isCalledClosed) {
    // The points are written already and come as names, so curves with two and with three
    // coordinates can share this.
    const auto [counts, knots] = WriteKnots(curve.knots);
    return Add("B_SPLINE_CURVE_WITH_KNOTS(''," + std::to_string(curve.degree) + ",(" + Join(points) +
               "),.UNSPECIFIED.," + (isCalledClosed ? ".T." : ".F.") + ",.F.," + Join({counts, knots}) +
               ",.UNSPECIFIED.)");
  }
  struct Part {
    // Names of the PRODUCT_DEFINITION, of the representation with the geometry, and of the context
    // with the units.
    std::string product, shape, context;
  };
  void AddUse(const Part& part, const Part& whole, const std::string& from, const std::string& to) {
    // Mind the order: the usage names the whole first, the relationship the part. The frame "from"
    // belongs to the part and "to" to the whole; the part is moved until the first lies on the
    // second.
    const std::string use = Add("NEXT_ASSEMBLY_USAGE_OCCURRENCE($,$,$," +
                                Join({whole.product, part.product}) + ",$)"),
                      move = Add("ITEM_DEFINED_TRANSFORMATION($,$," + Join({from, to}) + ")"),
                      relation = Add("(REPRESENTATION_RELATIONSHIP($,$," + Join({part.shape, whole.shape}) +
                                     ")REPRESENTATION_RELATIONSHIP_WITH_TRANSFORMATION(" + move +
                                     ")SHAPE_REPRESENTATION_RELATIONSHIP())");
    // Ties the placement to this one use, so that the same part can be placed many times.
    Add("CONTEXT_DEPENDENT_SHAPE_REPRESENTATION(" +
        Join({relation, Add("PRODUCT_DEFINITION_SHAPE($,$," + use + ")")}) + ")");
  }
  std::string AddModel(const std::string& surface) {
    // Takes the borders added so far; later ones don't get in. The last .T. gives the face the
    // surface's own normal.
    const std::string face = Add("ADVANCED_FACE('',(" + Join(borders_) + ")," + surface + ",.T.)"),
                      shell = Add("OPEN_SHELL('',(" + face + "))");
    return Add("SHELL_BASED_SURFACE_MODEL('',(" + shell + "))");
  }
  Part AddPart(const std::string& kind, const std::string& model, bool inch) {
    // Needed for inches, too, as the inch is defined as 25.4 of these.
    const std::string metre = Add("(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.))"),
                      radian = Add("(NAMED_UNIT(*)PLANE_ANGLE_UNIT()SI_UNIT($,.RADIAN.))");
    std::string length = metre;
    if (inch) {
      const std::string size = Add("LENGTH_MEASURE_WITH_UNIT(LENGTH_MEASURE(25.4)," + metre + ")"),
                        dimension = Add("DIMENSIONAL_EXPONENTS(1.,0.,0.,0.,0.,0.,0.)");
      length = Add("(CONVERSION_BASED_UNIT('INCH'," + size + ")LENGTH_UNIT()NAMED_UNIT(" + dimension + "))");
    }
    std::string accuracy;
    // Counted in the file's unit, so in inches where those are used. Without a claim the context
    // gets no such entry at all.
    if (claimedAccuracy > 0)
      accuracy = "GLOBAL_UNCERTAINTY_ASSIGNED_CONTEXT((" +
                 Add("UNCERTAINTY_MEASURE_WITH_UNIT(LENGTH_MEASURE(" + Write(claimedAccuracy) + ")," +
                     length + ",'','')") +
                 "))";
    const std::string context =
        Add("(GEOMETRIC_REPRESENTATION_CONTEXT(3)" + accuracy + "GLOBAL_UNIT_ASSIGNED_CONTEXT((" +
            Join({length, radian}) + "))REPRESENTATION_CONTEXT('',''))");
    // kind is only the front of the entity's name, as in MANIFOLD_SURFACE_SHAPE_REPRESENTATION.
    const std::string shape = Add(kind + "_SHAPE_REPRESENTATION('',(" + model + ")," + context + ")");
    const std::string product = AddProduct();
    AddShape(product, shape);
    return {product, shape, context};
  }
  std::string AddProduct() {
    // Each entity builds on those before it, and the definition at the end is what shapes and uses
    // refer to. Each call makes a separate product, which keeps the levels of an assembly apart.
    const std::string application = Add("APPLICATION_CONTEXT('')"),
                      product = Add("PRODUCT('','','',(" + Add("PRODUCT_CONTEXT(''," + application + ",'')") +
                                    "))"),
                      formation = Add("PRODUCT_DEFINITION_FORMATION('',''," + product + ")"),
                      design = Add("PRODUCT_DEFINITION_CONTEXT(''," + application + ",'')");
    return Add("PRODUCT_DEFINITION('',''," + Join({formation, design}) + ")");
  }
  void AddShape(const std::string& product, const std::string& shape) {
    Add("SHAPE_DEFINITION_REPRESENTATION(" +
        Join({Add("PRODUCT_DEFINITION_SHAPE('',''," + product + ")"), shape}) + ")");
  }
  std::string GetFile() const {
    return "ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\n"
           "FILE_NAME('','2026-01-01T00:00:00',(''),(''),'','','');\n"
           "FILE_SCHEMA(('AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }'));\nENDSEC;\nDATA;\n" +
           text_ + "ENDSEC;\nEND-ISO-10303-21;\n";
  }
  // How often each of them comes, and each once.
  static std::pair<std::string, std::string> WriteKnots(const std::vector<double>& all) {
    // {0, 0, 1, 1} gives the counts (2,2) and the knots 0 and 1. Only neighbours that are equal to
    // the last bit are counted together, so the knots must be sorted.
    std::vector<std::string> counts, knots;
    for (size_t i = 0, count; i < all.size(); i += count) {
      for (count = 1; i + count < all.size() && all[i + count] == all[i];) ++count;
      counts.push_back(std::to_string(count));
      knots.push_back(Write(all[i]));
    }
    return {"(" + Join(counts) + ")", "(" + Join(knots) + ")"};
  }
  static std::string Write(const Point& p) { return "(" + Join({Write(p.x), Write(p.y), Write(p.z)}) + ")"; }
  static std::string Join(const std::vector<std::string>& parts) {
    // The comma depends on the text so far, so the first part mustn't be empty: "" and "#2" would
    // give "#2" alone. No parts give an empty text.
    std::string text;
    for (const std::string& part : parts) text += (text.empty() ? "" : ",") + part;
    return text;
  }

  std::string text_;
  // The number of the last entity, so names begin at #1.
  int count_ = 0;
  // Names of the FACE_BOUND entities, in the order they were added.
  std::vector<std::string> borders_;
};
