// Damaged jobs end in an exception, and a job that can be read can be saved and opened again.
//
// An input's first two bytes are the version; the others follow the parameters in the file, which are always
// the same: they take up most of a job, and damage in them rarely goes deep. An empty folder for the inputs
// is filled with sound jobs first.
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "fuzz/startfuzzer.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"
#include "shapedepot/jobfile/tests/fulljob.h"

namespace {

using Stream = misc::krMemoryIOStream;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

void Read(Stream& stream, krShapeDepotInt& job) {
  stream.SetReadPosition(0);
  std::vector<misc::krBILostData> lostData;
  krBinInput input(stream, lostData, true);
  input.ReadShapeDepot(job);
  input.ReadCalculatedVersionInfo();
  input.ReadToolPath(*job.toolPath);
}

// What the file holds up to the parameters, in the widths of its version.
void WriteStart(Stream& stream, uint32_t version) {
  static const std::string params = [] {
    Stream block;
    krBO5axParams(block) << kr5axParams(kMetric);
    return std::string(static_cast<const char*>(block.GetHandle()), block.GetSize());
  }();
  misc::krBOBasicTypes out(stream);
  out.WriteAll('K', 'R', 'S', 'D', version);
  if (version >= 19 && (version < 429 || version >= 437)) out.Write(true);
  if (version >= 51) out.Write(true);
  const int texts = 3 + (version >= 750) + (version >= 1078);
  for (int i = 0; i < texts; ++i) version >= 51 ? out.Write(uint64_t{0}) : out.Write(uint32_t{0});
  stream.Write(params.data(), params.size());
}

void WriteSeeds(const std::filesystem::path& folder) {
  int count = 0;
  const auto add = [&](uint16_t version, const std::string& bytes) {
    std::ofstream file(folder / ("job" + std::to_string(++count)), std::ios::binary);
    file.write(reinterpret_cast<const char*>(&version), sizeof version);
    file << bytes;
  };
  for (const uint16_t version : {3, 8, 20, 60, 300, 600, 921, 1100, 2150, 2242})
    add(version, std::string(600, 0));
  test::FullJob full(kMetric);
  full.GetMachParam() = kr5axParams(kMetric);
  Stream start, whole;
  for (misc::krstring* text : {&full.GetInt().jobText1, &full.GetInt().jobText3, &full.GetInt().versionInfo,
                               &full.GetInt().systemInfo, &full.GetInt().hardwareInfo})
    *text = {};
  WriteStart(start, misc::krBinaryVersion::Current);
  krBinOutput(whole).WriteShapeDepot(full.GetInt());
  const std::string bytes(static_cast<const char*>(whole.GetHandle()), whole.GetSize());
  add(misc::krBinaryVersion::Current, bytes.substr(start.GetSize()));
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  return StartFuzzer(*count, *arguments, WriteSeeds);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  uint16_t version;
  std::memcpy(&version, data, sizeof version);
  Stream stream, again;
  WriteStart(stream, version);
  stream.Write(data + 2, size - 2);
  krShapeDepotInt job(kMetric);
  try {
    Read(stream, job);
    krBinOutput(again).WriteShapeDepot(job);
  } catch (const misc::krException&) {
    return 0;
  }
  try {
    Read(again, job);
  } catch (const misc::krException& exception) {
    std::cerr << "Written, but not readable: " << misc::ToNarrowString(exception.GetMessageWithHistory())
              << '\n';
    std::abort();
  }
  return 0;
}
