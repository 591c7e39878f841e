// Collects meshes and writes them as one STL document when it is destroyed.
#pragma once

#include <optional>
#include <ostream>

#include "cadcam/mesh/krmesharray.h"
#include "nurbs/surfaces/krsurfarray.h"

class KR_EXPORT krSTLLogger {
 public:
  // The stream must outlive the logger. In binary documents each character of it stands for a byte. Without a
  // mesh nothing is written.
  explicit krSTLLogger(std::wostream& stream) : stream_(stream) {}
  krSTLLogger(const krSTLLogger&) = delete;
  krSTLLogger& operator=(const krSTLLogger&) = delete;
  ~krSTLLogger();

  bool GetBinary() const { return isBinary_; }
  void SetBinary(bool isBinary) { isBinary_ = isBinary; }  // else ASCII

  krSTLLogger& operator<<(const cadcam::krTMesh<double>& mesh);
  krSTLLogger& operator<<(const krMeshArray& meshes);
  // The attached meshes; a surface without one raises.
  krSTLLogger& operator<<(const krSurface& surface);
  krSTLLogger& operator<<(const krSurfArray& surfaces);

 private:
  std::wostream& stream_;
  bool isBinary_ = true;
  std::optional<cadcam::krTMesh<double>> mesh_;  // in the units of the first
};
