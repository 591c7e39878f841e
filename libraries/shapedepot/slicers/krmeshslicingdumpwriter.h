// Writes what a slicer was asked as an XML file that people can read.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krtool.h"

// Each element stands on a line of its own.
class KR_EXPORT krMeshSlicingDumpWriter {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Meshes = std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>;
  using Slices = std::vector<std::vector<std::pair<Point, Point>>>;
  // With both kinds of compression gzip is outside.
  enum Flags : unsigned int { kZlib = 1, kGzip = 2, kOmitMeshes = 8 };

  krMeshSlicingDumpWriter(const misc::krstring& path, unsigned int flags);
  krMeshSlicingDumpWriter(const krMeshSlicingDumpWriter&) = delete;
  // Without Close no file is left.
  ~krMeshSlicingDumpWriter();
  // Completes the file, or raises.
  void Close();

  void Open(const char* element) { WriteLine(std::string("<") + element + ">"); }
  void OpenSlice(const char* kind) { WriteLine(std::string("<slice by=\"") + kind + "\">"); }
  void CloseElement(const char* element) { WriteLine(std::string("</") + element + ">"); }
  // With six decimals.
  void WriteValue(const char* name, double value);
  void WriteScientific(const char* name, double value);
  void WriteValue(const char* name, int value);
  void WriteValue(const char* name, bool value);
  void WritePoint(const char* name, const Point& point);
  void WriteMeshes(const char* name, const Meshes& meshes);
  // The tool gets a file beside this one. A missing tool raises.
  void WriteTool(const misc::krAutoPointer<cadcam::krTool>& tool);
  void WriteSlices(const Slices& slices);

 private:
  class Output;

  void WriteLine(const std::string& line);

  const misc::krstring path_;
  const unsigned int flags_;
  std::unique_ptr<Output> output_;
};
