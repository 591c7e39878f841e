/*
 * Checks that tool records of old and present versions turn into the right tools. Old records are
 * put together with Describe, OldFile and ToolFile, present ones with WriteTool, and every BITools
 * test reads them through ReadTool. Many tests write the tool they have read once more and compare
 * the bytes, which spares them a comparison field by field. Others look at values the reader fills
 * in or repairs, and at records it must refuse. The last test reads whole sets of tools and meshes
 * and has a reader of its own.
 */
#include "cadcam/binary/krbicadcamtypes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "cadcam/binary/krbotools.h"
#include "cadcam/binary/tests/toolrecords.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/toolparts/krgenericextrudedtool.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krgenerictool.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/krspeedshapetool.h"
#include "cadcam/tools/krwiretool.h"
#include "cadcam/tools/tests/everytool.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "cadcam/toolshape/tests/randomtools.h"
#include "cadcam/turningtools/krturningtools.h"

namespace cadcam {
namespace {

using namespace test;

// When the reader changes a value and goes on, the change shows up in lostData. A record it
// refuses raises an exception instead, and then there is no Result at all.
struct Result {
  Tool tool;
  std::vector<misc::krBILostData> lostData;
  size_t rest;  // unread bytes
};

// Each call has its own stream and its own list of lost data, so nothing carries over from one
// record to the next. Exceptions of the reader go on to the caller, and several tests rely on
// that.
Result ReadTool(const std::string& bytes, const krBinaryFormat& format) {
  misc::krMemoryIOStream stream;
  stream.Write(bytes.data(), bytes.size());
  stream.SetReadPosition(0);
  Result result;
  krBITools(stream, format, result.lostData) >> result.tool;
  result.rest = stream.GetSize() - stream.GetReadPosition();
  return result;
}

// Just below and at every version that changed a layout.
TEST(BITools, ReadsEveryRecordOfEveryVersion) {
  // These four are taken as they are, while each number of the loop below brings its predecessor
  // along: 22 adds 21 and 22. Neighbours such as 130 and 131 put 130 in twice, which does no harm.
  std::vector<uint32_t> versions{3, 921, 922, 2242};
  for (const uint32_t first :
       {22,  23,  25,  33,  49,   61,   130,  131,  154,  155,  260,  287,  302,  365,  423,  424, 552, 595,
        599, 601, 648, 698, 717,  729,  741,  745,  747,  754,  789,  823,  832,  836,  840,  877, 881, 900,
        914, 915, 916, 919, 1026, 1031, 1073, 1119, 2031, 2066, 2085, 2119, 2195, 2196, 2207, 2213}) {
    versions.insert(versions.end(), {first - 1, first});
  }
  for (const Layout& layout : kLayouts) {
    for (const uint32_t version : versions) {
      // Of the two versions added for each number one is even and one is odd, so both widths get
      // their turn around each change: 21 is read with narrow characters and sizes, 22 with wide
      // ones.
      const bool isWide = version % 2 == 0;
      const krBinaryFormat format{version, {.twoByteCharacters = isWide, .eightByteSizes = isWide}};
      // A negative old code marks a tool that has no record before version 698.
      if (layout.oldCode < 0 && !format.IsFrom(698)) continue;
      SCOPED_TRACE(std::string(layout.name) + " of version " + std::to_string(version));
      const std::string bytes = Describe(layout, format);
      try {
        // The eight extra bytes show whether the reader stops exactly at the end of the record. If
        // it takes too much, fewer than 8 are left; if it skips a field, more are.
        const Result result = ReadTool(bytes + "12345678", format);
        EXPECT_TRUE(result.tool);
        EXPECT_EQ(result.rest, 8);
      } catch (const misc::krException& exception) {
        // Caught here so that the loop goes on and one run names every layout and version that
        // fails.
        ADD_FAILURE() << misc::ToNarrowString(exception.GetMessageWithHistory());
      }
    }
  }
}

// The length is passed along because the bytes contain zeros, at which a plain C string would end.
std::string WriteTool(const krTool& tool, bool compact) {
  misc::krMemoryIOStream stream;
  krBOTools(stream, compact) << tool;
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

TEST(BITools, GivesBackWhatWasWritten) {
  for (const Tool& tool : test::MakeEveryTool()) {
    SCOPED_TRACE(typeid(*tool).name());
    for (const bool compact : {false, true}) {
      const std::string bytes = WriteTool(*tool, compact);
      // The record itself does not say how wide its numbers are, so the format has to repeat the
      // choice made in WriteTool.
      const Result result = ReadTool(bytes + "12345678", {.widths = {.compact = compact}});
      EXPECT_EQ(result.rest, 8);
      EXPECT_EQ(typeid(*result.tool), typeid(*tool));
      // Equal bytes cover every field the writer puts out, without this test having to know the
      // fields of each class.
      EXPECT_EQ(WriteTool(*result.tool, compact), bytes);
    }
  }
}

// Hosts ask for both by name, also after a job was saved and opened.
TEST(BITools, StacksOfPartsKeepTheirHolderAndArbor) {
  const krGenericRevolvedTool tool = test::MakeGenericRevolvedTool();
  const Tool read = ReadTool(WriteTool(tool, false), {}).tool;
  // The upper corner of the box holds both the radius and the top, so a part that was mixed up
  // with another or moved along the axis is noticed.
  const auto getTop = [](const krToolPartDefinition& part) {
    return part.GetSolidDefinition().GetBoundingBox().max;
  };
  EXPECT_EQ(getTop(read->GetHolder()), getTop(tool.GetHolder()));
  EXPECT_EQ(getTop(read->GetArbor()), getTop(tool.GetArbor()));
  EXPECT_EQ(read->GetOverallLength(), tool.GetOverallLength());

  // A list may also end with parts that no tool takes as its holder and arbor.
  krGenericRevolvedTool::Parts parts = tool.GetPartsContainer().GetParts();
  // The outline runs from x = -5 to x = 5 and so crosses the axis of revolution at x = 0. Only the
  // bytes are compared afterwards, since such a part cannot be asked for as the holder.
  parts.back() = misc::MakeAutoPointer<krHolderDefinition>(
      krRevolvedSolidDefinition(kr2dPolyLine<double>({{-5, 0}, {5, 20}}), kMetric));
  const std::string bytes = WriteTool(krGenericRevolvedTool(parts, kMetric), false);
  EXPECT_EQ(WriteTool(*ReadTool(bytes, {}).tool, false), bytes);
}

// Tools of whole and half millimetres, where many lengths are equal and arcs just fit. Rounding in other
// units must not make them illegal.
TEST(BITools, ReadsBarrelsInOtherUnits) {
  using misc::MakeAutoPointer;
  using Advanced = krBarrelAdvancedMill;
  constexpr auto kMetric = measures::krUnitsFactory::Metric, kInch = measures::krUnitsFactory::Inch;
  // The fixed seed gives the same tools in every run, so the round number in a failure message is
  // enough to find the tool again.
  std::mt19937 random(1);
  // Yields multiples of 0.5 below count / 2: pick(40) goes from 0 to 19.5. Zero is among them, and
  // many combinations therefore make no tool.
  const auto pick = [&](int count) { return 0.5 * static_cast<double>(random() % count); };
  const auto make = [&](int kind) -> Tool {
    // The draws stand in declarations and in braces, where C++ fixes their order from left to
    // right. An added or moved call of pick changes all tools that come after it.
    const double diameter = pick(40), flutes = pick(60), R = pick(80), corner = pick(10);
    const krTypedRevolvedTool::Dimensions dimensions{kMetric,
                                                     diameter,
                                                     flutes,
                                                     flutes + pick(40),
                                                     krHolderDefinition(kMetric),
                                                     krArborDefinition(kMetric)};
    switch (kind) {
      case 0:
        return MakeAutoPointer<krBarrelMill>(dimensions, krBarrelMill::Shape{diameter, corner, R});
      case 1:
        return MakeAutoPointer<krBarrelDProfMill>(
            dimensions, krBarrelDProfMill::Shape{R, pick(20), pick(80), corner, diameter + pick(4)});
      case 2:
        return MakeAutoPointer<krBarrelTaperMill>(
            dimensions, krBarrelTaperMill::Shape{2 * R, corner, 10 * pick(100), pick(20), pick(10)});
      default:
        // The flutes end where the barrel is widest.
        return MakeAutoPointer<Advanced>(
            dimensions,
            Advanced::Shape{R,
                            corner,
                            krCornerRadiusType::Corner,
                            {Advanced::FluteHeightDefinition::UpperDiameter, diameter, kMetric},
                            {Advanced::AxialPositionDefinition::AxialDistance, flutes, kMetric},
                            {Advanced::RadialPositionDefinition::MaximumDiameter, diameter, kMetric}});
    }
  };
  // Counts the legal tools of each kind, for the check at the end.
  int counts[4] = {};
  for (int round = 0; round < 40000; ++round) {
    Tool tool;
    try {
      tool = make(round % 4);
    } catch (const misc::krException&) {
      continue;  // values of no tool
    }
    ++counts[round % 4];
    // The order matters: the tool starts in millimetres, goes to inches and comes back, so the
    // second pass reads values that have been rounded twice and may differ from the ones drawn.
    for (const auto units : {kInch, kMetric}) {
      tool->ChangeUnits(units);
      try {
        // The tool that comes back is dropped; the test is only that the reader raises nothing.
        ReadTool(WriteTool(*tool, false), {});
      } catch (const misc::krException& exception) {
        // FAIL leaves the test at once, so only the first tool that is refused gets reported.
        FAIL() << round << misc::ToNarrowString(exception.GetMessageWithHistory());
      }
    }
  }
  // Each kind has 40000 / 4 = 10000 tries. Without a lower limit the test would still pass if
  // nearly all of them were thrown away as illegal.
  for (const int count : counts) EXPECT_GT(count, 500);
}

// The paths of a job depend on every bit of its tool.
TEST(BITools, ConvertedToolsKeepTheirShapeToTheLastBit) {
  // Turns the outline into points, so that two tools can be compared by the shape that results and
  // not by the values they were made from.
  const auto getProfile = [](const krTool& tool) {
    return kr2dGeometryPolygonizer<double>::Polygonize(
               *krToolProfileContourExtractor::GetContour(tool, ShoulderParts), 0.01)
        .GetPoints();
  };
  RandomTools random(5);
  for (int i = 0; i < 10 * RandomTools::kKinds; ++i) {
    const Tool tool = random.Make(i);
    SCOPED_TRACE(typeid(*tool).name());
    for (const auto units : {measures::krUnitsFactory::Inch, measures::krUnitsFactory::Metric}) {
      tool->ChangeUnits(units);
      // Both sides have been converted: the tool read is compared with the one in memory after the
      // same ChangeUnits, not with the tool before it. There is no tolerance.
      ASSERT_EQ(getProfile(*ReadTool(WriteTool(*tool, false), {}).tool), getProfile(*tool)) << i;
    }
  }
}

// Files may mark the definitions of a profile with other units: their values are the tool's all the same.
TEST(BITools, ReadsProfileDefinitionsInTheUnitsOfTheTool) {
  // A default mill is enough here, as its three definitions only have to be found in the bytes.
  const krBarrelAdvancedMill mill;
  const std::string bytes = WriteTool(mill, false);
  std::string marked = bytes;
  for (const krBarrelAdvancedMill::ProfileDefinition* definition :
       std::initializer_list<const krBarrelAdvancedMill::ProfileDefinition*>{
           &mill.GetFluteHeightDefinition(), &mill.GetAxialPositionDefinition(),
           &mill.GetRadialPositionDefinition()}) {
    // Units, type and value stand one after the other.
    const uint32_t start[] = {measures::krUnitsFactory::Metric, definition->GetType()};
    const double value = definition->GetValue();
    std::string record(reinterpret_cast<const char*>(start), sizeof start);
    record.append(reinterpret_cast<const char*>(&value), sizeof value);
    // The search goes through the untouched bytes, so marks set in earlier rounds cannot hide a
    // definition.
    const size_t place = bytes.find(record);
    ASSERT_NE(place, bytes.npos);
    // Changes the lowest byte of the units and nothing else; the value after it stays in
    // millimetres.
    marked[place] = measures::krUnitsFactory::Inch;
  }
  // Equal to the unmarked bytes only if the reader neither converts the values nor keeps the other
  // units.
  EXPECT_EQ(WriteTool(*ReadTool(marked, {}).tool, false), bytes);
}

// The name must be in kLayouts, exactly as spelled there, because the result of the search is
// dereferenced directly.
const Layout& FindLayout(std::string_view name) {
  return *std::find_if(std::begin(kLayouts), std::end(kLayouts),
                       [&](const Layout& layout) { return layout.name == name; });
}

TEST(BITools, DamagedRecordsRaise) {
  // Two versions from before 698, where the old codes apply, and one from after it.
  for (const uint32_t version : {60u, 500u, 2242u}) {
    const krBinaryFormat format{.version = version};
    for (const Layout& layout : kLayouts) {
      if (layout.oldCode < 0 && !format.IsFrom(698)) continue;
      const std::string bytes = Describe(layout, format);
      // Tries every cut from no bytes at all to one byte short of the whole record, so the end
      // falls inside every field once.
      for (size_t size = 0; size < bytes.size(); ++size) {
        EXPECT_THROW(ReadTool(bytes.substr(0, size), format), misc::krException)
            << layout.name << " " << size;
      }
    }
  }
}

TEST(BITools, RefusesUnknownCodes) {
  const auto read = [](int32_t code, uint32_t version) {
    // The file holds the code and nothing behind it.
    OldFile file({.version = version});
    file.Field(code);
    return ReadTool(file.GetBytes(), file.GetFormat()).tool;
  };
  // A code can be unknown in one version only: 42 is a tool in present files but must be refused
  // in version 697.
  const std::pair<int32_t, uint32_t> unknown[] = {{0, 698},  {32, 698}, {44, 2242}, {58, 2242},
                                                  {-1, 698}, {42, 697}, {44, 697},  {9999, 698}};
  for (const auto& [code, version] : unknown) {
    try {
      read(code, version);
      ADD_FAILURE() << code;
    } catch (const krcadcamException& exception) {
      // The number of the error matters, because a known code would raise as well, for want of the
      // bytes that should follow it.
      EXPECT_EQ(exception.GetErrorCode(), 2339) << code;
    }
  }
  // Versions that are too low or newer than the program are refused whatever the code is.
  for (const uint32_t version : {0u, 2u, misc::krBinaryVersion::Current + 1, 999999u}) {
    EXPECT_THROW(read(9999, version), krcadcamException) << version;
  }
  // In these two versions 9999 stands for no tool and gives an empty pointer, while the list above
  // has it refused in version 698.
  EXPECT_FALSE(read(9999, 697));
  EXPECT_FALSE(read(9999, 921));
}

// Values that old files lack or have wrong.
TEST(BITools, CompletesOldTools) {
  // Types a record by hand: the code, then whatever the given function adds. The calls in those
  // functions are joined by commas, which run from left to right, so they stand in the order of
  // the bytes.
  const auto read = [](uint32_t version, int32_t code, Type type) {
    ToolFile file({.version = version});
    file.Field(code);
    type(file);
    return ReadTool(file.GetBytes(), file.GetFormat());
  };
  const auto readUsual = [](uint32_t version, std::string_view name) {
    const krBinaryFormat format{.version = version};
    return ReadTool(Describe(FindLayout(name), format), format).tool;
  };
  using Codes = std::vector<int32_t>;
  // The codes are compared in the order in which the reader noted them, so Codes{19, 20} also
  // fixes which one comes first.
  const auto codesOf = [](const Result& result) {
    Codes codes;
    for (const auto& lost : result.lostData) codes.push_back(lost.code);
    return codes;
  };

  const Result taper =
      read(32, 16, [](ToolFile& f) { f.Units(), f.Fields(3.0, 5.0, 1), f.Block(4, 20, 40, 4, 20); });
  // The result is twice the 3.0 at the front of the record; the block begins with 4.
  EXPECT_EQ(dynamic_cast<const krTaperMill&>(*taper.tool).GetToolDiameter(), 6);
  EXPECT_EQ(codesOf(taper), Codes{4});
  // An outside diameter of 0 is not kept; the tool comes back with 10 and a note of the change.
  const Result neck = read(301, 10, [](ToolFile& f) { f.Units(), f.Double(0), f.Block(); });
  EXPECT_EQ(dynamic_cast<const krLolMill&>(*neck.tool).GetOutsideDiameter(), 10);
  EXPECT_EQ(codesOf(neck), Codes{21});
  // The 8 in front of the block wins over the 6 inside it.
  const Result shank = read(301, 10, [](ToolFile& f) { f.Units(), f.Double(8), f.Block(10, 4, 40, 6, 20); });
  EXPECT_EQ(dynamic_cast<const krLolMill&>(*shank.tool).GetShoulderDefinitionExtender().GetShoulderDiameter(),
            8);
  EXPECT_EQ(codesOf(shank), (Codes{19, 20}));
  // The block has 4 and 4.5 where the tool must have at least 5, half of its diameter of 10, so
  // both lengths are raised.
  const Result ball = read(301, 10, [](ToolFile& f) { f.Units(), f.Double(8), f.Block(10, 4, 40, 6, 4.5); });
  EXPECT_EQ(ball.tool->GetFluteLength(), 5);
  EXPECT_EQ(
      dynamic_cast<const krLolMill&>(*ball.tool).GetShoulderDefinitionExtender().GetShoulderBaseLength(), 5);

  // The versions from here on come just before a change of layout: 728 before 729, 2118 before
  // 2119, 1072 before 1073, 598 before 599 and 921 before 922.
  const auto drill = readUsual(728, "centre drill");
  // A third has no exact binary form, hence the tolerance.
  EXPECT_NEAR(dynamic_cast<const krCtrDrill&>(*drill).GetTipDiameter(), 20.0 / 3, 1e-12);
  EXPECT_EQ(dynamic_cast<const krCtrDrill&>(*drill).GetTipLength(), 5);
  EXPECT_EQ(dynamic_cast<const krSlotMill&>(*readUsual(2118, "slot mill")).GetUpperCornerRadius(), 0.5);
  EXPECT_EQ(dynamic_cast<const krSpeedShapeTool&>(*readUsual(1072, "speed shape tool")).GetShape().depth,
            2.2);
  EXPECT_TRUE(dynamic_cast<const krWireTool&>(*readUsual(598, "wire")).IsInfinite());
  EXPECT_EQ(dynamic_cast<const krGenericTool&>(*readUsual(921, "generic extruded tool")).GetArbors().size(),
            1);
}

// An arbor or holder whose outline crosses itself becomes an empty one; later files hold none.
TEST(BITools, RepairsOldOutlines) {
  // Only the outline of the arbor varies; the holder and the other values stay the same, so a
  // different result comes from the outline or the version.
  const auto read = [](uint32_t version, const PolyLine& outline) {
    ToolFile file({.version = version});
    file.Field(8);
    file.Units();
    file.Fields(10.0, 20.0, 40.0);
    file.Units(), file.Field(0), file.Curve(Contour(outline));
    file.Holder(), file.Units(), file.Fields(10.0, 20.0);
    return ReadTool(file.GetBytes(), file.GetFormat());
  };
  const auto getLength = [](const Result& result) {
    const auto& solid = result.tool->GetArbor().GetSolidDefinition();
    return ExtractSolid<krRevolvedSolidDefinition>(solid).GetProfile().GetLength();
  };
  // The line from (1, 0) to (5, 10) meets the one from (1, 10) to (5, 0) at (3, 5).
  const PolyLine crossing{{1, 0}, {5, 10}, {1, 10}, {5, 0}, {5, -5}};
  const Result result = read(364, crossing);
  ASSERT_EQ(result.lostData.size(), 1);
  EXPECT_EQ(result.lostData[0].code, 28);
  EXPECT_EQ(getLength(result), 0);
  // One version later the same outline is an error and no longer repaired.
  EXPECT_THROW(read(365, crossing), misc::krException);

  // No lines cross here. The check fixes that version 364 yields the shorter profile, but neither
  // of the two lengths.
  const PolyLine closed{{5, 0}, {3, 0}, {3, 10}, {4, 10}};
  EXPECT_LT(getLength(read(364, closed)), getLength(read(365, closed)));
}

// Their meshes have the units of the tool, which is in inches.
TEST(BITools, ReadsMeshesWithoutUnits) {
  ToolFile file({.version = krBIHelper::kFirstWithMeshUnits - 12});
  // The tool comes in inches and its arbor goes before the holder; the mesh that follows belongs
  // to the holder.
  file.Field(8), file.Units(), file.Fields(0.5, 1.0, 2.0), file.Arbor();
  file.Units(), file.Field(2), file.Size(1);
  // The corners are (0, 0, 0), (1, 0, 0) and (0, 0, 3), so the height is 3 and the normal points
  // along -y.
  file.Fields(0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0, 0.0, 3.0, 0.0, -1.0, 0.0);  // corners and normal
  const Result result = ReadTool(file.GetBytes(), file.GetFormat());
  EXPECT_EQ(result.rest, 0);
  EXPECT_EQ(result.tool->GetHolder().GetSolidDefinition().GetHeight(), 3);
  result.tool->ChangeUnits(measures::krUnitsFactory::Metric);
  // 3 inches are 3 * 25.4 = 76.2 mm. A mesh taken for millimetres would stay at 3.
  EXPECT_NEAR(result.tool->GetHolder().GetSolidDefinition().GetHeight(), 76.2, 1e-9);
}

TEST(BICadcamTypes, ReadsToolMeshSets) {
  const auto type = [](ToolFile& file, const char* tool) {
    const Layout& layout = FindLayout(tool);
    file.Code(layout.code, layout.oldCode);
    layout.type(file);
  };
  // With one triangle in inches, which old files hold in double precision.
  const auto typeRest = [](ToolFile& file) {
    file.Text(u"first", 151);
    file.Fields(7, 0.01);
    file.Text(u"second");
    file.Size(1), file.Field(5);
    // Version 789 is the border between coordinates in double and in single precision; one more
    // field changes with it.
    const bool isOld = file.GetVersion() < 789;
    // The two calls may return different types, and the casts to void let them stand in one
    // conditional expression.
    isOld ? void(file.Field(ToolFile::kInch)) : void(file.Size(9));
    const auto typeFloats = [&](std::initializer_list<float> values) {
      for (const float value : values) isOld ? void(file.Double(value)) : void(file.Field(value));
    };
    file.Field(ToolFile::kInch);
    file.Size(3), typeFloats({1, 2, 3, 4, 2, 3, 1, 5, 3});
    file.Size(1);
    // The corners start with 1 and not with 0, so checkMesh can tell by vertices[2] being 0 that
    // their order was kept.
    for (const int vertex : {1, 2, 0}) file.Size(vertex);
    typeFloats({0, 0, 1});
    for (const int normal : {0, -1, 0}) file.Field(normal, 961);
    file.Size(1, 961);
    // The list of one normal announced just before needs its three numbers, and both belong only
    // to versions from 961 on.
    if (file.Has(961)) typeFloats({0, 1, 0});
    file.Field(char{1}, 1061);
  };
  const auto checkMesh = [](const krToolMeshSet& set) {
    ASSERT_EQ(set.meshes.size(), 1);
    const krTMesh<float>& mesh = *set.meshes.at(5);
    EXPECT_EQ(mesh.GetUnits(), measures::krUnitsFactory::Inch);
    EXPECT_EQ(mesh.GetPoints(), (std::vector<krTPoint3d<float>>{{1, 2, 3}, {4, 2, 3}, {1, 5, 3}}));
    ASSERT_EQ(mesh.GetNumberOfTriangles(), 1);
    EXPECT_EQ(mesh.GetTriangles()[0].vertices[2], 0);
  };
  const auto read = [](const ToolFile& file) {
    misc::krMemoryIOStream stream;
    stream.Write(file.GetBytes().data(), file.GetBytes().size());
    stream.SetReadPosition(0);
    std::vector<misc::krBILostData> lostData;
    krToolMeshSet set;
    krBICadcamTypes2(stream, file.GetFormat(), lostData) >> set;
    // Nothing follows the set, so the reader has to arrive exactly at the end.
    EXPECT_EQ(stream.GetReadPosition(), stream.GetSize());
    return set;
  };
  ToolFile today;
  // Three tools are announced. The drill has 2 numbers, 1 and 2, and the wire has 1 number, 3,
  // which makes up the three.
  today.Fields(3, 2, 1, 2), type(today, "drill"), today.Fields(1, 3), type(today, "wire"), typeRest(today);
  const krToolMeshSet set = read(today);
  ASSERT_EQ(set.tools.size(), 3);
  // A tool with two numbers is one object under both, not two equal ones.
  EXPECT_EQ(set.tools.at(1).Get(), set.tools.at(2).Get());
  EXPECT_TRUE(dynamic_cast<const krWireTool*>(set.tools.at(3).Get()));
  EXPECT_EQ(set.secondText, misc::krstring(L"second"));
  EXPECT_EQ(set.number, 7);
  EXPECT_TRUE(set.flag);
  checkMesh(set);

  // One tool, and that in its generic form.
  for (const uint32_t version : {700u, 2015u}) {
    ToolFile old({.version = version});
    type(old, "triangle insert"), typeRest(old);
    const krToolMeshSet oldSet = read(old);
    EXPECT_TRUE(dynamic_cast<const krGenericExtrudedTool*>(oldSet.tools.at(0).Get()));
    checkMesh(oldSet);
  }

  ToolFile endless;
  // One tool is announced, but the first group has 0 numbers. Such groups never bring the count up
  // to 1, so the reader has to raise.
  endless.Fields(1, 0);
  EXPECT_THROW(read(endless), misc::krException);
}

}  // namespace
}  // namespace cadcam
