// A machining job: the geometry, the tool and the parameters go in, a toolpath comes out.
//
// A host sets the roles of the geometry that its calculation method reads, a tool, the parameters and an
// update handler, and calls CalcToolPath. One thread at a time uses a job.
//
// Some of what a machinist must know comes as a warning, not as an error: of places that stay uncut, or that
// the holder runs into standing stock. Of the latter only impeller jobs warn: turn-milling and rotary
// machining don't look for it. Warnings go to standard error until os::SetMessageBoxHandler
// (platform/os/messagebox.h) has a handler that shows them.
#pragma once

#include <map>
#include <memory>

#include "cadcam/toolparts/krtool.h"
#include "cadcam/toolpath/krtoolpath.h"
#include "engine/job/kr5axdetailedcollinfo.h"
#include "engine/job/krcachinginfo.h"
#include "engine/job/kronthefly5axdata.h"
#include "engine/job/kronthefly5axdatahandler.h"
#include "mathdef/krangles.h"
#include "misc/krcompatibilitychecker.h"
#include "misc/krupdatehandlerinterface.h"
#include "misc/settings/krwinregorcustomparamstorage.h"
#include "misc/streams/krbasictypes.h"
#include "params/kr5axparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "shapedepot/kr5axuiparams.h"
#include "shapedepot/krgeosetint.h"
#include "shapedepot/krstltranslator.h"

struct krShapeDepotInt;
namespace rigkit {
class krRigkitMachDef;
}

namespace misc {
// Reserved for a host's internal use; there is nothing in it.
struct krInternalData {};
}  // namespace misc

class KR_EXPORT krShapeDepot {
 public:
  using Units = measures::krUnitsFactory::Units;
  class krCollisionsReport;
  class krCalculatedToolpathHostInfo;

  // The last argument records how the host's file was compiled; one that doesn't fit the library is reported
  // to the user. The interface version has no effect.
  explicit krShapeDepot(Units units, const unsigned short& interfaceVersion = 1,
                        const misc::krCompatibilityChecker& host = {});
  // A copy shares the tool, the machine and the handlers, and has everything else for itself. References to
  // the job's values stay good when another one is copied into it.
  krShapeDepot(const krShapeDepot& other);
  const krShapeDepot& operator=(const krShapeDepot& other);
  void Copy(const krShapeDepot& other);
  virtual ~krShapeDepot();

  // Geometry by role; see the tables in krgeosetint.h. Setting keeps a copy. What is read isn't changed by
  // anything that happens to the job later, and is an empty pointer for an absent role.
#define KR_ROLE(Role, Type, IsPresent)  \
  bool IsPresent() const;               \
  krRole<Type> Get##Role() const;       \
  void Set##Role(const Type& geometry); \
  void Remove##Role();
  KR_GEOMETRY_ROLES(KR_ROLE)
#undef KR_ROLE

  // Remove empties an entry, which keeps its place; Delete closes the gap. An index that isn't there raises
  // 2012. PocketBossDriveCurves differ: while there are none, only Set raises, and later
  // ArePocketBossDriveCurvesGroupPresent raises std::out_of_range.
#define KR_LIST(Entry, List, Type, Class)              \
  void Add##Entry(const Type& geometry);               \
  bool Are##Entry##Present(size_t index) const;        \
  bool Are##List##Present() const;                     \
  krRole<Type> Get##Entry(size_t index) const;         \
  std::vector<krRole<Type>> Get##List() const;         \
  size_t Get##List##Count() const;                     \
  void Set##Entry(const Type& geometry, size_t index); \
  void Set##List(const std::vector<Type>& geometries); \
  void Remove##Entry(size_t index);                    \
  void Delete##Entry(size_t index);                    \
  void Delete##List();
  KR_GEOMETRY_LISTS(KR_LIST)
#undef KR_LIST

  // A group's reference shows what is set later, too.
#define KR_GROUP(Group)                \
  const kr##Group& Get##Group() const; \
  void Set##Group(const kr##Group& geometry);
  KR_GEOMETRY_GROUPS(KR_GROUP)
#undef KR_GROUP

  // An earlier toolpath that some methods work on. Reading it without one raises 2029.
  void SetOriginalToolPath(const cadcam::krToolPath& toolPath);
  cadcam::krToolPath GetOriginalToolPath() const;
  bool HasOriginalToolPathSet() const;
  void RemoveOriginalToolPath();
  // Directions along it, by parameter. Parameters closer than the map's tolerance are the same.
  using krOrthoList = std::map<double, cadcam::krTPoint3d<double>, mathdef::krLess<double>>;
  void SetOriginalTPOrthoList(const krOrthoList& list);
  void SetOrthoAtParameterization(double parameter, const cadcam::krTPoint3d<double>& direction);
  const krOrthoList& GetOriginalTPOrthoList() const;  // raises without one
  bool HasOriginalTPOrthoList() const;                // false for an empty one
  void RemoveOriginalTPOrthoList();

