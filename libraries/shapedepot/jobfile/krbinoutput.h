// Writes jobs, and lists of curves and surfaces, into a binary stream.
//
// Blocks that always had one layout are named member by member in one function, which serves krBinOutput and
// krBinInput alike: what both call Code, Role and List writes here and reads there.
#pragma once

#include "cadcam/binary/krbocadcamtypes.h"
#include "params/kr5axparamsbinary.h"
#include "shapedepot/krgeosetint.h"

class krOnTheFly5axData;
struct krShapeDepotInt;

class krBinOutput {
 public:
  static constexpr bool kIsInput = false;

  // Starts the stream with the head that says how to read it. The stream must outlive the writer.
  explicit krBinOutput(misc::krBinOutputStream& stream);

  // All of a job. Raises when something in it can't be stored; the stream is of no use then.
  void WriteShapeDepot(const krShapeDepotInt& job);

  // Whether files have what came with this version.
  static constexpr bool IsFrom(uint32_t) { return true; }

  template <class... T>
  void CodeAll(const T&... values) {
    (Code(values), ...);
  }
  template <misc::krBinaryValue T>
  void Code(T value) {
    basic_.Write(value);
  }
  void Code(const misc::krstring& text) { basic_.Write(text); }
  void Code(const misc::krFile& file) { basic_.Write(file); }  // its size and bytes
  void CodeSize(uint64_t size) { Code(size); }                 // which old files hold in four bytes
  void Code(const cadcam::krTPoint2d<double>& point) { objects_ << point; }
  void Code(const cadcam::krTPoint3d<double>& point) { basic_.WriteTPoint3d(point); }
  void Code(const krPointList& points) { objects_.GetHelper() << points; }
  void Code(const cadcam::krTool& tool) { objects_ << tool; }
  void Code(const misc::krAutoPointer<const cadcam::krTMesh<double>>& mesh) { objects_.GetHelper() << mesh; }
  void Code(const cadcam::kr3dBoundingBox<double>& box) { CodeAll(box.min, box.max); }
  void Code(const krMeshArray& meshes);
  void Code(const krCurveInt& curve);
  void Code(const krCurve& curve) { Code(curve.GetInt()); }
  void Code(const krCurvArray& curves);
  void Code(const krSurfaceInt& surface);
  void Code(const krSurfArray& surfaces);
  void Code(const krDynParamStores& stores);
  void Code(const krGeoSetInt& geoSet);
  void Code(const krOnTheFly5axData& data);
  void Code(const kr5axParams& params) { krBO5axParams(basic_.GetStream()) << params; }
  void Code(const cadcam::krToolPath& toolPath) { objects_ << toolPath; }
  void Code(const misc::krAutoPointer<cadcam::krToolPath>& toolPath) { CodeOptional(toolPath); }
  void Code(const misc::krAutoPointer<cadcam::krTool>& tool) { CodeOptional(tool); }

  // A value that may be missing. The function is what a reader does with it; the number is the first version
  // that has it.
  template <class T, class Function>
  void Role(const krRole<T>& role, const Function&, uint32_t = 0) {
    Code(role.IsSet());
    if (role) Code(*role);
  }
  // The number of elements as a Count, then what the function codes of each.
  template <class Count = uint64_t, class Elements, class Function>
  void List(const Elements& list, Function code) {
    Code(static_cast<Count>(list.size()));
    for (const auto& element : list) code(element);
  }

 private:
  template <class T>
  void CodeOptional(const misc::krAutoPointer<T>& object) {
    Code(object.IsSet());
    if (object) Code(*object);
  }
  void CodeGeometry(const cadcam::kr2dGeometry<double>& geometry, int depth);
  void CodeStore(const krDynParamStore& store, int depth);
  void CodeDescriptor(const krDynParamDescriptor& descriptor);
  template <class T>
  void CodeValues(const krDynParamStore& store, int parameter,
                  T (krDynParamStore::*get)(const krDynParamSelector&) const);

  misc::krBOBasicTypes basic_;
  cadcam::krBOCadcamTypes objects_;
};
