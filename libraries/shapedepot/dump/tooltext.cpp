/*
 * Writes a tool as labelled lines to a wide stream. WriteToolText hands the tool to a ToolWriter,
 * whose function for the tool's class writes the class line and the dimensions and, for most
 * kinds, has a SolidWriter describe the holder and then the arbor. Both writers put out their
 * lines through Row, which picks the Write overload for the type of the value. Nothing is
 * collected first, so when an exception ends the work, the text written so far stays in the
 * stream.
 */
#include "shapedepot/dump/tooltext.h"

#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/toolparts/krextrudedsoliddefinition.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krtoolpartdefinition.h"
#include "cadcam/toolparts/krwiresoliddefinition.h"
#include "cadcam/tools/krvisittool.h"
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"
#include "cadcam/turningtools/krturningsoliddefinition.h"

using namespace cadcam;

namespace {

// Doubles have six decimals, whatever the stream says.
void Write(std::wostream& out, const wchar_t* text) {
  // Also serves headings: an empty text as value leaves just the label and the line break.
  out << text;
}
// The condition leaves enumerations, points, boxes and contours to their own overloads.
template <class T>
  requires std::is_arithmetic_v<T>
void Write(std::wostream& out, T value) {
  // bool counts as arithmetic too, so it must be singled out before the numbers to come out as a
  // word.
  if constexpr (std::is_same_v<T, bool>)
    out << (value ? L"true" : L"false");
  else
    out << misc::ToString(value).Wide();
}
// The names are filled up to six characters. The table follows the enumeration's numbers, so a new
// value needs its name at the same place. A value above Full writes nothing, and its line ends
// after the label.
void Write(std::wostream& out, krCornerRadiusType type) {
  constexpr const wchar_t* kNames[] = {L"none  ", L"corner", L"full  "};
  if (type <= krCornerRadiusType::Full) out << kNames[static_cast<uint32_t>(type)];
}
// Each name begins with a blank, so the label "Type = " gives "Type =  Type D". Unlike the corner
// type, a value above E throws, and by then Row has already written the label.
void Write(std::wostream& out, krGrooveType type) {
  constexpr const wchar_t* kNames[] = {L" Type A", L" Type B", L" Type C", L" Type D", L" Type E"};
  if (type > krGrooveType::E)
    throw misc::krException(0, L"cadcam::krToolLoggerVisitor::GetGrooveType: Wrong type!");
  out << kNames[static_cast<uint32_t>(type)];
}
// A point fills three lines and ends the last one itself. Written through Row, it is therefore
// followed by an empty line.
void Write(std::wostream& out, const krTPoint2d<double>& point) {
  out << L"class cadcam::krTPoint2d\nx                  = " << misc::ToString(point.x).Wide()
      << L"\ny                  = " << misc::ToString(point.y).Wide() << L'\n';
}

// These must be declared ahead of Row. Its call of Write depends on a template argument, and for
// such calls only overloads visible at the template, or found in the argument's own namespace, are
// considered. The types are in cadcam, but the overloads are in this unnamed namespace. A further
// overload for Row has to be declared above it too.
void Write(std::wostream& out, const kr2dBoundingBox<double>& box);
void Write(std::wostream& out, const kr2dContour<double>& contour);

// The label goes out before the value, so a Write that throws leaves the label in the stream.
template <class T>
void Row(std::wostream& out, const wchar_t* label, const T& value) {
  out << label;
  Write(out, value);
  out << L'\n';
}

// The labels are fixed texts and needn't match the member that is read: the corners are min and
// max, and IsLine shows IsDegenerate. IsInitialized comes last, so the numbers of a box that isn't
// initialized are written all the same.
void Write(std::wostream& out, const kr2dBoundingBox<double>& box) {
  out << L"class cadcam::kr2dBoundingBox\n";
  Row(out, L"GetBottomLeftCorner = ", box.min);
  Row(out, L"GetTopRightCorner   = ", box.max);
  Row(out, L"GetWidth            = ", box.GetSizeX());
  Row(out, L"GetHeight           = ", box.GetSizeY());
  Row(out, L"GetDiagonalLength   = ", box.GetDiagonalLength());
  Row(out, L"IsLine              = ", box.IsDegenerate());
  Row(out, L"GetMinX             = ", box.min.x);
  Row(out, L"GetMinY             = ", box.min.y);
  Row(out, L"GetMaxX             = ", box.max.x);
  Row(out, L"GetMaxY             = ", box.max.y);
  Row(out, L"IsInitialized       = ", box.IsInitialized());
}

void Write(std::wostream& out, const kr2dContour<double>& contour) {
  out << L"class cadcam::kr2dContour\n";
  for (const auto& element : contour.GetElements()) {
    // The element's class picks one of the five functions. An inner contour calls this overload
    // again and gets its own first and last line, so the nesting can be followed in the text.
    VisitWith(*element,
              krOverloaded{[&](const kr2dArc<double>& arc) {
                             out << L"class cadcam::kr2dArc\n";
                             Row(out, L"GetCenter     = ", arc.GetCenter());
                             Row(out, L"GetRadius     = ", arc.GetRadius());
                             Row(out, L"GetStartAngle = ", arc.GetStartAngle());
                             Row(out, L"GetSweepAngle = ", arc.GetSweepAngle());
                           },
                           [&](const kr2dLine<double>& line) {
                             out << L"class cadcam::kr2dLine\n";
                             Row(out, L"GetStartPoint  = ", line.GetStartPoint());
                             Row(out, L"GetEndPoint    = ", line.GetEndPoint());
                             Row(out, L"GetLength      = ", line.GetLength());
                             // A box inside a line inside a contour: the value runs over many
                             // lines, with the first one directly behind the label.
                             Row(out, L"GetBoundingBox = ", line.GetBoundingBox());
                           },
                           [&](const kr2dContour<double>& inner) { Write(out, inner); },
                           [&](const kr2dPoint<double>&) { out << L"kr2dPoint (not implemented)"; },
                           [&](const kr2dPolyLine<double>&) { out << L"kr2dPolyLine (not implemented)"; }});
  }
  out << L"class cadcam::kr2dContour end\n";
}

// Holder and arbor; each line begins with the name of the part.
class SolidWriter final : public krSolidDefinitionVisitorGetter {
 public:
  SolidWriter(std::wostream& out, const std::wstring& name) : out_(out), name_(name) {}

