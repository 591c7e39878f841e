// Damaged binary data of post-processors end in an exception.
#include <cstring>
#include <fstream>

#include "fuzz/startfuzzer.h"
#include "post/kropsinput.h"

namespace {

using post::krBIPostTypes;
using post::krPostedMove;

// Appends the values as they lie in memory, without gaps. The type of each argument therefore sets
// its width: '\0' adds one byte, but 1 is an int and adds four.
template <class... T>
std::string ToBytes(T... values) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
  return bytes;
}

// What files don't hold, in streams of the version that the data begin with.
void ReadRecord(misc::krBinInputStream& stream, uint8_t type) {
  krBIPostTypes::LostData lostData;
  misc::krBIBasicTypes basic(stream);
  // The version has to be taken from the stream before the reader is made, which then goes on
  // behind these four bytes.
  krBIPostTypes reader(stream, basic.Read<uint32_t>(), {false, false, false}, lostData);
  post::kr5axControlDef formats;
  krBIPostTypes::MatrixPointer transform;
  switch (type % 5) {
    case 0:
      reader.ReadORXParam();
      break;
    case 1:
      reader.ReadOutputFormats(formats);
      break;
    case 2:
      reader.ReadPostedMoves();
      break;
    case 3:
      reader.ReadPostedMoveList(krPostedMove::Kind::FiveAxis);
      break;
    default:
      reader.ReadPostedToolpath(transform);
  }
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  return StartFuzzer(*count, *arguments, [](const std::string& path) {
    for (const uint32_t version : {10u, 100u, 300u, 2242u}) {
      // The leading 0xff is for LLVMFuzzerTestOneInput, which cuts it off, so the file itself
      // starts with the letters.
      const std::string file = ToBytes('\xff', 'O', 'P', 'S', ' ', version, '\0', '\0', 1, 2, 3);
      std::ofstream(path + "/file" + std::to_string(version)) << file << std::string(1000, '\0');
      // The type comes first, then the version that ReadRecord expects. With the file above, each
      // version gets 6 seeds, 24 in all.
      for (char type = 0; type < 5; ++type) {
        std::ofstream(path + "/record" + std::to_string(version) + char('a' + type))
            << ToBytes(type, version, 1) << std::string(600, '\1');
      }
    }
  });
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  // The stream takes a pointer that isn't const, so it gets a copy. The copy is declared before
  // the stream and thus outlives it.
  std::string bytes(data + 1, data + size);
  misc::krMemoryIOStream stream;
  stream.Attach(bytes.data(), bytes.size());
  try {
    // This has to be asked before the type is reduced: 255 % 5 is 0 and would end up in
    // ReadORXParam.
    if (data[0] == 0xff) {
      krOPSInput input(stream);
    } else {
      ReadRecord(stream, data[0]);
    }
  } catch (const misc::krException&) {
  }
  return 0;
}
