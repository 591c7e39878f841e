/*
 * Loads a binary machine definition from a path or an open stream. Reading goes strictly forward:
 * marker, version, up to two width flags, then the definition and the dynamics, so moving or
 * leaving out a step would misread what follows. The widths found at the start go to the reader
 * that decodes the rest.
 */
#include "post/kropsinput.h"

#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"

namespace {

constexpr misc::krExceptionText kOrbitranTexts[] = {
    {2637, L"Unknown move type"},
    {5300, L"Wrong xml file passed to function krMachDefReader::Read()."},
    {5301, L"KRSD binary log file version doesn't match logger version. Cannot process this file."},
    {5302, L"KRSD binary marker not found. Cannot process this file."},
};

constexpr uint32_t kMarker = 0x2053504f;  // "OPS "

// How wide the values are stands in up to two bytes, depending on the version.
misc::krBinaryWidths ReadWidths(misc::krBIBasicTypes& basic, uint32_t version) {
  using Versions = misc::krBinaryVersion;
  misc::krBinaryWidths widths{false, false, false};
  if ((version >= 19 && version < 432) || version >= Versions::CompactFormatEnd) {
    widths.twoByteCharacters = basic.Read<bool>();
  }
  // These versions store no flag for the characters: two bytes are implied, and reading a flag
  // here would swallow the next value.
  if (version >= Versions::CompactFormatFirst && version < Versions::CompactFormatEnd) {
    widths.twoByteCharacters = true;
  }
  // Comes second in the stream, after the flag for the characters. Below version 51 nothing is
  // stored and the width stays false.
  if (version >= 51) widths.eightByteSizes = basic.Read<bool>();
  return widths;
}

}  // namespace

krOrbitranException::krOrbitranException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, misc::GetExceptionText(kOrbitranTexts, code), earlier) {}

krOPSInput::krOPSInput(const misc::krstring& path) {
  if (!misc::krFileUtils::FileExists(path)) return;
  misc::krStdInputStream stream(path);
  Read(stream);
}

void krOPSInput::Read(misc::krBinInputStream& stream) {
  misc::krBIBasicTypes basic(stream);
  if (basic.Read<uint32_t>() != kMarker) throw krOrbitranException(5302);
  const uint32_t version = basic.Read<uint32_t>();
  const misc::krBinaryWidths widths = ReadWidths(basic, version);
  post::krBIPostTypes reader(stream, version, widths, lostData);
  definition = reader.ReadPostDefinition();
  // Cuts surplus names for machines with fewer than three rotations: two rotations make 5 axes, so
  // a sixth name goes. A shorter list isn't padded.
  const size_t axes = 3 + definition.machine->GetRotationAxes().size();
  if (definition.axisNames.size() > axes && axes < 6) definition.axisNames.resize(axes);
  definition.dynamics = reader.ReadMachineDynamics();
}