  void Visit(const krWireSolidDefinition& solid) override {
    // The empty value makes this a heading. For the holder the line reads "HOLDER WireSolid".
    Line(L" WireSolid", L"");
    Line(L" wire diameter = ", solid.GetDiameter());
    Line(L" wire length = ", solid.GetLength());
    Line(L" infinite length = ", solid.IsInfinite());
  }
  void Visit(const krRevolvedSolidDefinition& solid) override {
    Line(L" RevolvedSolid", L"");
    // Kept in a local variable for the whole loop, because the points may belong to it.
    const kr2dPolyLine<double> profile = solid.GetPolyLine();
    // Each point takes one line, such as "HOLDER X=1.000000 Y=2.000000". The text made for it
    // lives until the end of the call, long enough for the pointer passed to Line.
    for (const krTPoint2d<double>& point : profile.GetPoints())
      Line(L" X=", (misc::ToString(point.x) + L" Y=" + misc::ToString(point.y)).Wide().c_str());
  }
  void Visit(const krExtrudedSolidDefinition& solid) override {
    Line(L" ExtrudedSolid", L"");
    // The contours go straight to the stream, so their lines don't begin with the name of the
    // part.
    for (const auto& contour : solid.GetContourAndDirection().contours) Write(out_, contour);
  }
  void Visit(const krMeshSolidDefinition& solid) override {
    // There must be a mesh, since the pointer is followed without a check. Only the numbers of
    // points and triangles are written, not the geometry.
    const krTMesh<double>& mesh = *solid.GetMesh();
    Line(L" MeshSolid", L"");
    Line(L" Points = ", static_cast<uint64_t>(mesh.GetPoints().size()));
    Line(L" Triangles = ", static_cast<uint64_t>(mesh.GetNumberOfTriangles()));
  }
  void Visit(const krTurningSolidDefinition& solid) override {
    // Both tables are indexed by the number of the enumeration's value, so their order must follow
    // it. The holders have no name at 7; the empty entry keeps the bore types at 8 to 10 and makes
    // GetName throw for 7.
    constexpr const wchar_t *kInserts[] = {L" Triangle", L" Diamond",   L" Parallelogram",
                                           L" Square",   L" Octagonal", L" Pentagonal",
                                           L" Round",    L" Hexagonal", L" Groove"},
                            *kHolders[] = {L" Generic type A", L" Generic type B",
                                           L" Generic type C", L" Generic type D",
                                           L" Generic type E", L" Generic type F",
                                           L" Generic type G", nullptr,
                                           L" Bore type A",    L" Bore type B",
                                           L" Bore type C"};
    Line(L" TurningSolidDefinition", L"");
    // A type without a name throws here, when the heading is already in the stream.
    Line(GetName(kInserts, solid.GetInsertType(), L"GetInsert: Wrong insert!"), L"");
    Line(GetName(kHolders, solid.GetHolderType(), L"GetHolderType: Wrong type!"), L"");
    // Nine lines, from " Parameter A = " to " Parameter I = ", with the letter serving both as
    // label and as the key for GetParameter.
    for (char dimension = 'A'; dimension <= 'I'; ++dimension)
      Line((std::wstring(L" Parameter ") + static_cast<wchar_t>(dimension) + L" = ").c_str(),
           solid.GetParameter(dimension));
    WriteBase(solid);
  }
  void Visit(const krContourTurningSolidDefinition& solid) override {
    Line(L" ContourTurningSolidDefinition", L"");
    WriteBase(solid);
    Line(L" Contour: ", L"");
    out_ << name_;
    Write(out_, solid.GetContour());
    // The contour has already ended its last line, so this leaves an empty one after it.
    out_ << L'\n';
  }

