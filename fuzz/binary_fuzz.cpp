// Damaged binary files end in an exception, and what can be read can be written and read again.
//
// An input's first four bytes choose the record, the version (two bytes) and the widths of its values.
// An empty folder for the inputs is filled with sound files first.
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "cadcam/binary/krbi3dshape.h"
#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/krbocadcamtypes.h"
#include "cadcam/binary/readbinarytoolpath.h"
#include "cadcam/binary/tests/toolpathrecord.h"
#include "cadcam/binary/tests/toolrecords.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/tests/everytool.h"
#include "fuzz/startfuzzer.h"

namespace {

using namespace cadcam;
using Stream = misc::krMemoryIOStream;

// Reads an object of any version and writes it as today: that can be read again. Loses nothing then, unless
// the object tidies up what it is made of.
template <class Object, class Read, class Write>
void CheckRoundTrip(krBICadcamTypes2& reader, Object object, Read read, Write write, bool isTidied = false) {
  // This first reading isn't guarded: an exception from damaged data passes through to
  // LLVMFuzzerTestOneInput, which accepts it. Only what follows has to succeed.
  read(reader, object);
  Stream streams[2];
  const auto writeTo = [&](Stream& stream) {
    krBOCadcamTypes writer(stream);
    write(writer, object);
  };
  writeTo(streams[0]);
  streams[0].SetReadPosition(0);
  std::vector<misc::krBILostData> lostData;
  // The writer wasn't told the format of the input, so its output is read with a default format
  // instead.
  krBICadcamTypes2 again(streams[0], {}, lostData);
  try {
    // The same object is read into again, so a reader that added to the old content instead of
    // replacing it would make the second stream longer.
    read(again, object);
  } catch (const misc::krException& exception) {
    std::cerr << "Written, but not readable: " << misc::ToNarrowString(exception.GetMessageWithHistory())
              << '\n';
    // Throwing here wouldn't do, as LLVMFuzzerTestOneInput catches krException and would take the
    // input for a damaged one. An abort makes the fuzzer stop and keep the input.
    std::abort();
  }
  writeTo(streams[1]);
  // Only the sizes are compared, so this finds lost or added data but not a value that changes
  // within its width.
  if (!isTidied && streams[0].GetSize() != streams[1].GetSize()) std::abort();
}

// The last argument drops the comparison of sizes, as a tool may be tidied up when it is read. It
// still has to be readable again.
void ReadTool(krBICadcamTypes2& reader) {
  CheckRoundTrip(
      reader, misc::krAutoPointer<krTool>(),
      [](krBICadcamTypes2& in, auto& tool) { in.ReadTool(tool, measures::krUnitsFactory::Metric); },
      [](krBOCadcamTypes& out, const auto& tool) { out << *tool; }, true);
}

void ReadToolPath(krBICadcamTypes2& reader) {
  CheckRoundTrip(
      reader, krToolPath(measures::krUnitsFactory::Metric),
      [](krBICadcamTypes2& in, krToolPath& toolPath) { in >> toolPath; },
      [](krBOCadcamTypes& out, const krToolPath& toolPath) { out << toolPath; });
}

template <class Object>
void ReadWithHelper(krBICadcamTypes2& reader) {
  CheckRoundTrip(
      reader, Object(), [](krBICadcamTypes2& in, Object& object) { in.GetHelper() >> object; },
      [](krBOCadcamTypes& out, const Object& object) { out.GetHelper() << object; });
}

// The pointer is to the base class of curves, so any kind can be read into it, but the writer gets
// the curve itself.
void ReadCurve(krBICadcamTypes2& reader) {
  CheckRoundTrip(
      reader, misc::krAutoPointer<kr2dGeometry<double>>(),
      [](krBICadcamTypes2& in, auto& curve) { in.GetHelper() >> curve; },
      [](krBOCadcamTypes& out, const auto& curve) { out.GetHelper() << *curve; });
}

// There is no round trip for these: they only have to be read or end in an exception. The mesh is
// reached only if the contour before it was sound.
void ReadFloatValues(krBICadcamTypes2& reader) {
  misc::krAutoPointer<krTMesh<float>> mesh;
  kr2dContour<float> contour;
  reader.GetHelper() >> contour >> mesh;
}

void ReadSmallValues(krBICadcamTypes2& reader) {
  kr2dControlMatrix points(1, 1);
  kr2dWeightMatrix weights(1, 1);
  kr2dPoint3dMatrix net(1, 1);
  krUVKnotVectors knots(1, 1);
  kr3dBoundingBox<double> box;
  std::vector<krTPoint3d<double>> list;
  krCoordinateSystem frame;
  measures::krUnitsFactory::Units units;
  reader >> points >> weights >> net >> knots >> box >> list >> frame >> units;
}

template <class Object>
void ReadObject(krBICadcamTypes2& reader) {
  Object object;
  reader >> object;
}

// The first byte of an input is an index into this table. WriteSeeds relies on 0 being tools, 1
// tool paths and 2 meshes, and stored inputs rely on the whole order, so new entries belong at the
// end, though even there they move the two numbers below.
constexpr void (*kRecords[])(krBICadcamTypes2&) = {
    ReadTool,
    ReadToolPath,
    ReadWithHelper<misc::krAutoPointer<krTMesh<double>>>,
    ReadCurve,
    ReadFloatValues,
    ReadSmallValues,
    ReadObject<krToolMeshSet>,
    ReadObject<std::vector<krAxisPosition>>,
};
// Two records need more than a reader and have no entry in the table. With its 8 entries, shapes
// are 8, whole tool path files are 9 and the count is 10.
constexpr uint8_t kShape = std::size(kRecords), kToolPathFile = kShape + 1, kRecordCount = kShape + 2;

// The record must be below kRecordCount, since the last branch uses it as an index without a
// check.
void ReadRecord(uint8_t record, Stream& stream, const krBinaryFormat& format) {
  if (record == kShape) {
    krBI3dShape<double>(stream, format).Read();
  } else if (record == kToolPathFile) {
    krToolPath toolPath(measures::krUnitsFactory::Metric);
    // Of the format, only whether the version is the current one matters here; the widths have no
    // effect on this record.
    ReadBinaryToolPath(stream, toolPath, format.version == misc::krBinaryVersion::Current);
  } else {
    std::vector<misc::krBILostData> lostData;
    krBICadcamTypes2 reader(stream, format, lostData);
    kRecords[record](reader);
  }
}

class SeedFolder {
 public:
  explicit SeedFolder(std::filesystem::path path) : path_(std::move(path)) {}

