/*
 * Writes a job as a compressed file and reads one back from an open stream. Writing tries zlib
 * first, through a stream that counts the bytes before they are compressed; if they pass the
 * limit, the job is written again from the start with bzip2. Reading verifies the checksum before
 * it unpacks anything.
 */
#include "shapedepot/jobfile/jobfile.h"

#include "misc/streams/krcompressedfilestream.h"
#include "misc/streams/krdataintegrityutils.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"

namespace {

struct TooLarge {};

// Gives up where the bytes become too many.
class LimitedStream final : public misc::krBinOutputStream {
 public:
  LimitedStream(misc::krBinOutputStream& stream, uint64_t limit) : stream_(stream), rest_(limit) {}
  void Write(const void* data, size_t count) override {
    // A write that fills the limit exactly still passes. With 4 bytes left, one of 5 throws and
    // none of it is passed on.
    if (count > rest_) throw TooLarge();
    rest_ -= count;
    stream_.Write(data, count);
  }

 private:
  misc::krBinOutputStream& stream_;
  uint64_t rest_;
};

void Write(const misc::krstring& path, const krShapeDepotInt& job, bool useBzip2, uint64_t limit) {
  pack::krCompressedOutputFileStream file(path, useBzip2);
  LimitedStream stream(file, limit);
  krBinOutput(stream).WriteShapeDepot(job);
  file.Close();
}

}  // namespace

void WriteShapeDepot(const misc::krstring& path, const krShapeDepotInt& job, uint64_t zlibLimit) {
  try {
    Write(path, job, false, zlibLimit);
  } catch (const TooLarge&) {
    Write(path, job, true, UINT64_MAX);
  }
}

std::vector<misc::krBILostData> ReadShapeDepotFromStream(std::istream& stream, krShapeDepotInt& job) {
  std::vector<misc::krBILostData> lostData;
  const bool isVerified = misc::krDataIntegrityUtils::VerifyChecksum(stream);
  pack::krCompressedInputFileStream input(stream);
  krBinInput(input, lostData, isVerified).ReadShapeDepot(job);
  return lostData;
}