 private:
  template <class T>
  void Line(const wchar_t* label, const T& value) {
    // The labels bring their own leading blank, which separates them from the name.
    out_ << name_;
    Row(out_, label, value);
  }
  // Looks up a name by the number of an enumeration's value. The size comes from the table itself,
  // so the check stays right when names are added. The failure text completes the message of the
  // exception.
  template <size_t N, class Type>
  static const wchar_t* GetName(const wchar_t* const (&names)[N], Type type, const wchar_t* failure) {
    // As an unsigned number, a negative value becomes very large, so the single comparison with N
    // catches it as well.
    const auto number = static_cast<uint32_t>(type);
    if (number < N && names[number]) return names[number];
    throw misc::krException(0, misc::krstring(L"cadcam::krToolLoggerVisitor::SolidDispatcher::") + failure);
  }
  // The lines that both kinds of turning solids share. Height is what the solid calls its depth. A
  // hand other than Right is written as Left, and a shank other than Rectangular as Cylindrical.
  void WriteBase(const krTypedExtrudedSolidDefinition& solid) {
    Line(L" Height = ", solid.GetDepth());
    Line(L" Hand = ", solid.GetHand() == krToolHand::Right ? L"Right" : L"Left");
    Line(L" Shank = ", solid.GetShankKind() == krShankKind::Rectangular ? L"Rectangular" : L"Cylindrical");
  }

