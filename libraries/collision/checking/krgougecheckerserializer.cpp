/*
 * Writes a gouge checker to a compressed file and reads it back, if wanted with one question and
 * its answer. A file holds a header, the checker block with an optional mesh and the tool, and
 * then up to two numbered records. The public methods only choose the block number and the
 * records; WriteFile and ReadFile do the work for each kind. Both sides go through GetFields for
 * the records, so their order is fixed in one place, but the header and the checker block are
 * spelled out twice and must be changed together.
 */
#include "collision/checking/krgougecheckerserializer.h"

#include <tuple>

#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/krbocadcamtypes.h"
#include "cadcam/tools/krtoolfinder.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krcompressedfilestream.h"

namespace {

// The shifts bind tighter than the bars, so K is the lowest byte and the value is 0x43474B.
constexpr uint32_t kMarker = 'K' | 'G' << 8 | 'C' << 16;
constexpr uint32_t kLayoutVersion = 2;  // files of version 1 always hold the mesh, without a flag

// The numbers are part of the file format. An answer has the number of its question plus one,
// which is why the even numbers go to questions: a static check takes 2 and 3, a dynamic one 4 and
// 5. A new kind needs two free numbers.
enum Block : uint32_t {
  CheckerBlock = 1,
  StaticCheckBlock,  // each question is followed by its answer
  DynamicCheckBlock = 4,
  ProjectBlock = 6,
  DegougeBlock = 8,
};

// The values of each record in the order of the file.
template <class Record>
auto GetFields(Record& record) {
  // The order of the tests matters, because the records share member names. A Project question
  // also has a direction and a position, so minDistance must be asked for before them, and a
  // Degouge question must be caught by its direction before its position. Likewise status comes
  // before the final branch, or the status of a Project answer would be lost. The tie holds
  // references, so the same function serves writing and reading.
  if constexpr (requires { record.startPosition; }) {
    return std::tie(record.startPosition, record.startToolAxis, record.endPosition, record.endToolAxis);
  } else if constexpr (requires { record.minDistance; }) {
    return std::tie(record.position, record.toolAxis, record.direction, record.minDistance,
                    record.maxDistance);
  } else if constexpr (requires { record.direction; }) {
    return std::tie(record.position, record.toolAxis, record.direction);
  } else if constexpr (requires { record.position; }) {
    return std::tie(record.position, record.toolAxis);
  } else if constexpr (requires { record.isColliding; }) {
    return std::tie(record.isColliding);
  } else if constexpr (requires { record.status; }) {
    return std::tie(record.status, record.distance);
  } else {
    return std::tie(record.distance);
  }
}

// The type of each value picks its form: the only class among the fields is the point, and an enum
// goes out as 32 bits. ReadRecord must make the same choices.
template <class Record>
void WriteRecord(misc::krBOBasicTypes& basic, uint32_t block, const Record& record) {
  const auto write = [&]<class Value>(const Value& value) {
    if constexpr (std::is_class_v<Value>)
      basic.WriteTPoint3d(value);
    else if constexpr (std::is_enum_v<Value>)
      basic.Write(static_cast<uint32_t>(value));
    else
      basic.Write(value);
  };
  basic.Write(block);
  std::apply([&](const auto&... values) { (write(values), ...); }, GetFields(record));
}

// ReadHeader takes these values back in the same order.
void WriteHeader(misc::krBOBasicTypes& basic) {
  constexpr misc::krBinaryWidths kWidths;
  basic.Write(kMarker);
  basic.Write(misc::krBinaryVersion::Current);
  basic.Write(kWidths.eightByteSizes);
  basic.Write(kWidths.twoByteCharacters);
  basic.Write(kLayoutVersion);
}

// The question and its answer, or nothing.
template <class... Records>
void WriteFile(const misc::krstring& path, const krGougeChecker& checker,
               const krGougeCheckerSerializerParams& options, uint32_t block, const Records&... records) {
  // Taken before the file is begun, so that a checker without a tool fails before anything is
  // written.
  const cadcam::krRevolvedTool& tool = *checker.GetTool();
  misc::krFileReplacement file(path);
  pack::krCompressedOutputFileStream stream(file.GetPath());
  // Both writers put their output into the one stream, so the order of the calls below is the
  // order in the file.
  misc::krBOBasicTypes basic(stream);
  cadcam::krBOCadcamTypes objects(stream);
  WriteHeader(basic);
  basic.Write(uint32_t{CheckerBlock});
  basic.Write(!options.omitMesh);
  if (!options.omitMesh) objects.GetHelper() << checker.GetGeo().GetMesh();
  objects << tool;
  (WriteRecord(basic, block++, records), ...);
  // The stream must be closed before the commit, so that the new file is complete when it takes
  // the place of the old one. An exception on the way here skips the commit.
  stream.Close();
  file.Commit();
}

// Reads the number and so moves the stream on to the content of the block.
void RequireBlock(misc::krBIBasicTypes& basic, uint32_t block) {
  if (basic.Read<uint32_t>() != block) throw misc::krException(0, L"unexpected block");
}

template <class Record>
void ReadRecord(misc::krBIBasicTypes& basic, uint32_t block, Record& record) {
  const auto read = [&]<class Value>(Value& value) {
    if constexpr (std::is_class_v<Value>)
      basic.ReadAll(value.x, value.y, value.z);
    else if constexpr (std::is_enum_v<Value>)
      value = static_cast<Value>(basic.Read<uint32_t>());
    else
      basic.Read(value);
  };
  RequireBlock(basic, block);
  std::apply([&](auto&... values) { (read(values), ...); }, GetFields(record));
}

// The format tells the object reader how mesh and tool were written; the layout version concerns
// only what this serializer adds around them.
struct FileHead {
  cadcam::krBinaryFormat format;
  uint32_t layoutVersion;
};

FileHead ReadHeader(misc::krBIBasicTypes& basic) {
  FileHead head;
  if (basic.Read<uint32_t>() != kMarker) throw misc::krException(0, L"binary marker not found");
  basic.Read(head.format.version);
  // Older files are accepted and their version is passed on; only newer ones are refused. The
  // layout version below is treated alike.
  if (head.format.version > misc::krBinaryVersion::Current) {
    throw misc::krException(0, L"bin file version not matching");
  }
  basic.Read(head.format.widths.eightByteSizes);
  basic.Read(head.format.widths.twoByteCharacters);
  basic.Read(head.layoutVersion);
  if (head.layoutVersion > kLayoutVersion) {
    throw misc::krException(0, L"gouge checker io version not matching");
  }
  return head;
}

// Replaces the geometry even if the file has no mesh: the checker then loses its former one, and
// its questions raise MeshMissing until SetGeo brings another.
void ReadChecker(misc::krBIBasicTypes& basic, cadcam::krBICadcamTypes2& objects, uint32_t layoutVersion,
                 krGougeChecker& checker) {
  RequireBlock(basic, CheckerBlock);
  krGougeCheckerGeo::Mesh mesh;
  // The short circuit keeps the flag from being read in a file of version 1, where the mesh
  // follows at once and the read would eat its beginning.
  if (layoutVersion < 2 || basic.Read<bool>()) objects.GetHelper() >> mesh;
  krGougeCheckerGeo geo;
  geo.SetMesh(mesh);
  checker.SetGeo(geo);
  misc::krAutoPointer<cadcam::krTool> tool;
  objects.ReadTool(tool, measures::krUnitsFactory::Metric);
  tool.GetChecked();
  checker.SetTool(cadcam::krToolCaster::Cast<cadcam::krRevolvedTool>(tool));
}

// Reads the checker and then as many records as are passed, with block numbers that rise by one.
// Without records it stops after the tool and leaves the rest of the file unread.
template <class... Records>
void ReadFile(const misc::krstring& path, krGougeChecker& checker, uint32_t block, Records&... records) {
  pack::krCompressedInputFileStream stream(path);
  misc::krBIBasicTypes basic(stream);
  const FileHead head = ReadHeader(basic);
  // The widths are known only now, so nothing in the header may depend on them.
  basic.SetWidths(head.format.widths);
  std::vector<misc::krBILostData> lostData;
  cadcam::krBICadcamTypes2 objects(stream, head.format, lostData);
  ReadChecker(basic, objects, head.layoutVersion, checker);
  // The records are read into this tuple and handed over only when the last one has succeeded; a
  // failure in the answer thus leaves the caller's question as it was.
  std::tuple<Records...> read;
  std::apply([&](auto&... values) { (ReadRecord(basic, block++, values), ...); }, read);
  std::tie(records...) = read;
}

}  // namespace

