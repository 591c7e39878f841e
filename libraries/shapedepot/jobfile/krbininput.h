// Reads jobs, and lists of curves and surfaces, that krBinOutput of this or an earlier version wrote.
//
// Its operations have the names of krBinOutput's; see there. Raises 2018 when the data ends early.
#pragma once

#include <type_traits>

#include "cadcam/binary/krbicadcamtypes.h"
#include "params/kr5axparams.h"
#include "shapedepot/krgeosetint.h"

class krOnTheFly5axData;
struct krShapeDepotInt;

class krBinInput {
 public:
  static constexpr bool kIsInput = true;

  // Reads the head. Data without the mark of jobs raise 2013, those of a later version 2335, and all but very
  // old ones raise when nobody has verified a checksum. What a file lacks or had to be changed is added to
  // the list. Stream and list must outlive the reader.
  krBinInput(misc::krBinInputStream& stream, std::vector<misc::krBILostData>& lostData, bool isVerified);

  // Replaces what the file holds; the rest of the job stays. After a failure the job is of no use.
  void ReadShapeDepot(krShapeDepotInt& job);
  // These follow the job: the version that calculated the toolpath, which may be empty, and the toolpath.
  misc::krstring ReadCalculatedVersionInfo();
  void ReadToolPath(cadcam::krToolPath& toolPath) { objects_ >> toolPath; }

  // Whether the file has what came with this version.
  bool IsFrom(uint32_t first) const { return version_ >= first; }
  uint32_t GetVersion() const { return version_; }
  std::vector<misc::krBILostData>& GetLostData() { return lostData_; }
  // As they stand in the file; raises until they have been read.
  const kr5axParams& GetParams() const { return *params_; }

  template <class... T>
  void CodeAll(T&... values) {
    (Code(values), ...);
  }
  template <misc::krBinaryValue T>
  void Code(T& value) {
    basic_.Read(value);
  }
  void Code(misc::krstring& text) { basic_.Read(text); }
  void Code(const misc::krFile& file) { basic_.Read(file); }
  void CodeSize(uint64_t& size) { size = basic_.ReadSize(); }
  void Code(cadcam::krTPoint2d<double>& point) { objects_ >> point; }
  void Code(cadcam::krTPoint3d<double>& point) { objects_ >> point; }
  void Code(krPointList& points) { objects_.GetHelper() >> points; }
  void Code(misc::krAutoPointer<cadcam::krTMesh<double>>& mesh) { objects_.GetHelper() >> mesh; }
  void Code(misc::krAutoPointer<const cadcam::krTMesh<double>>& mesh) {
    mesh = Read<misc::krAutoPointer<cadcam::krTMesh<double>>>();
  }
  void Code(cadcam::kr3dBoundingBox<double>& box) { CodeAll(box.min, box.max); }
  void Code(krMeshArray& meshes);
  void Code(krCurveInt& curve);
  void Code(krCurvArray& curves);
  void Code(krSurfaceInt& surface);
  void Code(krSurfArray& surfaces);
  void Code(krDynParamStores& stores);
  void Code(krGeoSetInt& geoSet);
  void Code(krOnTheFly5axData& data);
  void Code(kr5axParams& params);
  // An object that isn't there leaves the pointer as it is.
  void Code(misc::krAutoPointer<cadcam::krToolPath>& toolPath);
  void Code(misc::krAutoPointer<cadcam::krTool>& tool);

  template <class T, class Function>
  void Role(const krRole<T>&, const Function& set, uint32_t first = 0) {
    if (!IsFrom(first) || !Read<bool>()) return;
    if constexpr (std::is_same_v<T, krCurve>)
      set(krCurve(Read<krCurveInt>()));
    else
      set(Read<T>());
  }
  // Lists grow as their elements arrive. A count below 0 stands for none.
  template <class Count = uint64_t, class Elements, class Function>
  void List(Elements& list, Function code) {
    list.clear();
    for (Count rest = ReadCount<Count>(); rest > 0; --rest) code(list.emplace_back());
  }

 private:
  template <class T>
  T Read() {
    T value{};
    Code(value);
    return value;
  }
  template <class Count>
  Count ReadCount() {
    if constexpr (std::is_same_v<Count, uint64_t>)
      return basic_.ReadSize();
    else
      return Read<Count>();
  }
  uint32_t ReadHead(bool isVerified);
  misc::krAutoPointer<cadcam::kr2dGeometry<double>> ReadGeometry(int depth);
  krDynParamStore ReadStore(int depth);
  krDynParamDescriptor ReadDescriptor();
  template <class T>
  void ReadValues(krDynParamStore& store, int parameter,
                  void (krDynParamStore::*set)(const krDynParamSelector&, T));

  std::vector<misc::krBILostData>& lostData_;
  misc::krBIBasicTypes basic_;
  uint32_t version_;
  cadcam::krBICadcamTypes2 objects_;
  misc::krAutoPointer<const kr5axParams> params_;
};
