// Files with damage anywhere: they end in an exception, soon and in little memory.
#include <gtest/gtest.h>

#include <cstring>
#include <new>

#include "cadcam/binary/krbi3dshape.h"
#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/krbocadcamtypes.h"
#include "cadcam/binary/tests/toolpathrecord.h"
#include "cadcam/binary/tests/toolrecords.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/tests/everytool.h"
#include "platform/os/debugoutput.h"

namespace {
// The largest single request since the last reset, not a total. The test sets it back to 0 between
// its steps.
size_t largestAllocation = 0;
}

// Replaces the operator for the whole test program, the library's containers included. The size is
// noted before the attempt, so a huge request counts even if malloc refuses it.
[[gnu::noinline]] void* operator new(size_t size) {
  largestAllocation = std::max(largestAllocation, size);
  if (void* memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
// Memory comes from malloc above, so both forms of delete have to give it back with free.
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}

namespace cadcam {
namespace {

// The bytes have no file header; the format tells the reader the version and widths that a header
// would have given.
struct Record {
  std::string name;
  krBinaryFormat format;
  std::string bytes;
  void (*read)(krBICadcamTypes2&);
};

template <class Object>
void Read(krBICadcamTypes2& reader) {
  Object object;
  reader >> object;
}
template <class Object>
void ReadWithHelper(krBICadcamTypes2& reader) {
  Object object;
  reader.GetHelper() >> object;
}
void ReadTool(krBICadcamTypes2& reader) {
  misc::krAutoPointer<krTool> tool;
  reader.ReadTool(tool, measures::krUnitsFactory::Metric);
}
void ReadToolPath(krBICadcamTypes2& reader) {
  krToolPath toolPath(measures::krUnitsFactory::Metric);
  reader >> toolPath;
}
// The nets start at 1 by 1 while the record holds 2 by 3, so reading has to resize them.
void ReadNets(krBICadcamTypes2& reader) {
  kr2dControlMatrix matrix(1, 1);
  krUVKnotVectors knots(1, 1);
  reader >> matrix >> knots;
}

template <class Write>
std::string GetBytes(Write write) {
  misc::krMemoryIOStream stream;
  krBOCadcamTypes writer(stream);
  write(writer);
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

// Typed by hand around the finished bytes of a tool and a mesh, which are added byte by byte. The
// mesh goes under number 5.
std::string TypeToolMeshSet(const std::string& tool, const std::string& mesh) {
  test::OldFile file;
  const auto add = [&](const std::string& bytes) {
    for (const char byte : bytes) file.Field(byte);
  };
  file.Fields(2, 2, 1, 2), add(tool);
  file.Text(u"first"), file.Fields(7, 0.01), file.Text(u"second");
  file.Size(1), file.Field(5), add(mesh), file.Field(true);
  return file.GetBytes();
}

// The coordinates are squares: (0, 1, 4), (9, 16, 25) and (36, 49, 64). Evenly rising numbers
// would put the three vertices on one line and leave a triangle without area.
std::string TypeFloatMesh() {
  test::OldFile file;
  file.Size(1), file.Field(1), file.Size(3);
  for (int i = 0; i < 9; ++i) file.Field(static_cast<float>(i * i));
  file.Size(1);
  for (const int vertex : {0, 1, 2}) file.Size(vertex);
  file.Fields(0.0f, 0.0f, 1.0f, 0, 0, 0), file.Size(1), file.Fields(0.0f, 0.0f, 1.0f);
  return file.GetBytes();
}

std::string TypeAxisPositions() {
  test::OldFile file;
  file.Size(1), file.Size(3), file.Fields(1.0f, 2.0f, 3.0f), file.Text(u"one"), file.Text(u"two");
  file.Fields(true, 1.0f, 2.0f, 3.0f, 4);
  file.Size(2), file.Field(2), file.Size(1), file.Size(1), file.Text(u"row"), file.Field(6);
  file.Fields(true, true);
  return file.GetBytes();
}

// Tools come twice: as the writer stores them now, and in the layouts of three older versions,
// where a layout with a negative old code is left out. Toolpaths, meshes, nets and positions
// follow.
std::vector<Record> MakeRecords() {
  std::vector<Record> records;
  const std::vector<test::Tool> tools = test::MakeEveryTool();
  for (const test::Tool& tool : tools) {
    records.push_back(
        {typeid(*tool).name(), {}, GetBytes([&](krBOCadcamTypes& out) { out << *tool; }), ReadTool});
  }
  for (const uint32_t version : {60u, 500u, 921u}) {
    const krBinaryFormat format{.version = version};
    for (const test::Layout& layout : test::kLayouts) {
      if (layout.oldCode < 0) continue;
      records.push_back(
          {layout.name + std::to_string(version), format, test::Describe(layout, format), ReadTool});
    }
    records.push_back({"old toolpath", format, test::TypeToolPath(format).GetBytes(), ReadToolPath});
  }
  const auto mesh = misc::MakeAutoPointer<krTMesh<double>>(test::MakeTorus(4, 3));
  // One normal is enough to give the record a list of normals, whose count can then be damaged
  // too.
  mesh->ChangeNormals([](auto& normals) { normals = {{0, 0, 1}}; });
  const std::string meshBytes = GetBytes([&](krBOCadcamTypes& out) { out.GetHelper() << mesh; });
  records.insert(
      records.end(),
      {{"toolpath", {}, test::TypeToolPath({}).GetBytes(), ReadToolPath},
       {"mesh", {}, meshBytes, ReadWithHelper<misc::krAutoPointer<krTMesh<double>>>},
       {"float mesh", {}, TypeFloatMesh(), ReadWithHelper<misc::krAutoPointer<krTMesh<float>>>},
       {"nets",
        {},
        GetBytes([](krBOCadcamTypes& out) { out << kr2dControlMatrix(2, 3) << krUVKnotVectors(2, 3); }),
        ReadNets},
       {"tools and meshes",
        {},
        TypeToolMeshSet(GetBytes([&](krBOCadcamTypes& out) { out << *tools[0]; }), TypeFloatMesh()),
        Read<krToolMeshSet>},
       {"positions", {}, TypeAxisPositions(), Read<std::vector<krAxisPosition>>}});
  return records;
}

// Whether it was readable. Nothing but the library's own exceptions may come out.
bool IsReadable(const Record& record, const std::string& bytes) {
  misc::krMemoryIOStream stream;
  stream.Write(bytes.data(), bytes.size());
  stream.SetReadPosition(0);
  std::vector<misc::krBILostData> lostData;
  krBICadcamTypes2 reader(stream, record.format, lostData);
  try {
    record.read(reader);
    // Bytes left over count as unreadable, so an intact record has to be used up exactly.
    return stream.GetReadPosition() == stream.GetSize();
  } catch (const misc::krException&) {
    return false;
  }
}

TEST(DamagedFiles, RaiseSoonAndInLittleMemory) {
  // Each count is far beyond what a record can hold. The second is -1 if taken as signed; the
  // third stays positive, and each of its four-byte halves is the largest int32_t, so it is also
  // huge where a count has only four bytes.
  constexpr uint64_t kCounts[] = {uint64_t{1} << 40, ~uint64_t{0}, 0x7fffffff7fffffff};
  os::SetDebugOutputSink([](std::wstring_view) {});  // there are thousands of notes on odd outlines
  for (const Record& record : MakeRecords()) {
    SCOPED_TRACE(record.name);
    // Without this check a record that can't be read at all would pass the tests below.
    EXPECT_TRUE(IsReadable(record, record.bytes));
    largestAllocation = 0;
    for (size_t size = 0; size < record.bytes.size(); ++size) {
      // Every shorter beginning has to fail, the empty one included: a record of 100 bytes is cut
      // at 0 to 99.
      EXPECT_FALSE(IsReadable(record, record.bytes.substr(0, size))) << "cut at " << size;
    }
    // The eight bytes slide over the record one byte at a time, as counts may start at any offset.
    // A record of 100 bytes gives offsets 0 to 92 and so 279 reads.
    for (size_t offset = 0; offset + 8 <= record.bytes.size(); ++offset) {
      for (const uint64_t count : kCounts) {
        std::string damaged = record.bytes;
        std::memcpy(damaged.data() + offset, &count, sizeof count);
        // The result doesn't matter: the bytes may hit a plain number, and the record stays
        // readable. An exception of another kind would leave IsReadable and fail the test.
        IsReadable(record, damaged);
      }
      // The limit is 16 MiB for a single allocation. The first offset also answers for the cut
      // records above, since the size is reset only after this check.
      EXPECT_LT(largestAllocation, 16u << 20) << "damage at " << offset;
      largestAllocation = 0;
    }
  }
  os::SetDebugOutputSink({});
}

}  // namespace
}  // namespace cadcam