  // The tool is shared with the host. It may be in other units than the job. For mills see
  // cadcam/tools/krmills.h.
  void SetToolInfo(const misc::krAutoPointer<cadcam::krTool>& tool);
  const misc::krAutoPointer<cadcam::krTool>& GetToolInfo() const;
  void ClearToolInfo();
  // Whether the tool's arbor or holder is given as a mesh, and that mesh. Raise without a tool.
  bool IsArborArrayPresent() const;
  bool IsHolderArrayPresent() const;
  krRole<krMeshArray> GetArborMesh() const;
  krRole<krMeshArray> GetHolderMesh() const;

  // Reads the machine tool from its definition file, for the host: it changes no toolpath. An empty path
  // takes it away. When that fails the old one stays. Copies of the job share it.
  void SetMachineDefinition(const misc::krstring& path);
  const misc::krAutoPointer<rigkit::krRigkitMachDef>& GetMachineDefinition() const;
  bool IsMachineDefinitionPresent() const;
  // Of the machine, in the order of its post-processor: from the workpiece to the tool where the first post
  // definition doesn't say otherwise. Empty without a machine. Raises krPostException for axes that no
  // post-processor can handle.
  std::vector<misc::krstring> GetRotationAxisNames() const;
  bool IsSimulationEnginePresent() const;

  Units GetUnits() const;
  kr5axParams& GetMachParam();
  const kr5axParams& GetMachParam() const;
  // The job takes on the units of these, too, and the part then counts in them. A preset in other units is
  // converted first: preset.ChangeUnits(job.GetUnits()).
  void SetMachParam(const kr5axParams& params);
  kr5axUIParams& Get5axUIParams();
  void SetIsUIParamsSerialized(bool isSerialized);  // whether job files hold them

  // The host keeps both alive. Without a data handler of its own a default one agrees to everything.
  void SetUpdateHandler(interact::krUpdateHandlerInterface& handler);
  void SetOnTheFly5axDataHandler(krOnTheFly5axDataHandler& handler);
  // True leaves floating-point errors to trap during calculations as the host has set them.
  void SetFPEFlag(bool flag);
  bool GetFPEFlag() const;

  // Calculates the toolpath; the reference stays good and shows the next one, too. What fails raises 2067
  // with the cause in its history: 6000 when the host cancels, 2015 without a tool, 2016 without an update
  // handler, 3514 for meshes with points that aren't finite. When memory runs out, it can be std::bad_alloc.
  // The last toolpath and its on-the-fly data are kept then. keepDataProxy marks the next calculation as one
  // that belongs to this one.
  const cadcam::krToolPath& CalcToolPath(krCollisionsReport& report, bool keepDataProxy = false);
  // Raises the first problem of the job that a calculation would meet at its start: no update handler (2016),
  // a wrong cut tolerance, no strategy for the method, or no geometry for it.
  void Validate() const;
  // All of them and a missing tool (2015), without raising; only geometry that can't be read does (2000).
  std::vector<misc::krException> BatchValidation() const;

  // The last toolpath; an empty one before the first. The reference stays good.
  const cadcam::krToolPath& GetToolPath() const;
  const misc::krAutoPointer<cadcam::krToolPath>& GetToolPathPtr() const;
  void ClearCalculatedToolPath();
  // What the last calculation left beside it.
  const krOnTheFly5axData& GetOnTheFly5AxData() const;
  const krCachingInfo& GetCachingInfo() const;
  // What the next one reads there. Stock that varies along a blade takes two calculations. For the first,
  // with VomCreateRails of krImpellerOffsetAndClearanceParams, the host sets rails without points, one for
  // each height: it gives them points, offsets of 0 beside them, and no toolpath. For the second, with
  // VomApplyOffsets, the host sets the offsets that it wants.
  void SetOnTheFly5axData(const krOnTheFly5axData& data);
  // Where the toolpath was calculated; empty without one.
  misc::krAutoPointer<krCalculatedToolpathHostInfo> GetCalculatedToolpathHostInfo() const;

