/*
 * Writes the tag, the version and the two width flags, then the tool, all to one stream, so the
 * order of calls is the layout.
 */
#include "cadcam/binary/krtoolfile.h"

#include "cadcam/binary/krbocadcamtypes.h"

namespace cadcam {

void WriteToolFile(misc::krBinOutputStream& stream, const krTool& tool, const char* tag) {
  constexpr misc::krBinaryWidths kWidths;
  misc::krBOBasicTypes basic(stream);
  stream.Write(tag, 4);
  basic.Write(misc::krBinaryVersion::Current);
  basic.Write(kWidths.twoByteCharacters);
  basic.Write(kWidths.eightByteSizes);
  krBOCadcamTypes(stream) << tool;
}

}  // namespace cadcam
