/*
 * Checks the binary form of whole toolpaths against bytes typed field by field. Write and Read go
 * through krBOCadcamTypes and krBICadcamTypes2, and Read also fails when the reader stops too
 * early or too late. MakeToolPath builds in memory what TypeToolPath types as bytes, so a change
 * to one has to be followed in the other. Old layouts are read, written again and compared with
 * the bytes of today. The remaining tests cover limits of the compact form, refused codes, unknown
 * attributes, markers, reports and damaged input.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <random>

#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/krbocadcamtypes.h"
#include "cadcam/binary/readbinarytoolpath.h"
#include "cadcam/binary/tests/toolpathrecord.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using misc::krAutoPointer;
using misc::MakeAutoPointer;
using namespace test;
using Units = measures::krUnitsFactory;
using Vector = krCNCMove::Vector;

std::string Write(const krToolPath& toolPath, bool compact = false) {
  misc::krMemoryIOStream stream;
  krBOCadcamTypes writer(stream, compact);
  writer << toolPath;
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

void ReadInto(krToolPath& toolPath, misc::krMemoryIOStream& stream, const krBinaryFormat& format) {
  stream.SetReadPosition(0);
  std::vector<misc::krBILostData> lostData;
  krBICadcamTypes2 reader(stream, format, lostData);
  reader >> toolPath;
}

// Also checks that the reader takes exactly these bytes.
krToolPath Read(const std::string& bytes, const krBinaryFormat& format = {}) {
  // Eight different bytes stand behind the toolpath. The read below returns them unchanged only if
  // the reader stopped exactly at the end.
  constexpr uint64_t kBehind = 0x1122334455667788;
  misc::krMemoryIOStream stream;
  stream.Write(bytes.data(), bytes.size());
  stream.Write(&kBehind, sizeof kBehind);
  krToolPath toolPath(Units::Metric);
  ReadInto(toolPath, stream, format);
  EXPECT_EQ(misc::krBIBasicTypes(stream).Read<uint64_t>(), kBehind);
  return toolPath;
}

krToolPath Read(const OldFile& file) {
  return Read(file.GetBytes(), file.GetFormat());
}

unsigned int CodeOf(const std::string& bytes, const krBinaryFormat& format = {}) {
  try {
    Read(bytes, format);
  } catch (const misc::krException& exception) {
    return exception.GetErrorCode();
  }
  // No exception came. 0 would not do, since it is the code of several refusals.
  return UINT32_MAX;
}

// The fields of a move follow from its number, each with a value of its own.
template <class Own>
krAutoPointer<Own> MakeMove(double n) {
  auto move = MakeAutoPointer<Own>();
  // For n = 1 the position is (1, 1.125, 1.25), the scalar 1.5, the flags 6 and the value 1.75.
  // Steps of an eighth are exact in binary, so comparisons need no tolerance.
  move->SetPosition({n, n + 0.125, n + 0.25});
  move->SetToolOrientation({0, 1, 0});
  move->SetMoveScalar(n + 0.5);
  move->SetMoveBoolean(true);
  move->SetMoveFlags(static_cast<uint32_t>(n) + 5);
  move->SetMoveValue(n + 0.75);
  return move;
}

template <class Own>
krAutoPointer<Own> MakeTouchingMove(double n) {
  auto move = MakeMove<Own>(n);
  // For n = 3 this gives the point (13, 14, 15), the normal (23, 24, 25) and the id 33, so an
  // exchange of fields would show.
  move->SetContactPoint({n + 10, n + 11, n + 12});
  move->SetContactNormal({n + 20, n + 21, n + 22});
  move->SetContactId(static_cast<uint64_t>(n) + 30);
  return move;
}

krMoveReports MakeReports() {
  // All twelve parts are set, so that each one gets written. The longer lists of flags form uneven
  // patterns, which makes a changed order visible.
  krMoveReports reports;
  reports.swarf = {{1, 2, 3}};
  reports.geodesic = {{4, 5}};
  reports.grinding = {6};
  reports.extrusion = {7};
  reports.engagement = {8};
  reports.drilling = {{true, false, true, true}};
  reports.welding = {9, {true, true, false, true, false, true, true, false}};
  reports.adaptiveRough.emplace().SetDirection(1);
  reports.layerTime = {false};
  reports.cutterRadiusCompensation = {11};
  reports.threadTapping = {{true, false, false, true, true}};
  reports.additiveFdm = {12, true};
  return reports;
}

// What TypeToolPath types.
krToolPath MakeToolPath() {
  auto contour = MakeAutoPointer<krTPContour>();
  contour->AddMove(MakeMove<kr3axMove>(1));
  contour->AddMove(MakeMove<kr5axMove>(2));
  contour->AddMove(MakeTouchingMove<kr5axMarkedMove>(3));
  auto last = MakeTouchingMove<kr6axMove>(4);
  last->SetSideAngle(0.375);
  contour->AddMove(last);
  contour->SetAttribute<9>(-5);
  contour->SetAttribute<28>(2.5);
  contour->SetAttribute<30>(6u);
  contour->SetAttribute<76>(true);

  auto link = MakeAutoPointer<krTPLink>();
  link->SetLinkValue(5);
  const krToolPath::Move moves[] = {MakeMove<kr3axMove>(5), MakeMove<kr3axMove>(6)};
  const geoDef::krTijkCoordSystem3d<double> frame({1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12});
  const geoDef::Helix3d helix({13, 14, 15}, frame);  // radius, sweep, rise
  link->GetChildren().push_back(
      MakeAutoPointer<krTPHelixFit>(MakeMove<kr3axMove>(7), helix, 0.25, 0.5, moves));

  krToolPath toolPath(Units::Inch);
  const auto addSection = [&](const krAutoPointer<krTPSection>& section, size_t emptySlices) {
    auto pass = MakeAutoPointer<krTPPass>();
    for (size_t i = 0; i < emptySlices; ++i) pass->GetChildren().push_back(MakeAutoPointer<krTPSlice>());
    pass->GetChildren().push_back(MakeAutoPointer<krTPSlice>());
    pass->GetChildren().back()->GetChildren().push_back(section);
    toolPath.GetChildren().push_back(pass);
  };
  addSection(contour, 0);
  addSection(link, 1);
  // Three markers share one move, a move inside the helix fit, while the report goes to the last
  // move of the contour.
  toolPath.AddGenericMarker(moves[0], {71, 72});
  toolPath.AddGenericMarker(moves[0], {73, 4});
  toolPath.AddGenericMarker(moves[0], {75, 1});
  toolPath.GetMoveReportsMapper().SetMoveReport(last, MakeReports());
  return toolPath;
}

TEST(krBinaryToolPath, WritesTheSpecifiedBytes) {
  // These are 17 bytes: units as 4 bytes with 1 for metric, a 4-byte count of passes, an 8-byte
  // count of markers and a flag byte for reports.
  EXPECT_EQ(Write(krToolPath(Units::Metric)), std::string("\1\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 17));
  EXPECT_EQ(Write(MakeToolPath()), TypeToolPath({}).GetBytes());
  const krBinaryFormat compact{.widths = {.compact = true}};
  EXPECT_EQ(Write(MakeToolPath(), true), TypeToolPath(compact).GetBytes());

  const auto sizeOf = [](const krToolPath::Move& move) {
    krToolPath toolPath(Units::Metric);
    toolPath.AddMove(move);
    return Write(toolPath).size();
  };
  // 49 bytes surround a single move: eight 4-byte fields from the units to the number of moves,
  // two 8-byte counts for attributes and markers, and the reports flag. A five-axis move has one
  // byte more than a three-axis one, a contact adds 24 + 24 + 8 = 56, and a side angle adds 8.
  EXPECT_EQ(sizeOf(MakeMove<kr3axMove>(1)), 49 + 73);
  EXPECT_EQ(sizeOf(MakeMove<kr5axMove>(1)), 49 + 74);
  EXPECT_EQ(sizeOf(MakeTouchingMove<kr5axMove>(1)), 49 + 130);
  EXPECT_EQ(sizeOf(MakeTouchingMove<kr6axMove>(1)), 49 + 138);
  EXPECT_THROW(sizeOf(MakeMove<krCNCMove>(1)), krcadcamException);
}

// Compact files count moves with 16 bits.
TEST(krBinaryToolPath, RefusesToWriteMoreMovesThanAFileCanCount) {
  krToolPath toolPath(Units::Metric);
  // 65535 is the largest 16-bit count, so one more move must be refused instead of wrapping the
  // count to 0.
  for (int i = 0; i < 65535; ++i) toolPath.AddMove(MakeMove<kr3axMove>(1));
  const krBinaryFormat format{.widths = {.compact = true}};
  EXPECT_EQ(Read(Write(toolPath, true), format).GetMovesCount(), 65535);
  toolPath.AddMove(MakeMove<kr3axMove>(1));
  EXPECT_THROW(Write(toolPath, true), misc::krException);
  EXPECT_EQ(Read(Write(toolPath)).GetMovesCount(), 65536);

  // Reports refer to moves by their numbers in the whole toolpath.
  krToolPath twice(Units::Metric);
  const krToolPath::Move last = MakeMove<kr3axMove>(1);
  // Each contour fits its own 16-bit count, with 65535 and 2 moves, but the last move has the
  // number 65536 in the whole toolpath. Without a report nothing stores that number, so the first
  // write succeeds.
  for (const int count : {65535, 1}) {
    auto contour = MakeAutoPointer<krTPContour>();
    for (int i = 0; i < count; ++i) contour->AddMove(MakeMove<kr3axMove>(1));
    if (count == 1) contour->AddMove(last);
    auto pass = MakeAutoPointer<krTPPass>();
    pass->GetChildren().push_back(MakeAutoPointer<krTPSlice>());
    pass->GetChildren().back()->GetChildren().push_back(contour);
    twice.GetChildren().push_back(pass);
  }
  EXPECT_EQ(Read(Write(twice, true), format).GetMovesCount(), 65537);
  twice.GetMoveReportsMapper().SetMoveReport(last, MakeReports());
  EXPECT_THROW(Write(twice, true), misc::krException);
}

TEST(krBinaryToolPath, ReadsEveryVersion) {
  for (uint32_t version = 32; version <= misc::krBinaryVersion::Current; ++version) {
    for (const bool eightByteSizes : {true, false}) {
      const OldFile file = TypeToolPath({.version = version, .widths = {.eightByteSizes = eightByteSizes}});
      ASSERT_EQ(Write(Read(file)), file.GetTodaysBytes()) << version;
    }
  }
  const OldFile compact = TypeToolPath({.widths = {.compact = true}});
  EXPECT_EQ(Write(Read(compact)), compact.GetTodaysBytes());
}

// What such files say of themselves in front of the toolpath depends on the version there.
TEST(krBinaryToolPath, ReadsFilesOfItsOwn) {
  // The same flag bytes differ in meaning: 0 and 1 go with two-byte characters at version 430 but
  // not at 500, and with eight-byte sizes at both. {0} is a string of one zero byte, not an empty
  // one.
  const struct {
    uint32_t version;
    std::string flags;
    bool twoByteCharacters, eightByteSizes;
  } headers[] = {{18, {}, false, false},
                 {50, {1}, true, false},
                 {430, {0, 1}, true, true},
                 {435, {0}, true, false},
                 {500, {0, 1}, false, true}};
  const auto read = [](const std::string& bytes) {
    misc::krMemoryIOStream stream;
    stream.Write(bytes.data(), bytes.size());
    stream.SetReadPosition(0);
    krToolPath toolPath(Units::Metric);
    ReadBinaryToolPath(stream, toolPath, true);
    EXPECT_EQ(stream.GetReadPosition(), stream.GetSize());
    return toolPath;
  };
  for (const auto& header : headers) {
    SCOPED_TRACE(header.version);
    // Only the widths are set here, so the toolpath is typed in the default version, and the
    // version of the header goes into the header alone.
    const krBinaryFormat format{
        .widths = {.twoByteCharacters = header.twoByteCharacters, .eightByteSizes = header.eightByteSizes}};
    const std::string version(reinterpret_cast<const char*>(&header.version), 4);
    EXPECT_EQ(Write(read("-SaT" + version + header.flags + TypeToolPath(format).GetBytes())),
              Write(MakeToolPath()));
  }
  EXPECT_THROW(read("-SAT123456"), krcadcamException);
}

// Up to version 31 a toolpath is a list of moves.
TEST(krBinaryToolPath, ReadsMovesOfTheFirstVersions) {
  const auto typeCommonFields = [](OldFile& file) { file.Fields(7.0, true, int32_t{99}, 8u); };
  // From version 5 on a 2 stands between the code and the 0. The fields of the move follow in this
  // order: position, common fields, orientation, a flag, contact point and contact normal.
  const auto typeFiveAxisMove = [&](OldFile& file, int32_t code) {
    file.Field(code);
    if (file.Has(5)) file.Field<int32_t>(2);
    file.Field<int32_t>(0);
    TypePoint(file, 4, 5, 6);
    typeCommonFields(file);
    TypePoint(file, 0, 1, 0);
    file.Field(true);
    TypePoint(file, 10, 11, 12);
    TypePoint(file, 13, 14, 15);
  };
  for (const uint32_t version : {3u, 4u, 5u, 6u}) {
    OldFile file({.version = version});
    file.Field(version < 5 ? 4u : 5u);
    file.Field<int32_t>(0);
    TypePoint(file, 1, 2, 3);
    for (const int32_t code : {1, 4, 3}) typeFiveAxisMove(file, code);
    if (version >= 5) {
      // Belongs to the six-axis move typed last, as its side angle, and so has to come directly
      // after it. The move with code 2 that follows is a three-axis one with the common fields.
      file.Field(0.5);
      file.Fields(int32_t{2}, int32_t{0});
      TypePoint(file, 1, 2, 3);
      typeCommonFields(file);
    }
    const krToolPath toolPath = Read(file);
    const std::vector<krToolPath::Move> moves(toolPath.begin(), toolPath.end());
    ASSERT_EQ(moves.size(), version < 5 ? 4 : 5);
    EXPECT_EQ(moves[0]->GetType(), krMoveType::ThreeAxis);
    EXPECT_EQ(moves[0]->GetPosition(), krCNCMove::Point(1, 2, 3));
    const krMoveType types[] = {krMoveType::FiveAxis, krMoveType::MarkedFiveAxis, krMoveType::SixAxis};
    for (int i = 0; i < 3; ++i) {
      const auto& move = dynamic_cast<const kr5axMove&>(*moves[i + 1]);
      EXPECT_EQ(move.GetType(), types[i]);
      EXPECT_EQ(move.GetPosition(), krCNCMove::Point(4, 5, 6));
      EXPECT_EQ(move.GetToolOrientation(), Vector(0, 1, 0));
      EXPECT_EQ(move.GetMoveScalar(), 7);
      EXPECT_EQ(move.GetMoveFlags(), 8u);
      EXPECT_EQ(move.GetContactPoint(), krCNCMove::Point(10, 11, 12));
      EXPECT_EQ(move.GetContactNormal(), Vector(13, 14, 15));
    }
    EXPECT_EQ(dynamic_cast<const kr6axMove&>(*moves[3]).GetSideAngle(),
              version < 5 ? kr6axMove::kNoSideAngle : 0.5);
    if (version >= 5) {
      EXPECT_EQ(moves[4]->GetType(), krMoveType::ThreeAxis);
      EXPECT_EQ(moves[4]->GetMoveFlags(), 8u);
    }
  }
  const auto codeOf = [](uint32_t version, std::initializer_list<int32_t> values) {
    OldFile file({.version = version});
    for (const int32_t value : values) file.Field(value);
    return CodeOf(file.GetBytes(), file.GetFormat());
  };
  // The first value counts the moves and the second is a code. Version 4 refuses code 2, which is
  // read from version 5 on, and version 7 refuses code 0, which version 6 still reads. The 2335
  // cases have a known code but break the fields after it, such as a 0 where version 6 needs a 2.
  EXPECT_EQ(codeOf(4, {1, 2}), 2637u);
  EXPECT_EQ(codeOf(6, {1, 5}), 2637u);
  EXPECT_EQ(codeOf(7, {1, 0}), 2637u);
  EXPECT_EQ(codeOf(4, {1, 1, 2}), 2335u);
  EXPECT_EQ(codeOf(6, {1, 1, 0}), 2335u);
  EXPECT_EQ(codeOf(6, {1, 2, 1}), 2335u);
}

TEST(krBinaryToolPath, RefusesUnknownSectionsAndFits) {
  // One pass, slice and section; then the section's type, the number of its fits, and the type of the first.
  const auto codeOf = [](std::initializer_list<int32_t> section) {
    OldFile file;
    for (const int32_t value : {1, 1, 1, 1}) file.Field(value);
    for (const int32_t value : section) file.Field(value);
    // The zeros keep the reader from running into the end of the file, so that the code comes from
    // the refused value.
    return CodeOf(file.GetBytes() + std::string(400, '\0'));
  };
  EXPECT_EQ(codeOf({2}), 2253u);
  EXPECT_EQ(codeOf({-1}), 2253u);
  EXPECT_EQ(codeOf({0, 1, 2}), 2253u);
  EXPECT_EQ(codeOf({1, 1, -1}), 2253u);
  EXPECT_EQ(codeOf({0, 1, 1, 0, 2}), 0u) << "a helix without moves";
}

// A quarter turn that rises by 3; files then had an axis and a bulge, and the angle tolerance in other forms.
TEST(krBinaryToolPath, ReadsHelicesOfOldVersions) {
  struct {
    uint32_t version;
    double stored, degrees;
  } const cases[] = {{376, 0.5, 60}, {376, 1.0000001, 0}, {377, 0.5, 0.5 * mathdef::kRadToDeg}, {535, 7, 7}};
  // The version decides how the angle tolerance is stored. Version 376 has a cosine, and acos(0.5)
  // is 60 degrees; 1.0000001 lies above 1 and must give 0, not NaN. Version 377 has radians, so
  // 0.5 becomes about 28.65 degrees, and version 535 has degrees already.
  for (const auto& [version, stored, degrees] : cases) {
    OldFile file({.version = version});
    const auto typeMove = [&](double x, double y, double z) {
      file.Field<int32_t>(2);
      TypePoint(file, x, y, z);
      file.Fields(0.0, false, 0u, 0.0, 0.0, 1.0, 0.0);
    };
    file.Fields(int32_t{1}, 1u, 1u, 1u, 0u, 1u, 1u, 1u);
    // The turn goes from (2, 0, 0) to (0, 2, 3), and its end is typed first. The bulge is the
    // tangent of a quarter of the sweep, here tan(pi / 8) for pi / 2.
    typeMove(0, 2, 3);
    typeMove(2, 0, 0);
    TypePoint(file, 0, 0, 1);
    file.Fields(std::tan(mathdef::kPi / 8), 0.25, stored);
    // No attributes and no markers. These versions end here, without the flag for reports.
    file.Size(0);
    file.Size(0);
    const krToolPath toolPath = Read(file);
    const auto& section = *toolPath.GetChildren().front()->GetChildren().front()->GetChildren().front();
    const auto& fit = dynamic_cast<const krTPHelixFit&>(*section.GetChildren().front());
    EXPECT_EQ(fit.GetDistanceTolerance(), 0.25);
    EXPECT_NEAR(fit.GetAngleTolerance(), degrees, 1e-12) << version;
    const geoDef::Helix3d& helix = fit.GetHelix();
    EXPECT_LT((helix.GetPointAt(helix.GetSweepAngle()) - Vector(0, 2, 3)).Length(), 1e-9);
  }
}

// The smallest toolpath with a section, around the section's attributes.
std::string WithAttributes(const OldFile& attributes) {
  OldFile head(attributes.GetFormat()), tail(attributes.GetFormat());
  head.Fields(int32_t{1}, 1u, 1u, 1u, 0u, 0u);
  tail.Size(0);
  tail.Field(false);
  return head.GetBytes() + attributes.GetBytes() + tail.GetBytes();
}

TEST(krBinaryToolPath, PassesOverAttributesThatItDoesNotKnow) {
  for (const bool compact : {false, true}) {
    OldFile file({.widths = {.compact = compact}});
    const auto type = [&](int32_t id, auto value) {
      file.Field(id);
      // The size lets the reader step over a value that it can't use and find the next id.
      file.Size(sizeof value);
      file.Field(value);
    };
    // Must equal the number of type calls below. Three of the nine survive: 3, 10 and the first
    // 28.
    file.Size(9);
    type(0, 1.5);
    type(3, true);
    type(1, true);  // out of order
    type(9, 2.5);   // another size
    type(10, int32_t{-7});
    type(28, 2.5);
    type(28, 3.5);  // again
    type(77, 4u);
    type(78, uint16_t{4});
    const krToolPath toolPath = Read(WithAttributes(file), file.GetFormat());
    const auto& section = *toolPath.GetChildren().front()->GetChildren().front()->GetChildren().front();
    const std::map<int, krTPGenericAttributes::Value> expected = {{3, true}, {10, -7}, {28, 2.5}};
    EXPECT_EQ(section.GetAttributes(), expected);
  }
  OldFile huge;
  huge.Size(1);
  huge.Field<int32_t>(80);
  // A size of 2^64 - 1 has to be refused, not added to the read position, where it would wrap.
  huge.Size(~uint64_t{0});
  EXPECT_EQ(CodeOf(WithAttributes(huge)), 2018u);
}

// Markers are stored with the value of their move, which many moves may share.
TEST(krBinaryToolPath, MarkersStayOnTheirMoves) {
  std::mt19937 random(3);
  // Values that are hard to compare: 0 equals -0.0 but has other bits, and NaN doesn't equal
  // itself.
  const double values[] = {0, -0.0, 1, std::numeric_limits<double>::quiet_NaN(), 2};
  for (int run = 0; run < 500; ++run) {
    krToolPath toolPath(Units::Metric);
    std::vector<uint32_t> markers;
    for (uint32_t i = 0; i < 30; ++i) {
      const auto move = MakeMove<kr3axMove>(i);
      // The remainder of run widens the choice: at 0 all 30 moves share the value 0, at 4 they
      // draw from all five values.
      move->SetMoveValue(values[random() % (1 + run % 5)]);
      toolPath.AddMove(move);
      markers.push_back(random() % 4);
      for (uint32_t j = 0; j < markers.back(); ++j) toolPath.AddGenericMarker(move, {i, j});
    }
    const krToolPath read = Read(Write(toolPath));
    size_t i = 0;
    for (const auto& move : read) {
      ASSERT_EQ(read.HasGenericMarkers(move), markers[i] > 0) << run << " " << i;
      if (markers[i] > 0) {
        EXPECT_EQ(read.GetGenericMarkersAt(move).size(), markers[i]);
        EXPECT_EQ(read.GetGenericMarkersAt(move).back().id, i);
      }
      ++i;
    }
  }
}

TEST(krBinaryToolPath, RefusesReportsWithoutMove) {
  const auto codeOf = [](std::initializer_list<uint32_t> indices) {
    krToolPath toolPath(Units::Metric);
    for (int i = 0; i < 3; ++i) toolPath.AddMove(MakeMove<kr3axMove>(i));
    OldFile reports;
    reports.Field(true);
    reports.Size(indices.size());
    for (const uint32_t index : indices) {
      reports.Field(index);
      for (int part = 0; part < 12; ++part) reports.Field(false);
    }
    std::string bytes = Write(toolPath);
    // Takes off the flag that says there are no reports, so that the reports typed here can stand
    // in its place.
    bytes.pop_back();
    return CodeOf(bytes + reports.GetBytes());
  };
  // Numbers have to rise strictly and stay below the 3 moves: gaps are allowed, but repeats and
  // steps back are refused.
  EXPECT_EQ(codeOf({0, 2}), UINT32_MAX);
  EXPECT_EQ(codeOf({0, 3}), 0u);
  EXPECT_EQ(codeOf({1, 1}), 0u);
  EXPECT_EQ(codeOf({1, 0}), 0u);
  EXPECT_EQ(codeOf({0xFFFFFFFF}), 0u);
}

// Every shortened file raises, and whatever stands in the place of a count ends soon.
TEST(krBinaryToolPath, DamagedFilesRaise) {
  for (const uint32_t version : {79u, 400u, 2242u}) {
    const OldFile file = TypeToolPath({.version = version});
    const std::string& bytes = file.GetBytes();
    for (size_t size = 0; size < bytes.size(); ++size) {
      misc::krMemoryIOStream stream;
      stream.Write(bytes.data(), size);
      krToolPath toolPath(Units::Inch);
      // The move that is there before must survive, so the reader may change toolPath only after
      // all of the input has been read.
      toolPath.AddMove(MakeMove<kr3axMove>(1));
      EXPECT_THROW(ReadInto(toolPath, stream, file.GetFormat()), misc::krException) << version << " " << size;
      EXPECT_EQ(toolPath.GetMovesCount(), 1);
    }
    for (const uint64_t count : {uint64_t{1} << 40, ~uint64_t{0}}) {
      // The eight bytes go over each position in turn, not just over real counts. The result may
      // still be readable, so both a normal return and a krException pass; another exception, such
      // as std::bad_alloc, fails the test.
      for (size_t position = 0; position + 8 <= bytes.size(); ++position) {
        misc::krMemoryIOStream stream;
        std::string damaged = bytes;
        std::memcpy(damaged.data() + position, &count, sizeof count);
        stream.Write(damaged.data(), damaged.size());
        krToolPath toolPath(Units::Metric);
        try {
          ReadInto(toolPath, stream, file.GetFormat());
        } catch (const misc::krException&) {
        }
      }
    }
  }
}

}  // namespace
}  // namespace cadcam
