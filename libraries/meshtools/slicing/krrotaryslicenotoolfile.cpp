// The binary files of the rotary slicing: a section with the parameters, a byte that tells whether a result
// follows, and a section with the result.
#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/krbocadcamtypes.h"
#include "meshtools/slicing/krrotaryslicenotoolcalculator.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"

namespace meshtools {
namespace {

using Params = krRotarySliceNoToolParams;
using Result = krRotarySliceNoToolResult;
using Point = cadcam::krTPoint3d<double>;

// Each section begins with its own tag, so that one kind is not read as the other.
constexpr uint32_t kParamsTag = 0x52534e54, kResultTag = 0x52535452;
// ReadHeader accepts this number only, so raising it after a change of layout refuses the files
// written before.
constexpr uint8_t kSectionVersion = 1;

void WriteHeader(misc::krBOBasicTypes& basic, uint32_t tag) {
  basic.WriteAll(tag, misc::krBinaryVersion::Current, kSectionVersion,
                 misc::krBinaryWidths().twoByteCharacters);
}

cadcam::krBinaryFormat ReadHeader(misc::krBIBasicTypes& basic, uint32_t tag, const wchar_t* reader) {
  uint32_t foundTag;
  uint8_t sectionVersion;
  cadcam::krBinaryFormat format;
  basic.ReadAll(foundTag, format.version, sectionVersion, format.widths.twoByteCharacters);
  // A file of a newer format is refused here, while older ones are left to CheckVersion.
  if (foundTag != tag || sectionVersion != kSectionVersion ||
      format.version > misc::krBinaryVersion::Current) {
    throw misc::krException(0, misc::krstring(reader) + L": Serialization error");
  }
  cadcam::krBICadcamTypes2::CheckVersion(format.version);
  // What follows the header is read with the widths stored in the file. The object reader gets
  // them through the returned format.
  basic.SetWidths(format.widths);
  return format;
}

// Both writers share the stream, so the order of the statements is the layout of the section, and
// ReadParams has to follow it step by step.
void WriteParams(misc::krBinOutputStream& stream, const Params& params, bool withMeshes) {
  misc::krBOBasicTypes basic(stream);
  cadcam::krBOHelper objects(stream);
  WriteHeader(basic, kParamsTag);
  // An empty mesh takes the place when meshes are left out, so the reader finds one here either
  // way.
  objects << (withMeshes ? params.GetFloorMesh() : Params::Mesh());
  // The contour may be missing and is written by value, so a flag goes before it.
  basic.Write(params.GetFloorContour().IsSet());
  if (params.GetFloorContour()) objects << *params.GetFloorContour();
  objects << (withMeshes ? params.GetMeshToBeSliced() : Params::Mesh());
  objects << params.GetRotaryAxisBasePoint() << params.GetRotaryAxisDirection();
  basic.WriteAll(params.GetFirstFloorOffset(), params.GetFloorOffsetStep(), params.GetTolerance(),
                 params.GetLineConnectTolerance());
}

Params ReadParams(misc::krBinInputStream& stream) {
  misc::krBIBasicTypes basic(stream);
  const auto format = ReadHeader(basic, kParamsTag, L"meshtools::krRotarySliceNoToolParams::Deserialize");
  cadcam::krBIHelper objects(stream, format);
  Params params;
  Params::Mesh mesh;
  objects >> mesh;
  params.SetFloorMesh(mesh);
  if (basic.Read<bool>()) {
    const auto contour = misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>();
    objects >> *contour;
    params.SetFloorContour(contour);
  }
  // Emptied so that nothing of the floor mesh is left in it when the second mesh is read.
  mesh = {};
  objects >> mesh;
  params.SetMeshToBeSliced(mesh);
  Point basePoint, direction;
  objects >> basePoint >> direction;
  params.SetRotaryAxisBasePoint(basePoint);
  params.SetRotaryAxisDirection(direction);
  // Four doubles in the order in which WriteParams puts them; swapped ones would be read without
  // an error.
  params.SetFirstFloorOffset(basic.Read<double>());
  params.SetFloorOffsetStep(basic.Read<double>());
  params.SetTolerance(basic.Read<double>());
  params.SetLineConnectTolerance(basic.Read<double>());
  return params;
}

void WriteCut(misc::krBOBasicTypes& basic, const Result::Cut& cut) {
  basic.Write(static_cast<uint32_t>(cut.Type));
  // A number is written whether the index is set or not; the flag tells a missing index from index
  // 0.
  for (const auto& index : {cut.Parent, cut.Partner}) basic.WriteAll(index.has_value(), index.value_or(0));
  basic.Write<uint64_t>(cut.Points.size());
  for (const CutPoint& point : cut.Points) {
    basic.WriteAll(point.u, point.v, point.normal.x, point.normal.y, point.normal.z, point.isBorder);
  }
}

// Each list is written as a count followed by its elements, which is what ReadList expects.
void WriteResult(misc::krBinOutputStream& stream, const Result& result) {
  misc::krBOBasicTypes basic(stream);
  WriteHeader(basic, kResultTag);
  basic.Write<uint64_t>(result.Layers.size());
  for (const Result::Layer& layer : result.Layers) {
    basic.Write(layer.OffsetBlendValue);
    basic.Write<uint64_t>(layer.Cuts.size());
    for (const Result::Cut& cut : layer.Cuts) WriteCut(basic, cut);
    basic.Write<uint64_t>(layer.Contour.size());
    for (const Result::ContourPoint& point : layer.Contour)
      basic.WriteAll(point.Location.x, point.Location.y, point.Parametric);
  }
}

// The count comes from outside: the list grows only as its elements really come.
template <class Element, class ReadElement>
void ReadList(misc::krBIBasicTypes& basic, std::vector<Element>& list, const ReadElement& readElement) {
  // The element is filled where it lies in the list. Its reference stays valid for nested lists,
  // because readElement adds to lists inside the element and not to this one.
  for (uint64_t count = basic.ReadSize(); count > 0; --count) readElement(list.emplace_back());
}

void ReadCut(misc::krBIBasicTypes& basic, Result::Cut& cut) {
  const auto type = basic.Read<uint32_t>();
  // Deg360Above is the highest value accepted. A type added after it must be named here, or files
  // that contain it are refused.
  if (type > static_cast<uint32_t>(Result::CutType::Deg360Above)) {
    throw misc::krException(0, L"meshtools::krRotarySliceNoToolResult::Deserialize: Unknown cut type");
  }
  cut.Type = static_cast<Result::CutType>(type);
  for (auto* index : {&cut.Parent, &cut.Partner}) {
    const bool hasIndex = basic.Read<bool>();
    // Read even without an index, since the stored 0 has to be passed to reach the next value.
    const uint64_t stored = basic.ReadSize();
    if (hasIndex) *index = stored;
  }
  ReadList(basic, cut.Points, [&](CutPoint& point) {
    basic.ReadAll(point.u, point.v, point.normal.x, point.normal.y, point.normal.z, point.isBorder);
  });
}

misc::krAutoPointer<Result> ReadResult(misc::krBinInputStream& stream) {
  misc::krBIBasicTypes basic(stream);
  // The returned format is not needed: the section holds basic values alone, and their widths are
  // set already.
  ReadHeader(basic, kResultTag, L"meshtools::krRotarySliceNoToolResult::Deserialize");
  auto result = misc::MakeAutoPointer<Result>();
  ReadList(basic, result->Layers, [&](Result::Layer& layer) {
    basic.Read(layer.OffsetBlendValue);
    ReadList(basic, layer.Cuts, [&](Result::Cut& cut) { ReadCut(basic, cut); });
    ReadList(basic, layer.Contour, [&](Result::ContourPoint& point) {
      basic.ReadAll(point.Location.x, point.Location.y, point.Parametric);
    });
  });
  return result;
}

}  // namespace

// Files from here end after the parameters, without the byte for a result.
void krRotarySliceNoToolCalculator::SerializeBinary(const misc::krstring& path, const Params& params,
                                                    bool withMeshes) {
  misc::ReplaceFile<misc::krStdOutputStream>(path,
                                             [&](auto& stream) { WriteParams(stream, params, withMeshes); });
}

void krRotarySliceNoToolCalculator::SerializeBinary(const misc::krstring& path, const Params& params,
                                                    const Result& result, bool withMeshes) {
  misc::ReplaceFile<misc::krStdOutputStream>(path, [&](auto& stream) {
    WriteParams(stream, params, withMeshes);
    misc::krBOBasicTypes(stream).Write(result.IsSet());
    if (result) WriteResult(stream, *result);
  });
}

// Also reads files with a result, since it stops after the first section. The assignment waits
// until the whole section is read.
void krRotarySliceNoToolCalculator::DeserializeBinary(const misc::krstring& path, Params& params) {
  misc::krStdInputStream stream(path);
  params = ReadParams(stream);
}

void krRotarySliceNoToolCalculator::DeserializeBinary(const misc::krstring& path, Params& params,
                                                      Result& result) {
  misc::krStdInputStream stream(path);
  // Both sections are read before either argument changes. Where the flag is false, an earlier
  // result gives way to an empty one.
  const Params readParams = ReadParams(stream);
  result = misc::krBIBasicTypes(stream).Read<bool>() ? ReadResult(stream) : Result();
  params = readParams;
}

}  // namespace meshtools
