// The binary form of slicers: a tag, the version of the binary format, and the values.
#pragma once

#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/krbocadcamtypes.h"

// Writes a slicer in the order in which krSlicerInput reads it back, with no names for the values
// in between. The constructors of both handle the tag and the version, so these come before any
// value. Code that reads has to ask for the same values, of the same types, in the same order as
// the code that wrote them. Tools and meshes go through Write and Read, plain values and points
// through WriteValues and ReadValues.
class krSlicerOutput {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  krSlicerOutput(misc::krBinOutputStream& stream, uint32_t tag, bool withMeshes)
      : basic_(stream), objects_(stream), withMeshes_(withMeshes) {
    basic_.WriteAll(tag, misc::krBinaryVersion::Current);
  }

  template <class... Values>
  void WriteValues(const Values&... values) {
    (WriteValue(values), ...);
  }
  void Write(const misc::krAutoPointer<cadcam::krTool>& tool) {
    // Tells the reader whether a tool follows.
    basic_.Write(tool.IsSet());
    if (tool) objects_ << *tool;
  }
  void Write(const Mesh& mesh) { objects_.GetHelper() << (withMeshes_ ? mesh : Mesh()); }
  void Write(const std::vector<Mesh>& meshes) {
    // Left-out meshes make an empty list here and an empty pointer for a single mesh, so the
    // reader needs no sign of the choice.
    basic_.Write<uint64_t>(withMeshes_ ? meshes.size() : 0);
    for (size_t i = 0; i < meshes.size() && withMeshes_; ++i) Write(meshes[i]);
  }

 private:
  template <class Value>
  void WriteValue(const Value& value) {
    basic_.Write(value);
  }
  void WriteValue(const Point& point) { basic_.WriteTPoint3d(point); }

  misc::krBOBasicTypes basic_;
  cadcam::krBOCadcamTypes objects_;
  bool withMeshes_;
};

// Raises for another tag and for a newer version.
class krSlicerInput {
 public:
  krSlicerInput(misc::krBinInputStream& stream, uint32_t tag)
      : basic_(stream), objects_(stream, ReadFormat(basic_, tag), lostData_) {}

  template <class... Values>
  void ReadValues(Values&... values) {
    (ReadValue(values), ...);
  }
  void Read(misc::krAutoPointer<cadcam::krTool>& tool) {
    tool = {};
    if (basic_.Read<bool>()) objects_.ReadTool(tool, measures::krUnitsFactory::Metric);
  }
  void Read(krSlicerOutput::Mesh& mesh) {
    mesh = {};
    objects_.GetHelper() >> mesh;
  }
  void Read(std::vector<krSlicerOutput::Mesh>& meshes) {
    meshes.clear();
    for (uint64_t count = basic_.ReadSize(); count > 0; --count) Read(meshes.emplace_back());
  }

 private:
  static cadcam::krBinaryFormat ReadFormat(misc::krBIBasicTypes& basic, uint32_t tag) {
    cadcam::krBinaryFormat format;
    // Both are read before the check. An older version passes, and the format hands it on to the
    // reader of the objects.
    const bool isRight = basic.Read<uint32_t>() == tag;
    basic.Read(format.version);
    if (!isRight || format.version > misc::krBinaryVersion::Current)
      throw misc::krException(0, L"This isn't a slicer of this kind, or a newer version has stored it");
    return format;
  }
  template <class Value>
  void ReadValue(Value& value) {
    basic_.Read(value);
  }
  void ReadValue(krSlicerOutput::Point& point) { basic_.ReadAll(point.x, point.y, point.z); }

  // The order of these members counts: objects_ is built last, from the other two, and its
  // arguments read the tag and the version from basic_.
  std::vector<misc::krBILostData> lostData_;
  misc::krBIBasicTypes basic_;
  cadcam::krBICadcamTypes2 objects_;
};