  // Writes the four bytes that LLVMFuzzerTestOneInput takes apart, then the record itself. Both
  // must change together.
  void Add(uint8_t record, const krBinaryFormat& format, const std::string& bytes) {
    const auto version = static_cast<uint16_t>(format.version);
    // Two of the bits are inverted, so 0 stands for wide characters and sizes without compact
    // values. Narrow characters and sizes give 2 + 4 = 6.
    const uint8_t widths =
        format.widths.compact | !format.widths.twoByteCharacters << 1 | !format.widths.eightByteSizes << 2;
    std::ofstream file(path_ / ("seed" + std::to_string(++count_)), std::ios::binary);
    file << record;
    file.write(reinterpret_cast<const char*>(&version), sizeof version);
    file << widths << bytes;
  }

 private:
  std::filesystem::path path_;
  int count_ = 0;
};

template <class Write>
std::string GetBytes(Write write) {
  Stream stream;
  krBOCadcamTypes writer(stream);
  write(writer);
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

void WriteSeeds(const std::string& path) {
  SeedFolder seeds(path);
  // The versions lie on different sides of changes in the format: an arc, for example, has its end
  // points from 914 on, so 600 is without them and 921 has them.
  for (const uint32_t version : {60u, 300u, 600u, 921u, misc::krBinaryVersion::Current}) {
    const krBinaryFormat format{.version = version};
    // Zeros mostly read as empty lists and first kinds, which gives each record a start in each
    // version: 5 versions and 10 records make 50 files.
    for (uint8_t record = 0; record < kRecordCount; ++record) seeds.Add(record, format, std::string(400, 0));
    for (const test::Layout& layout : test::kLayouts) seeds.Add(0, format, Describe(layout, format));
    const krBinaryFormat narrow{version, {.twoByteCharacters = false, .eightByteSizes = false}};
    for (const auto& widths : {format, narrow}) {
      seeds.Add(1, widths, test::TypeToolPath(widths).GetBytes());
    }
  }
  for (const auto& tool : test::MakeEveryTool())
    seeds.Add(0, {}, GetBytes([&](krBOCadcamTypes& out) { out << *tool; }));
  const auto torus = misc::MakeAutoPointer<krTMesh<double>>(test::MakeTorus(4, 3));
  seeds.Add(2, {}, GetBytes([&](krBOCadcamTypes& out) { out.GetHelper() << torus << torus; }));
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  return StartFuzzer(*count, *arguments, WriteSeeds);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 4) return 0;
  uint16_t version;
  // The version starts at an odd offset, so it is copied rather than read through a cast pointer,
  // which could be misaligned.
  std::memcpy(&version, data + 1, sizeof version);
  const krBinaryFormat format{
      version,
      {.compact = (data[3] & 1) != 0, .twoByteCharacters = !(data[3] & 2), .eightByteSizes = !(data[3] & 4)}};
  Stream stream;
  stream.Write(data + 4, size - 4);
  stream.SetReadPosition(0);
  // Only krException counts as a proper end. Any other exception, such as std::bad_alloc, leaves
  // the function and stops the fuzzer.
  try {
    // The remainder lets every first byte choose a record: 25 gives 5, which is ReadSmallValues.
    ReadRecord(data[0] % kRecordCount, stream, format);
  } catch (const misc::krException&) {
  }
  return 0;
}