  // Only a reference, so the stream must outlive the writer. The name is a copy.
  std::wostream& out_;
  std::wstring name_;
};

// One function for each class of tools.
class ToolWriter {
 public:
  explicit ToolWriter(std::wostream& out) : out_(out) {}

// The narrow pieces join the wide one into a single wide literal. The macro counts on a member
// out_ and leaves the semicolon to its user.
#define KR_CLASS(Class) out_ << L"class cadcam::" #Class "\n"
// A getter and its label, filled up with blanks.
#define KR_VALUE(Getter, blanks) Row(out_, L"" #Getter blanks "= ", tool.Getter())
// For tools with nothing to show beyond the common lengths. A krReamer gives its class line,
// shoulder length, tool diameter, overall length and flute length, then holder and arbor.
#define KR_SHORT_TOOL(Class)           \
  void operator()(const Class& tool) { \
    KR_CLASS(Class);                   \
    WriteShortTail(tool);              \
    WriteSolids(tool);                 \
  }
  KR_SHORT_TOOL(krGenericRevolvedTool)
  KR_SHORT_TOOL(krReamer)
  KR_SHORT_TOOL(krEndMill)
  KR_SHORT_TOOL(krCntrBore)
  KR_SHORT_TOOL(krGenericExtrudedTool)
#undef KR_SHORT_TOOL

#define KR_TOOL(Class, ...)            \
  void operator()(const Class& tool) { \
    KR_CLASS(Class);                   \
    __VA_ARGS__;                       \
    WriteLongTail(tool);               \
    WriteSolids(tool);                 \
  }
#define KR_CORNER KR_VALUE(GetCornerRadius, "     ")
#define KR_CORNER_TYPE KR_VALUE(GetCornerRadiusType, " ")
#define KR_TAPER KR_VALUE(GetTaperAngle, "       ")
  KR_TOOL(krSpherMill, KR_CORNER, KR_CORNER_TYPE)
  KR_TOOL(krRadMill, KR_CORNER, KR_CORNER_TYPE)
  KR_TOOL(krLolMill, KR_CORNER, KR_CORNER_TYPE)
  KR_TOOL(krBullMill, KR_CORNER, KR_CORNER_TYPE)
  KR_TOOL(krTaperMill, KR_CORNER, KR_TAPER, KR_CORNER_TYPE)
  KR_TOOL(krDoveMill, KR_CORNER, KR_TAPER, KR_CORNER_TYPE)
  KR_TOOL(krBoreBar, KR_CORNER, KR_TAPER, KR_CORNER_TYPE)
  KR_TOOL(krSlotMill, KR_CORNER, KR_VALUE(GetUpperCornerRadius, " "), KR_CORNER_TYPE)
  KR_TOOL(krFaceMill, KR_CORNER, KR_VALUE(GetOutsideDiameter, "  "), KR_TAPER, KR_CORNER_TYPE)
  KR_TOOL(krChamferMill, KR_CORNER, KR_CORNER_TYPE, KR_TAPER, KR_VALUE(GetOutsideDiameter, "  "))
  KR_TOOL(krCSink, KR_CORNER, KR_CORNER_TYPE, KR_VALUE(GetTipAngle, "         "),
          KR_VALUE(GetBottomDiameter, "   "))
  KR_TOOL(krTapRH, KR_CORNER, KR_CORNER_TYPE, KR_VALUE(GetTipAngle, "         "),
          KR_VALUE(GetThreadsNumber, "    "))
  KR_TOOL(krTapLH, KR_CORNER, KR_CORNER_TYPE, KR_VALUE(GetTipAngle, "         "),
          KR_VALUE(GetThreadsNumber, "    "))
  KR_TOOL(krConvexTipMill, KR_CORNER, KR_CORNER_TYPE, KR_VALUE(GetConvexTipRadius, "  "))
  KR_TOOL(krBarrelLensMill, KR_CORNER, KR_CORNER_TYPE, KR_VALUE(GetConvexTipRadius, "  "))
  KR_TOOL(krBarrelTaperMill, KR_VALUE(GetUpperDiameter, "    "), KR_VALUE(GetTaperAngle, "     "),
          KR_VALUE(GetLowerRadius, "     "), KR_VALUE(GetProfileRadius, "    "),
          KR_VALUE(GetUpperRadius, "    "))
  KR_TOOL(krBarrelTangentMill, KR_VALUE(GetLowerRadius, "     "), KR_VALUE(GetUpperDiameter, "    "),
          WriteArc(tool))
  KR_TOOL(krBarrelDProfMill, KR_VALUE(GetUpperProfileRadius, "    "), KR_VALUE(GetBlendRadius, "     "),
          KR_VALUE(GetLowerProfileRadius, "    "))
  KR_TOOL(krBarrelBarrSecMill, KR_VALUE(GetShaftDiameter, "    "), KR_VALUE(GetUpperBlendRadius, "     "),
          KR_VALUE(GetProfileRadius, "    "), KR_VALUE(GetLowerBlendRadius, "    "),
          KR_VALUE(GetCenterHeight, "    "))
  KR_TOOL(krBarrelAdvancedMill, KR_CORNER, KR_CORNER_TYPE, KR_VALUE(GetUpperDiameter, "    "), WriteArc(tool))
  KR_TOOL(krBarrelMill, KR_CORNER, KR_CORNER_TYPE, KR_VALUE(GetUpperDiameter, "    "),
          KR_VALUE(GetProfileRadius, "    "), KR_VALUE(GetH1, "               "),
          KR_VALUE(GetH2, "               "), KR_VALUE(GetR1, "               "),
          KR_VALUE(GetR2, "               "), KR_VALUE(GetD2, "               "),
          KR_VALUE(GetD3, "               "), KR_VALUE(GetHU, "               "),
          KR_VALUE(GetHL, "               "))
#undef KR_TOOL

  void operator()(const krThreadTapTool& tool) {
    // Written out because the pitch comes after the common lengths, while the drills below have
    // their angles before them.
    KR_CLASS(krThreadTapTool);
    WriteShortTail(tool);
    KR_VALUE(GetPitchTPI, "   ");
    WriteSolids(tool);
  }
// The tip angle comes first, then what the class has in addition, then the common lengths. For
// krDrill the addition is empty and leaves just a semicolon.
#define KR_DRILL(Class, ...)           \
  void operator()(const Class& tool) { \
    KR_CLASS(Class);                   \
    KR_VALUE(GetTipAngle, "       ");  \
    __VA_ARGS__;                       \
    WriteShortTail(tool);              \
    WriteSolids(tool);                 \
  }
  KR_DRILL(krSpotDrill)
  KR_DRILL(krDrill)
  KR_DRILL(krCtrDrill, KR_VALUE(GetShoulderAngle, "  "))
#undef KR_DRILL

