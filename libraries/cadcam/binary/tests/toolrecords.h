// Records of every kind of tool, typed field by field as programs of any version wrote them.
#pragma once

#include "cadcam/binary/tests/oldfile.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/turningtools/krturningsoliddefinition.h"

namespace cadcam::test {

using Contour = kr2dContour<double>;
using PolyLine = kr2dPolyLine<double>;

// Types the records of tools as files of any version hold them. Files that store units have inches; readers
// are told to take millimetres for the others.
class ToolFile : public OldFile {
 public:
  static constexpr int32_t kMetric = 1, kInch = 2;

  using OldFile::OldFile;

  // For Field's and Size's first version: version 921 lacks what came shortly before it.
  uint32_t Since(uint32_t first) const { return GetFormat().IsFrom(first) ? 0 : kStill; }
  // For plain comparisons by number; where version 921 breaks the order of numbers, entries go
  // through Since or IsFrom instead.
  uint32_t GetVersion() const { return GetFormat().version; }

  // Makes a double of whatever the caller writes: Double(90) types eight bytes, or four in compact
  // widths, where Field(90) would type a four-byte integer.
  void Double(double value) { Field(value); }
  void Units() { Field(kInch, 25, kStill, kMetric); }
  // Of lines.
  void Curve(const Contour& curve) {
    // Each line gives 1, then for each of its two ends 0, x and y. An empty contour is just the 4
    // and a count of 0.
    Field(4);
    Size(curve.GetElements().size());
    for (const auto& line : curve.GetElements()) {
      Field(1);
      for (const auto& point : {line->GetStartPoint(), line->GetEndPoint()}) Fields(0, point.x, point.y);
    }
  }
  void Code(int32_t today, int32_t old) { Field(GetFormat().IsFrom(698) ? today : old); }

  // An arbor or a holder: a cylinder.
  void Shank(double radius, double height) {
    // Up to version 48 the line's ends follow as four plain values, for the arbor 2, 4, 0, 4, 60.
    // Versions 49 to 60 have the curve, later ones a 0 in front of it.
    Units();
    if (GetVersion() <= 48) return Fields(2, radius, 0.0, radius, height);
    if (GetVersion() > 60) Field(0);
    Curve(Contour(PolyLine{{radius, 0}, {radius, height}}));
  }
  void Arbor() { Shank(4, 60); }
  void Holder() { Shank(15, 30); }
  void Part() {
    Units();
    Field(0);
    Curve(Contour(PolyLine{{3, 0}, {3, 10}}));
  }
  void TurningHolder(int32_t insertType) {
    if (!GetFormat().IsFrom(648)) return;
    Units();
    // Depth and dimensions come from what the library sets up for this insert type in inches, so a
    // change there changes the bytes typed here.
    const krTurningSolidDefinitionParameters usual(measures::krUnitsFactory::Inch,
                                                   static_cast<krInsertType>(insertType));
    Fields(3, insertType, 0, 0, 1, usual.depth);
    for (const double dimension : usual.dimensions) Double(dimension);
  }