// Without records the block number is never used, so 0 stands for none.
void krGougeCheckerSerializer::Serialize(const misc::krstring& path, const krGougeChecker& checker,
                                         const Params& options) {
  WriteFile(path, checker, options, 0);
}

// The question is written as block 2 and the result as block 3.
void krGougeCheckerSerializer::SerializeStaticCheck(const misc::krstring& path, const krGougeChecker& checker,
                                                    const krGougeCheckerStaticCheckParams& params,
                                                    const krGougeCheckerStaticCheckResult& result,
                                                    const Params& options) {
  WriteFile(path, checker, options, StaticCheckBlock, params, result);
}

void krGougeCheckerSerializer::SerializeDynamicCheck(const misc::krstring& path,
                                                     const krGougeChecker& checker,
                                                     const krGougeCheckerDynamicCheckParams& params,
                                                     const krGougeCheckerDynamicCheckResult& result,
                                                     const Params& options) {
  WriteFile(path, checker, options, DynamicCheckBlock, params, result);
}

void krGougeCheckerSerializer::SerializeProject(const misc::krstring& path, const krGougeChecker& checker,
                                                const krGougeCheckerProjectParams& params,
                                                const krGougeCheckerProjectResult& result,
                                                const Params& options) {
  WriteFile(path, checker, options, ProjectBlock, params, result);
}