  void operator()(const krBarrelTangentMillConicalShaft& tool) {
    // WriteLongTail doesn't fit here: the flute length comes from GetTangentMillFluteLength, and
    // the length of the cone follows it. The taper angle stands before the arc.
    KR_CLASS(krBarrelTangentMillConicalShaft);
    KR_VALUE(GetLowerRadius, "     ");
    KR_VALUE(GetTaperAngle, "    ");
    WriteArc(tool);
    KR_VALUE(GetShoulderLength, "   ");
    KR_VALUE(GetToolDiameter, "     ");
    KR_VALUE(GetOverallLength, "    ");
    KR_VALUE(GetTangentMillFluteLength, "      ");
    KR_VALUE(GetConeLength, "      ");
    WriteSolids(tool);
  }
  void operator()(const krSpeedShapeTool& tool) {
    // The dimensions come from one structure, and the labels are written by hand in the style of
    // the getters. As with the diamond and wire tools below, no lines for holder and arbor follow.
    const krSpeedShapeTool::Shape& shape = tool.GetShape();
    KR_CLASS(krSpeedShapeTool);
    Row(out_, L"GetWidth = ", shape.width);
    Row(out_, L"GetLength = ", shape.length);
    Row(out_, L"GetCornerRadius = ", shape.cornerRadius);
    Row(out_, L"GetConicLength = ", shape.conicLength);
    Row(out_, L"GetConicAngleDegree = ", shape.conicAngle);
    Row(out_, L"GetRampAngleDegree = ", shape.rampAngle);
    Row(out_, L"GetArcRadius = ", shape.arcRadius);
    Row(out_, L"GetDepth = ", shape.depth);
  }
  void operator()(const krOpticDiamondTool& tool) {
    const krOpticDiamondTool::Shape& shape = tool.GetShape();
    KR_CLASS(krOpticDiamondTool);
    Row(out_, L"GetRadius = ", shape.radius);
    Row(out_, L"GetIncludedAngle = ", shape.includedAngle);
    // Anything but CT_CONICAL is written as CT_CYLINDRICAL.
    Row(out_, L"GetClearaneType = ",
        shape.clearanceType == krOpticDiamondTool::CT_CONICAL ? L"CT_CONICAL" : L"CT_CYLINDRICAL");
    Row(out_, L"GetClearanceAngle = ", shape.clearanceAngle);
    Row(out_, L"GetRakeAngle = ", shape.rakeAngle);
    // Full and left are asked for by name; the remaining case is written as RT_RIGHT.
    Row(out_, L"GetRadiusType = ",
        shape.radiusType == krOpticDiamondTool::RT_FULL   ? L"RT_FULL"
        : shape.radiusType == krOpticDiamondTool::RT_LEFT ? L"RT_LEFT"
                                                          : L"RT_RIGHT");
    Row(out_, L"GetLength = ", shape.length);
    Row(out_, L"GetWidth = ", shape.width);
    Row(out_, L"GetThickness = ", shape.thickness);
  }
  void operator()(const krWireTool& tool) {
    KR_CLASS(krWireTool);
    KR_VALUE(GetWireDiameter, " ");
    KR_VALUE(GetWireLength, " ");
  }

// Thickness comes first, then the dimensions of the form, then the solids. Several arguments are
// pasted with their commas, which turns them into one comma expression, evaluated from left to
// right, so the lines keep the order of the arguments.
#define KR_TURNING_TOOL(Class, ...)                  \
  void operator()(const Class& tool) {               \
    KR_CLASS(Class);                                 \
    Row(out_, L"Thickness = ", tool.GetThickness()); \
    __VA_ARGS__;                                     \
    WriteSolids(tool);                               \
  }
// The commas join the two calls into one expression, so this can stand among a tool's arguments
// like a single line.
#define KR_INSCRIBED                                                             \
  Row(out_, L"Inscribed circle diameter = ", tool.GetInscribedCircleDiameter()), \
      Row(out_, L"Corner radius = ", tool.GetCornerRadius())
  KR_TURNING_TOOL(krHexagonalTurningTool, KR_INSCRIBED)
  KR_TURNING_TOOL(krOctagonalTurningTool, KR_INSCRIBED)
  KR_TURNING_TOOL(krPentagonalTurningTool, KR_INSCRIBED)
  KR_TURNING_TOOL(krSquareTurningTool, KR_INSCRIBED)
  KR_TURNING_TOOL(krTriangleTurningTool, KR_INSCRIBED)
  KR_TURNING_TOOL(krDiamondTurningTool, KR_INSCRIBED, Row(out_, L"Form angle = ", tool.GetFormAngle()))
  KR_TURNING_TOOL(krRoundTurningTool, Row(out_, L"Diameter = ", tool.GetDiameter()))
  KR_TURNING_TOOL(krParallelogramTurningTool, Row(out_, L"Corner radius = ", tool.GetCornerRadius()),
                  Row(out_, L"Form angle = ", tool.GetFormAngle()), Row(out_, L"Width = ", tool.GetWidth()),
                  Row(out_, L"Length = ", tool.GetLength()))
  KR_TURNING_TOOL(krGrooveTurningTool, WriteGroove(tool.GetInsert()))
  KR_TURNING_TOOL(krContourTurningTool, Row(out_, L"Insert: \n", tool.GetInsertContour()))
#undef KR_TURNING_TOOL