  // What all tools have that are given by a few dimensions.
  void Block(double diameter = 10, double flutes = 20, double shoulder = 40, double shank = 10,
             double shankStart = 20) {
    Fields(diameter, flutes, shoulder);
    // Arbor and holder changed one version apart: version 21 has two plain numbers for each,
    // version 22 still has them for the arbor but a full record for the holder.
    GetVersion() > 22 ? Arbor() : Fields(8.0, 100.0);
    GetVersion() > 21 ? Holder() : Fields(30.0, 30.0);
    if (GetVersion() < 130) return;
    // Version 130 alone has the last two values without units in front.
    if (GetVersion() > 130) Units();
    Fields(shank, shankStart);
  }
  // What all inserts have in front of their own values.
  void InsertBlock(int32_t type) {
    // The version isn't checked for inserts here, so callers do that first. Units stand in front
    // only up to version 746; after that just TurningHolder types them. Type 8, the groove insert,
    // never has the 7.
    if (GetVersion() < 747) Units();
    Double(3);
    if (GetVersion() <= 716) Fields(1.5, char{1}, 2, 3);
    TurningHolder(type);
    if (GetVersion() < 916 && type != 8) Double(7);
  }
};

using Type = void (*)(ToolFile&);

// One kind of tool: the two codes that Code chooses between and the function that types what
// follows. Type is a plain function pointer, so lambdas in the table can't capture anything.
struct Layout {
  const char* name;
  int32_t code, oldCode;
  Type type;
};

// Types nothing where the version lacks the insert, and doesn't tell its caller. Whoever adds a
// field after it must test the version again, as the diamond insert does with Since(601).
template <int kType, int kFirst = 601>
void TypeInsert(ToolFile& file) {
  if (!file.GetFormat().IsFrom(kFirst)) return;
  file.InsertBlock(kType);
  file.Fields(0.5, 10.0);
}

// The type of a literal sets its width in the file: 90.0 takes eight bytes, 1 takes four and
// char{1} one; compact widths halve the first two. Writing 90 for 90.0 would shift all that
// follows. Calls joined by commas run from left to right, which is the order in the file.
inline const Layout kLayouts[] = {
    {"centre drill", 1, 5,
     [](ToolFile& f) {
       f.Units();
       f.Fields(118.0, 60.0);
       f.Field(5.0, f.Since(729));
       f.Field(4.0, f.Since(832));
       f.Block();
     }},
    {"spot drill", 2, 15, [](ToolFile& f) { f.Units(), f.Double(90), f.Block(); }},
    {"drill", 3, 7, [](ToolFile& f) { f.Units(), f.Double(118), f.Block(); }},
    {"right tap", 4, 18, [](ToolFile& f) { f.Units(), f.Fields(0.5, 1, 100.0, 12), f.Block(); }},
    {"left tap", 5, 17, [](ToolFile& f) { f.Units(), f.Fields(0.5, 1, 100.0, 12), f.Block(); }},
    {"reamer", 6, 12, [](ToolFile& f) { f.Units(), f.Block(), f.Field(0.25, f.Since(823)); }},
    {"bore bar", 7, 0, [](ToolFile& f) { f.Units(), f.Fields(0.5, 5.0, 1), f.Block(); }},
    {"counterbore", 8, 3, [](ToolFile& f) { f.Units(), f.Block(); }},
    {"countersink", 9, 4,
     [](ToolFile& f) { f.Units(), f.Fields(0.0, 0, 90.0), f.Field(1.0, f.Since(2207)), f.Block(); }},
    {"end mill", 10, 8, [](ToolFile& f) { f.Units(), f.Block(); }},
    {"ball mill", 11, 14, [](ToolFile& f) { f.Units(), f.Block(); }},
    {"chamfer mill", 12, 2, [](ToolFile& f) { f.Units(), f.Fields(0.5, 1, 45.0, 20.0), f.Block(); }},
    {"face mill", 13, 9, [](ToolFile& f) { f.Units(), f.Fields(0.5, 14.0, 45.0, 1), f.Block(); }},
    {"slot mill", 14, 13,
     [](ToolFile& f) { f.Units(), f.Double(0.5), f.Field(0.75, f.Since(2119)), f.Field(1), f.Block(); }},
    {"radius mill", 15, 11, [](ToolFile& f) { f.Units(), f.Double(2), f.Block(); }},
    {"dovetail", 16, 6, [](ToolFile& f) { f.Units(), f.Fields(0.5, 10.0, 1), f.Block(30, 20, 40, 20); }},
    {"taper mill", 17, 16, [](ToolFile& f) { f.Units(), f.Fields(0.5, 5.0, 1), f.Block(); }},
    {"lollipop", 18, 10, [](ToolFile& f) { f.Units(), f.Field(8.0, 155), f.Block(); }},
    {"bull mill", 19, 1, [](ToolFile& f) { f.Units(), f.Double(2), f.Block(); }},
    {"barrel mill", 20, 20,
     [](ToolFile& f) {
       // Only versions 741 to 753 have the seven extra values, three doubles and four integers,
       // before the block.
       f.Units(), f.Fields(10.0, 0.1, 12.0);
       if (f.GetVersion() >= 741 && f.GetVersion() < 754) f.Fields(1.0, 2, 3, 4, 5.0, 6, 7.0);
       f.Block(20, 18, 30, 10, 18);
     }},
    {"convex tip mill", 21, 21,
     [](ToolFile& f) { f.Units(), f.Fields(1.0, 10.0), f.Field(0.5, 287), f.Block(); }},
    {"triangle insert", 22, 26, TypeInsert<0, 595>},
    {"diamond insert", 23, 27, [](ToolFile& f) { TypeInsert<1>(f), f.Field(55.0, f.Since(601)); }},
    {"parallelogram insert", 24, 28,
     [](ToolFile& f) {
       if (f.GetFormat().IsFrom(601)) f.InsertBlock(2), f.Fields(0.5, 55.0, 6.0, 12.0);
     }},
    {"square insert", 25, 29, TypeInsert<3>},
    {"pentagonal insert", 26, 30, TypeInsert<5>},
    {"round insert", 27, 31,
     [](ToolFile& f) {
       if (f.GetFormat().IsFrom(601)) f.InsertBlock(6), f.Double(10);
     }},
    {"octagonal insert", 28, 32, TypeInsert<4>},
    {"hexagonal insert", 29, 33, TypeInsert<7>},
    {"generic revolved tool", 30, 22,
     [](ToolFile& f) {
       // Below version 260 two parts, arbor and holder simply follow each other. Later a count
       // comes first and an integer precedes each part. Arbor and holder stay up to 2065 and the
       // text starts at 1031, so versions between have both.
       f.Units();
       if (f.GetVersion() < 260) return f.Part(), f.Part(), f.Arbor(), f.Holder();
       f.Size(2);
       f.Field(1), f.Part(), f.Field(0), f.Part();
       if (f.GetVersion() < 2066) f.Arbor(), f.Holder();
       f.Text(u"step", 1031);
     }},
    {"groove insert", 31, 34,
     [](ToolFile& f) {
       if (f.GetFormat().IsFrom(601)) {
         f.InsertBlock(8), f.Fields(0, 0.2, 12.0, 2.0, 5.0, 10.0, 0.0);
       }
     }},
    {"generic extruded tool", 40, 19,
     [](ToolFile& f) {
       f.Units(), f.Part();
       // 921 is tested by itself because it has these fields like 745 to 899, while 900 to 920
       // don't.
       const bool hasArbor = f.GetVersion() == 921 || (f.GetVersion() >= 745 && f.GetVersion() < 900);
       if (hasArbor) f.Units(), f.Field(0), f.Curve(Contour());
       f.Holder();
     }},
    {"wire", 41, 23,
     [](ToolFile& f) {
       f.Units();
       // Floats take four bytes in any widths, whereas doubles take eight, or four in compact
       // files.
       f.GetVersion() < 1026 ? f.Fields(0.25f, 100.0f) : f.Fields(0.25, 100.0);
       f.Field(char{1}, f.Since(599));
     }},
    {"generic saw", 42, 24,
     [](ToolFile& f) {
       // Below version 424 not even units are typed.
       if (f.GetVersion() >= 424) f.Units(), f.Double(5), f.Holder();
     }},
    {"chain saw", 43, 25,
     [](ToolFile& f) {
       f.Units();
       if (f.GetVersion() >= 423) f.Fields(20.0, 0, 1, 100.0, 5.0, 500.0, 300.0, 80.0), f.Holder();
     }},
    {"generic tool", 45, -1,
     [](ToolFile& f) {
       f.Units();
       // Four counts that add up to the one part after them. The 16 doubles are a four by four
       // identity matrix: i % 5 is 0 for 0, 5, 10 and 15.
       for (const int count : {0, 0, 1, 0}) f.Size(count);
       f.Part();
       for (int i = 0; i < 16; ++i) f.Double(i % 5 == 0 ? 1 : 0);
     }},
    {"advanced barrel mill", 46, 35,
     [](ToolFile& f) {
       f.Units();
       f.Fields(12.0, 0.1, 13.4225, 10.0, 1, 8.2532, -2.0);
       // Gives 10, 8.2532 and -2 from the line before once more, the middle one with more digits,
       // each with its own units and a 0.
       for (const double value : {10.0, 8.253205655191037, -2.0}) f.Units(), f.Fields(0, value);
       f.Block(20, 18, 30, 10, 18);
     }},
    {"diamond tool", 47, -1,
     [](ToolFile& f) {
       if (!f.GetFormat().IsFrom(877)) return;
       f.Units(), f.Fields(0.5, 60.0, 0, 25.0, -15.0, 0, 4.0, 2.0, 1.0), f.Holder(), f.Arbor();
     }},
    {"speed shape tool", 48, -1,
     [](ToolFile& f) {
       if (!f.GetFormat().IsFrom(877)) return;
       f.Units(), f.Fields(1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0), f.Field(8.0, 1073), f.Holder(), f.Arbor();
     }},
    {"contour turning tool", 49, -1,
     [](ToolFile& f) {
       if (!f.GetFormat().IsFrom(915)) return;
       f.Curve(Contour(PolyLine{{0, 0}, {5, 0}, {5, 5}, {0, 0}})), f.Double(3);
       if (f.GetVersion() >= 919) f.Units(), f.Field(5), f.Curve(Contour()), f.Fields(10.0, 1, 0);
     }},
    {"tangent barrel mill", 50, 36,
     [](ToolFile& f) { f.Units(), f.Fields(20.0, 12.0, 0.1), f.Block(20, 15, 30, 20, 15); }},
    {"lens barrel mill", 51, 37, [](ToolFile& f) { f.Units(), f.Fields(10.0, 1.0), f.Block(); }},
    {"taper barrel mill", 52, 38,
     [](ToolFile& f) {
       if (!f.GetFormat().IsFrom(1119)) return;
       f.Units(), f.Fields(20.0, 4.0, 500.0, 8.0), f.Field(0.5, 2031), f.Block(16, 29, 30, 16, 29);
     }},
    {"section barrel mill", 53, 39,
     [](ToolFile& f) {
       if (!f.GetFormat().IsFrom(2085)) return;
       f.Units(), f.Fields(16.0, 0.8, 20.0, 0.8, 7.25), f.Block(20, 9.5, 60, 16, 60);
     }},
    {"double-profile barrel mill", 54, 40,
     [](ToolFile& f) {
       if (!f.GetFormat().IsFrom(2085)) return;
       f.Units(), f.Fields(20.0, 1.9, 20.0);
       f.Field(20.0, 2196), f.Field(0.0, 2196), f.Field(char{0}, 2196);
       f.Block(20, 10, 60, 20, 60);
     }},
    {"pot grinder", 55, 41,
     [](ToolFile& f) {
       if (f.GetFormat().IsFrom(2195))
         f.Units(), f.Fields(20.0, 5.0, 25.0, 2.0), f.Block(350, 125, 125, 350, 125);
     }},
    {"thread tap", 56, -1,
     [](ToolFile& f) {
       if (f.GetFormat().IsFrom(2213)) f.Units(), f.Double(1.5), f.Block();
     }},
    {"conical barrel mill", 57, 43,
     [](ToolFile& f) { f.Units(), f.Fields(8.0, 12.0, 0.1, 10.0), f.Block(20, 15, 30, 20, 15); }},
};

// The code comes first, then the body. A type that returns early leaves the code alone, so the
// result is never empty.
inline std::string Describe(const Layout& layout, const krBinaryFormat& format) {
  ToolFile file(format);
  file.Code(layout.code, layout.oldCode);
  layout.type(file);
  return file.GetBytes();
}

}  // namespace cadcam::test