void krGougeCheckerSerializer::SerializeDegouge(const misc::krstring& path, const krGougeChecker& checker,
                                                const krGougeCheckerDegougeParams& params,
                                                const krGougeCheckerDegougeResult& result,
                                                const Params& options) {
  WriteFile(path, checker, options, DegougeBlock, params, result);
}

void krGougeCheckerSerializer::Deserialize(const misc::krstring& path, krGougeChecker& checker) {
  ReadFile(path, checker, 0);
}

void krGougeCheckerSerializer::DeserializeStaticCheck(const misc::krstring& path, krGougeChecker& checker,
                                                      krGougeCheckerStaticCheckParams& params,
                                                      krGougeCheckerStaticCheckResult& result) {
  ReadFile(path, checker, StaticCheckBlock, params, result);
}

// A file of another kind fails at its first record: one with a static check has block 2 where 4 is
// wanted. By then the checker already has the geometry and the tool of that file.
void krGougeCheckerSerializer::DeserializeDynamicCheck(const misc::krstring& path, krGougeChecker& checker,
                                                       krGougeCheckerDynamicCheckParams& params,
                                                       krGougeCheckerDynamicCheckResult& result) {
  ReadFile(path, checker, DynamicCheckBlock, params, result);
}

void krGougeCheckerSerializer::DeserializeProject(const misc::krstring& path, krGougeChecker& checker,
                                                  krGougeCheckerProjectParams& params,
                                                  krGougeCheckerProjectResult& result) {
  ReadFile(path, checker, ProjectBlock, params, result);
}

void krGougeCheckerSerializer::DeserializeDegouge(const misc::krstring& path, krGougeChecker& checker,
                                                  krGougeCheckerDegougeParams& params,
                                                  krGougeCheckerDegougeResult& result) {
  ReadFile(path, checker, DegougeBlock, params, result);
}
