/*
 * Compares what the tool writer puts out with records typed by hand, byte for byte. Bytes turns
 * values into file contents, and the small functions after it build the pieces that recur, such as
 * outlines, holders and the common end of revolved tools. TypeEveryTool joins them into one record
 * for each tool of MakeEveryTool. Further tests cover shared meshes, compact files and the header
 * of a tool file.
 */
#include "cadcam/binary/krbotools.h"

#include <gtest/gtest.h>

#include "cadcam/binary/krbocadcamtypes.h"
#include "cadcam/binary/krtoolfile.h"
#include "cadcam/tools/tests/everytool.h"

namespace {

using namespace cadcam;

// Values as they lie in a file; texts are bytes already.
template <class... Fields>
std::string Bytes(const Fields&... fields) {
  std::string bytes;
  const auto append = [&](const auto& field) {
    // The type of an argument decides its width: 1 takes 4 bytes, 1.0 takes 8, true takes 1 and
    // uint64_t{1} takes 8. Writing 1 instead of 1.0 therefore changes the record.
    if constexpr (std::is_arithmetic_v<std::decay_t<decltype(field)>>) {
      bytes.append(reinterpret_cast<const char*>(&field), sizeof field);
    } else {
      bytes += field;
    }
  };
  (append(fields), ...);
  return bytes;
}

std::string Lines(const std::vector<krTPoint2d<double>>& points) {
  // Points are joined in turn, so 4 points make 3 lines. At least one point is needed, or the
  // count would wrap around.
  std::string bytes = Bytes(4, points.size() - 1);
  for (size_t i = 1; i < points.size(); ++i)
    bytes += Bytes(1, 0, points[i - 1].x, points[i - 1].y, 0, points[i].x, points[i].y);
  return bytes;
}

std::string Cylinder(double radius, double height) {
  // The outline goes from the axis outwards, up and back to the axis; the side along the axis is
  // left out.
  return Bytes(1, 0, Lines({{0, 0}, {radius, 0}, {radius, height}, {0, height}}));
}

std::string Triangle(double x, double y, double size) {
  // The first point is repeated at the end to close the outline. A negative size turns the
  // triangle to the other side of its corner.
  return Lines({{x, y}, {x + size, y}, {x, y + size}, {x, y}});
}

std::string TurningHolder(int insert, int holder, const std::array<double, 9>& dimensions, int hand = 1) {
  std::string bytes = Bytes(1, 3, insert, holder, 0, hand, 12.0);
  // All nine are written. Callers that give fewer leave the rest at zero, which still takes up 8
  // bytes each.
  for (const double dimension : dimensions) bytes += Bytes(dimension);
  return bytes;
}

std::string PlacedWires(int count, double diameter) {
  std::string bytes;
  // row is a double because it goes into the record as one. The last sixteen numbers are a matrix
  // by rows: a quarter turn about z and a shift by (diameter, row, 5).
  for (double row = 1; row <= count; ++row)
    bytes += Bytes(1, 4, diameter, 50.0, false,  //
                   0.0, -1.0, 0.0, diameter, 1.0, 0.0, 0.0, row, 0.0, 0.0, 1.0, 5.0, 0.0, 0.0, 0.0, 1.0);
  return bytes;
}

std::string GetBytes(misc::krMemoryIOStream& stream) {
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

std::string Write(const krTool& tool, bool compact = false) {
  misc::krMemoryIOStream stream;
  krBOTools(stream, compact) << tool;
  return GetBytes(stream);
}

// What all parametric revolved tools end with.
std::string Tail(double diameter = 10, double fluteLength = 20, double shoulderLength = 40,
                 double shoulderDiameter = 9, double shoulderBase = 25) {
  // The smaller cylinder is the arbor, the larger one the holder.
  return Bytes(diameter, fluteLength, shoulderLength, Cylinder(4, 10), Cylinder(15, 40), 1, shoulderDiameter,
               shoulderBase);
}

// In the order of the codes, which come first.
std::vector<std::string> TypeEveryTool(double coneTop) {
  const std::array<double, 9> rhomboid{100, 30, 26, 31, 55, 35}, roundLike{100, 30, 29, 8, 45};
  const std::string tail = Tail(), holder = Cylinder(15, 40);
  const std::string contourHolder = Bytes(1, 5, Triangle(1, 2, -20), 13.0);
  const std::string mesh =
      Bytes(1, 2, uint64_t{1}, 1, uint64_t{3}, 1.0, 2.0, 3.0, 5.0, 2.0, 3.0, 1.0, 7.0, 3.0, uint64_t{1},
            uint64_t{1}, uint64_t{2}, uint64_t{0}, 0.0, 0.0, 1.0, -1, -1, -1, uint64_t{0});
  // The cone is 15 high and opens by 8 degrees on each side, so the diameter grows by 2 * 15 *
  // tan(8 degrees), about 4.22, to 14.22. As bytes are compared, the result has to agree with the
  // tool's to the last bit.
  const double coneDiameter = 10 + 30 * std::tan(8 * std::numbers::pi / 180);
  // The test pairs these with MakeEveryTool by position, so a new tool needs its record at the
  // same place. Code 9 has two records. The text of code 30 is given with its length, 8 characters
  // of 2 bytes, because it contains zeros.
  return {
      Bytes(1, 1, 118.0, 60.0, 3.0, 4.0, tail),
      Bytes(2, 1, 91.0, tail),
      Bytes(3, 1, 119.0, tail),
      Bytes(4, 1, 1.0, 1, 92.0, 3, tail),
      Bytes(5, 1, 2.0, 1, 93.0, 4, tail),
      Bytes(6, 1, tail, 0.2),
      Bytes(7, 1, 1.0, 5.0, 1, tail),
      Bytes(8, 1, tail),
      Bytes(9, 1, 1.0, 1, 90.0, 0.0, tail),
      Bytes(9, 1, 0.0, 0, 90.0, 3.0, tail),
      Bytes(10, 1, tail),
      Bytes(11, 1, tail),
      Bytes(12, 1, 1.0, 1, 5.0, 12.0, tail),
      Bytes(13, 1, 1.0, 12.0, 5.0, 1, tail),
      Bytes(14, 1, 1.0, 2.0, 1, tail),
      Bytes(15, 1, 2.0, tail),
      Bytes(16, 1, 1.0, 5.0, 1, tail),
      Bytes(17, 1, 1.0, 5.0, 1, tail),
      Bytes(18, 1, 6.0, tail),
      Bytes(19, 1, 2.0, tail),
      Bytes(20, 1, 8.0, 1.0, 30.0, tail),
      Bytes(21, 1, 1.0, 11.0, 2.0, tail),
      Bytes(22, 3.0, TurningHolder(0, 0, {100, 30, 26, 31, 10, 11}), 1.0, 11.0),
      Bytes(23, 3.0, TurningHolder(1, 0, rhomboid), 1.0, 11.0, 80.0),
      Bytes(24, 3.0, TurningHolder(2, 0, rhomboid), 1.0, 80.0, 11.0, 12.0),
      Bytes(25, 3.0, TurningHolder(3, 0, rhomboid), 1.0, 11.0),
      Bytes(26, 3.0, TurningHolder(5, 0, roundLike), 1.0, 11.0),
      Bytes(27, 3.0, TurningHolder(6, 8, {100, 70, 26, 30, 21, 20, 4, 3, 25}, 0), 11.0),
      Bytes(28, 3.0, TurningHolder(4, 0, roundLike), 1.0, 11.0),
      Bytes(29, 3.0, TurningHolder(7, 0, roundLike), 1.0, 11.0),
      Bytes(30, 1, uint64_t{4}, 0, Cylinder(5, 21), 1, Cylinder(4, 20), 2, Cylinder(4, 10), 3, holder,
            uint64_t{8}, std::string("F\0r\0\xe4\0s\0e\0r\0 \0\x00\x23", 16)),
      Bytes(31, 3.0, TurningHolder(8, 0, {100, 30, 26, 6, 45}), 1, 0.5, 8.0, 4.0, 5.0, 6.0, 1.0),
      Bytes(40, 1, 1, 1, uint64_t{2}, Triangle(3, 4, 5), Triangle(13, 14, 6), 7.0, 1.0, 0.0, 0.0, 0.0, 8.0,
            9.0, contourHolder, 0, 0),
      Bytes(41, 1, 0.25, 100.0, true),
      Bytes(42, 1, 4.0, holder),
      Bytes(43, 1, 21.0, 2, 3, 101.0, 6.0, 501.0, 301.0, 81.0, holder),
      // Arbors, holders, cutting parts, others.
      Bytes(45, 1, uint64_t{2}, uint64_t{1}, uint64_t{4}, uint64_t{3}, PlacedWires(2, 20), PlacedWires(1, 10),
            PlacedWires(4, 40), PlacedWires(3, 30)),
      Bytes(46, 1, 13.0, 0.5, 18.0, 4.0, 1, 5.0, -3.0, 1, 1, 17.0, 1, 0, 5.0, 1, 1, 20.0, Tail(20, 17)),
      Bytes(47, 1, 0.5, 60.0, 1, 25.0, -15.0, 2, 4.0, 2.0, 1.0, holder, Cylinder(4, 10)),
      Bytes(48, 1, 1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, 8.0, holder, mesh),
      Bytes(49, Triangle(5, 6, 7), 3.0, contourHolder, 1, 0),
      Bytes(50, 1, 10.0, 12.0, 1.0, tail),
      Bytes(51, 1, 11.0, 1.0, tail),
      Bytes(52, 1, 20.0, 2.0, 250.0, 4.0, 1.0, tail),
      Bytes(53, 1, 8.0, 0.8, 41.0, 0.9, 11.0, tail),
      Bytes(54, 1, 41.0, 1.0, 42.0, 14.0, 2.0, true, tail),
      Bytes(55, 1, 5.0, 2.0, 3.0, 1.0, Tail(10, 20, 20, 10, 20)),
      Bytes(56, 1, 1.5, tail),
      Bytes(57, 1, 8.0, 30.0, 1.0, 15.0, Tail(10, 20, 40, coneDiameter, coneTop)),
  };
}

TEST(krBOTools, EveryToolHasItsRecord) {
  const std::vector<test::Tool> tools = test::MakeEveryTool();
  // The last tool has to be the one with the conical shaft, otherwise the cast throws. Its flute
  // length is computed by the tool and is taken from there.
  const auto& cone = dynamic_cast<const krBarrelTangentMillConicalShaft&>(*tools.back());
  const std::vector<std::string> expected = TypeEveryTool(cone.GetTangentMillFluteLength() + 15);
  // Stops here on a mismatch, since the loop uses one index for both lists.
  ASSERT_EQ(tools.size(), expected.size());
  for (size_t i = 0; i < tools.size(); ++i) {
    const std::string bytes = Write(*tools[i]);
    // The position of the first byte that differs, or the length of the shorter record if one is
    // the beginning of the other.
    const size_t difference =
        std::mismatch(bytes.begin(), bytes.end(), expected[i].begin(), expected[i].end()).first -
        bytes.begin();
    // Compared as a truth value so that a failure prints the code and the position instead of two
    // long binary strings.
    EXPECT_TRUE(bytes == expected[i])
        << "code " << int(expected[i][0]) << ": " << bytes.size() << " bytes, expected " << expected[i].size()
        << ", equal up to " << difference;
  }
}

TEST(krBOTools, MeshesOfToolsAreWrittenOnce) {
  const krMeshSolidDefinition solid = test::MakeMeshSolid();
  const krSpeedShapeTool tool(krHolderDefinition{solid}, krArborDefinition{solid}, {}, test::kMetric);
  // The tool has code and units, eight doubles, and units and kind for holder and arbor: 8 + 64 +
  // 16 = 88 bytes. A mesh takes 168, with its own number of 8 bytes included.
  const size_t kTool = 2 * 4 + 8 * 8 + 2 * 8, kNumber = 8, kMesh = 168;
  misc::krMemoryIOStream stream;
  krBOCadcamTypes writer(stream);
  writer.GetHelper() << solid.GetMesh();
  writer << tool;
  // The holder brings the mesh and the arbor only its number: 168 + 88 + 168 + 8 = 432. The mesh
  // written through the helper before is not reused.
  EXPECT_EQ(stream.GetSize(), kMesh + kTool + kMesh + kNumber);  // apart from the file's other meshes
  writer << tool;
  // Now the writer knows the mesh, so holder and arbor both get by with a number: 88 + 16 = 104
  // more bytes.
  EXPECT_EQ(stream.GetSize(), kMesh + kTool + kMesh + kNumber + kTool + 2 * kNumber);
}

TEST(krBOTools, CompactFilesHaveNarrowNumbers) {
  // Code and units shrink to 2 bytes and doubles to 4, so the record has 13 bytes instead of 25.
  // Both values are exact in a float.
  EXPECT_EQ(Write(krWireTool(0.25, 100, test::kInch, true), true),
            Bytes(int16_t{41}, int16_t{2}, 0.25f, 100.0f, true));
  // Counts keep their width.
  EXPECT_EQ(Write(krGenericRevolvedTool({}, test::kMetric), true),
            Bytes(int16_t{30}, int16_t{1}, uint64_t{0}, uint64_t{0}));
}

TEST(krToolFile, HasTagVersionAndWidthsBeforeTheTool) {
  misc::krMemoryIOStream stream;
  WriteToolFile(stream, krWireTool(0.25, 100, test::kMetric, true));
  // Four bytes of tag, four of version, lowest byte first, and one for each of two widths. The
  // length of 10 is given because of the zeros, and a new version needs new bytes here.
  EXPECT_EQ(GetBytes(stream), Bytes(std::string("KRTD\xc2\x08\0\0\1\1", 10), 41, 1, 0.25, 100.0, true));
}

}  // namespace
