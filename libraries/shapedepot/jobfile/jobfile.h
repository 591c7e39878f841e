// Jobs in files: one compressed stream, then what the caller appends, and a checksum at the end.
#pragma once

#include <istream>
#include <vector>

#include "misc/streams/krbasictypes.h"

struct krShapeDepotInt;

// Writes the compressed stream. A zlib file holds 4 GiB at most; a larger job is packed by bzip2, which takes
// longer. The limit is for tests.
void WriteShapeDepot(const misc::krstring& path, const krShapeDepotInt& job,
                     uint64_t zlibLimit = 4'000'000'000);

// Reads the job of an open file into this one, whose other values stay, without its toolpath. Returns what
// the file lacked. A wrong checksum raises; after a failure the job is of no use.
std::vector<misc::krBILostData> ReadShapeDepotFromStream(std::istream& stream, krShapeDepotInt& job);