  // Saves the whole job, with the toolpath. On any failure the old file stays as it was. The text is appended
  // as it is; with caching the cache files of the last calculation go into the file, too, for an opened job
  // those that are still there. The last argument has no effect.
  void Serialize(const misc::krstring& path, std::string text = {}, bool withCaching = false,
                 bool writerFlag = false);
  void Serialize(misc::krBinOutputStream& stream, bool writerFlag = false);
  // Opens a job. Tool and machine stay if the file has none; parameters that it lacks get their defaults. On
  // any failure the whole job stays as it was. Only with takeOver does the toolpath become the job's own;
  // else the job keeps the one that it had, and saves it. References to the job's values stay good, only
  // those to elements of lists in its parameters don't. A file that is damaged raises code 0, one of a later
  // version 2335, and one that is no job 0, 2013 or 10012.
  void Deserialize(const misc::krstring& path);
  void Deserialize(const misc::krstring& path, cadcam::krToolPath& toolPath, bool takeOver);
  // From the stream's position to its end: each job needs a stream of its own. Memory without a checksum
  // raises 3700 unless checking is skipped; other streams needn't have one. Without a pointer the toolpath
  // isn't read; with GetToolPathPtr() it becomes the job's own.
  void Deserialize(misc::krBinInputStream& stream, bool skipCheck = false,
                   misc::krAutoPointer<cadcam::krToolPath> toolPath = {});
  // What the last opened file lacked, or had to be changed.
  const std::vector<misc::krBILostData>& GetLostData() const;

  // Kept for the host and written to job files.
  void SetCalcTimeMs(uint64_t time);
  uint64_t GetCalcTimeMs() const;
  void SetCPUFreq(uint64_t frequency);
  uint64_t GetCPUFreq() const;
  void SetVersionInfo(const misc::krstring& text);
  const misc::krstring& GetVersionInfo() const;
  void SetSystemInfo(const misc::krstring& text);
  const misc::krstring& GetSystemInfo() const;
  void SetHardwareInfo(const misc::krstring& text);
  misc::krstring GetHardwareInfo() const;  // that of this computer unless another text was set

  // The texts for this library and this computer.
  static misc::krstring BuildVersionInfo();
  static misc::krstring BuildSystemInfo();
  static misc::krstring BuildHardwareInfo();

  // Where the library's settings live, for all jobs. Both stay the host's; null removes them.
  static void SetParamsStorage(misc::krParamStorage* storage);
  static misc::krParamStorage* GetParamsStorage();
  static void SetParamsStorageCustomFactory(misc::krParamsStorageCustomFactory* factory);
  static misc::krParamsStorageCustomFactory* GetParamsStorageCustomFactory();

  static misc::krInternalData GetKRInternalData() { return {}; }
  static void SetKRInternalData(const misc::krInternalData&) {}

 protected:
  krShapeDepotInt& GetInt() { return *impl_; }

 private:
  // The user's settings can have another program calculate; true when it has. They can also ask for a copy of
  // each calculated job.
  bool RunPatch();
  void SaveToRegistry();

  std::unique_ptr<krShapeDepotInt> impl_;
};

// What a calculation tells of collisions with the bodies that its method checks. Bodies that are not switched
// on in the collision control, and methods that check none, give 0, too.
class KR_EXPORT krShapeDepot::krCollisionsReport {
 public:
  using TrimmedMoveInfo = kr5axDetailedCollInfo::TrimmedMoveInfo;

  krCollisionsReport() = default;
  explicit krCollisionsReport(const int& collisionInfo);  // 0 to 1023, others raise
  explicit krCollisionsReport(const kr5axDetailedCollInfo& info) : info_(info) {}

  // 0 when nothing was found, and krCNCMove::kColliding (2) when moves collide, which have the same flag.
  // Other values don't occur.
  int GetCollisionInfo() const { return info_.collisionInfo; }
  // The same value, and none without collisions. What follows stays empty: methods that leave out moves warn
  // of it.
  const std::vector<int>& GetDistinctCollisionInfos() const { return info_.distinctCollInfos; }
  const std::vector<std::vector<TrimmedMoveInfo>>& GetTrimmedMoveInfoSections() const {
    return info_.trimmedMoveInfoSections;
  }
  bool IsContourTrimmed4Link() const { return info_.isContourTrimmed4Link; }
  void SetContourTrimmed4Link(bool isTrimmed) { info_.isContourTrimmed4Link = isTrimmed; }

 private:
  kr5axDetailedCollInfo info_;
};

class krShapeDepot::krCalculatedToolpathHostInfo {
 public:
  krCalculatedToolpathHostInfo() = default;
  krCalculatedToolpathHostInfo(const misc::krstring& version, const misc::krstring& system,
                               const misc::krstring& hardware, bool usePatch)
      : version_(version), system_(system), hardware_(hardware), usePatch_(usePatch) {}

  const misc::krstring& GetVersionInfo() const { return version_; }
  const misc::krstring& GetSystemInfo() const { return system_; }
  const misc::krstring& GetHardwareInfo() const { return hardware_; }
  const bool& GetUsePatchFlg() const { return usePatch_; }  // whether a patch program calculated it

 private:
  misc::krstring version_, system_, hardware_;
  bool usePatch_ = false;
};
