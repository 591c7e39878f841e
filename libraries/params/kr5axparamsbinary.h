// The binary form of a parameter set, a block of its own within job files and other streams.
//
// The block starts with a marker, the layout's version, the units and the number of bytes that follow. An
// object is the number of its values and, for each, the key, the kind, the length in bytes and the content.
// So a reader skips what it doesn't know, and what it misses keeps its default.
#pragma once

#include <vector>

#include "misc/streams/krbasictypes.h"

class kr5axParams;

class KR_EXPORT krBO5axParams {
 public:
  // The stream must outlive the writer.
  explicit krBO5axParams(misc::krBinOutputStream& stream) : stream_(&stream) {}
  misc::krBinOutputStream& operator<<(const kr5axParams& params);

 private:
  misc::krBinOutputStream* stream_;
};

class KR_EXPORT krBI5axParams4 {
 public:
  // Both must outlive the reader. The list gets the key of every value that the stream lacks.
  krBI5axParams4(misc::krBinInputStream& stream, std::vector<misc::krBILostData>& lostData)
      : stream_(&stream), lostData_(&lostData) {}

  // Replaces the whole set, its units too; it has no machine definition then. On failure it stays as it was.
  // Blocks of unknown layouts raise kr5axParamsEx, blocks that end early 2018.
  misc::krBinInputStream& operator>>(kr5axParams& params);

 private:
  misc::krBinInputStream* stream_;
  std::vector<misc::krBILostData>* lostData_;
};