  void operator()(const krTool&) { throw misc::krException(0, L"krToolLoggerVisitor: Not implemented!"); }

 private:
  // Labels and blanks make 20 characters here, so the equals signs line up with
  // GetCornerRadiusType, which has 19 letters and one blank. A class that uses KR_TOOL must derive
  // from krTypedRevolvedTool.
  void WriteLongTail(const krTypedRevolvedTool& tool) {
    KR_VALUE(GetShoulderLength, "   ");
    KR_VALUE(GetToolDiameter, "     ");
    KR_VALUE(GetOverallLength, "    ");
    KR_VALUE(GetFluteLength, "      ");
  }
  // Tools that don't revolve have no diameter.
  template <class Tool>
  void WriteShortTail(const Tool& tool) {
    // Here label and blanks make 18 characters, which matches the angles of the drills.
    KR_VALUE(GetShoulderLength, " ");
    // Decided at compile time for the tool's own class, which is why this is a template: a class
    // without the getter compiles and just lacks the line.
    if constexpr (requires { tool.GetToolDiameter(); }) KR_VALUE(GetToolDiameter, "   ");
    KR_VALUE(GetOverallLength, "  ");
    KR_VALUE(GetFluteLength, "    ");
  }
  // For the mills whose profile is given by an arc. They pass themselves as the common base class
  // and write their other dimensions around these lines.
  void WriteArc(const krBarrelArcMill& tool) {
    KR_VALUE(GetProfileRadius, "    ");
    KR_VALUE(GetReferenceDiameter, " ");
    KR_VALUE(GetAxialDistance, "    ");
    KR_VALUE(GetRadialDistance, "   ");
  }
  void WriteGroove(const krGrooveTurningTool::Insert& insert) {
    // Goes to the overload for groove types, so a wrong type throws here, before the parameters
    // are written.
    Row(out_, L"Type = ", insert.type);
    Row(out_, L"Parameter A = ", insert.a);
    Row(out_, L"Parameter B = ", insert.b);
    Row(out_, L"Parameter C = ", insert.c);
    Row(out_, L"Parameter D = ", insert.d);
    Row(out_, L"Parameter E = ", insert.e);
    Row(out_, L"Corner radius = ", insert.cornerRadius);
  }
  void WriteSolids(const krTool& tool) {
    // Two writers that differ only in the name at the start of their lines. AcceptVisitor calls
    // back the Visit for the solid's class, and the holder is finished before the arbor begins.
    SolidWriter holder(out_, L"HOLDER"), arbor(out_, L"ARBOR");
    tool.GetHolder().GetSolidDefinition().AcceptVisitor(holder);
    tool.GetArbor().GetSolidDefinition().AcceptVisitor(arbor);
  }

  std::wostream& out_;
};

}  // namespace

// A tool class without a function of its own ends up in the one for krTool, which throws before
// anything is written. Callers must be ready for a krException, also from a wrong groove, insert
// or holder type, where part of the text is already out.
void WriteToolText(std::wostream& stream, const krTool& tool) {
  VisitTool(tool, ToolWriter(stream));
}
