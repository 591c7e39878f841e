/*
 * Checks the marker, derives from the version which width flags follow it, and reads the toolpath
 * with these widths.
 */
#include "cadcam/binary/readbinarytoolpath.h"

#include "cadcam/binary/krbicadcamtypes.h"

namespace cadcam {

void ReadBinaryToolPath(misc::krBinInputStream& stream, krToolPath& toolPath, bool useCurrentVersion) {
  using Version = misc::krBinaryVersion;
  constexpr uint32_t kMarker = 0x5461532D;
  misc::krBIBasicTypes basic(stream);
  if (basic.Read<uint32_t>() != kMarker) throw krcadcamException(2019);
  const uint32_t version = basic.Read<uint32_t>();
  // A version without the flag has no byte for it, so the version is tested before the read.
  const bool hasCharacterFlag = (version >= 19 && version < 432) || version >= Version::CompactFormatEnd;
  misc::krBinaryWidths widths;
  widths.twoByteCharacters = hasCharacterFlag && basic.Read<bool>();
  if (version >= Version::CompactFormatFirst && version < Version::CompactFormatEnd) {
    widths.twoByteCharacters = true;
  }
  widths.eightByteSizes = version >= 51 && basic.Read<bool>();
  std::vector<misc::krBILostData> lostData;
  // The current version is substituted only here; the flags above still follow the version in the
  // header.
  krBICadcamTypes2(stream, {useCurrentVersion ? Version::Current : version, widths}, lostData) >> toolPath;
}

}  // namespace cadcam
