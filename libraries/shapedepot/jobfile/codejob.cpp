// A whole job, in the order of the file.
#include "shapedepot/jobfile/codemachinedefinition.h"
#include "shapedepot/jobfile/codemembers.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"
#include "shapedepot/jobfile/oldjobs.h"
#include "shapedepot/krshapedepotint.h"

namespace {

void CodeAxis(krBinOutput& file, const krAxisDefinition& axis) {
  // Both kinds of axis take the same shape in the file: the type, the base point and one further
  // point, which is either the end point or the direction.
  const bool hasEnd = axis.GetSelectionType() == krAxisDefinition::SelectionType::StartAndEndPoints;
  file.CodeAll(static_cast<uint8_t>(axis.GetSelectionType()), axis.GetBasePoint(),
               hasEnd ? axis.GetEndPoint() : axis.GetDirection());
}
void CodeAxis(krBinInput& file, krAxisDefinition& axis) {
  uint8_t type;
  cadcam::krTPoint3d<double> base, second;
  file.CodeAll(type, base, second);
  // Type 0 makes the second point an end point; any other number makes it a direction.
  type ? axis.SetBasePointAndDirection(base, second) : axis.SetBasePointAndEndPoint(base, second);
}

void CodeUIParams(krBinOutput& file, const kr5axUIParams& params) {
  file.Code(static_cast<int32_t>(params.GetUnits()));
  file.List(params.GetFileNames(), [&](const misc::krstring& name) { file.Code(name); });
  CodeAxis(file, params.GetAxisDefinition());
}
void CodeUIParams(krBinInput& file, kr5axUIParams& params) {
  int32_t units;
  std::vector<misc::krstring> names;
  file.Code(units);
  // The units come before the axis because the axis below is built from them.
  params.ChangeUnits(static_cast<krShapeDepot::Units>(units));
  file.List(names, [&](misc::krstring& name) { file.Code(name); });
  params.ClearFileNames();
  for (const misc::krstring& name : names) params.AddFileName(name);
  // UI parameters stand in jobs from version 2214 on, but their axis only from 2226. For version
  // 2220, say, reading ends here and no axis is set.
  if (!file.IsFrom(2226)) return;
  krAxisDefinition axis(params.GetUnits());
  CodeAxis(file, axis);
  params.SetAxisDefinition(axis);
}

void CodeOrthoList(krBinOutput& file, const misc::krAutoPointer<krShapeDepot::krOrthoList>& list) {
  // A null list and an empty one are written alike, as false, and reading false leaves the
  // target's list alone.
  const bool isPresent = list && !list->empty();
  file.Code(isPresent);
  if (isPresent) file.List(*list, [&](const auto& entry) { file.CodeAll(entry.first, entry.second); });
}
// Of parameters that count as equal the later direction holds.
void CodeOrthoList(krBinInput& file, misc::krAutoPointer<krShapeDepot::krOrthoList>& list) {
  bool isPresent;
  file.Code(isPresent);
  if (!isPresent) return;
  std::vector<std::pair<double, cadcam::krTPoint3d<double>>> entries;
  file.List(entries, [&](auto& entry) { file.CodeAll(entry.first, entry.second); });
  list = misc::MakeAutoPointer<krShapeDepot::krOrthoList>();
  for (const auto& [parameter, direction] : entries) (*list)[parameter] = direction;
}

void CodeByte(auto& file, auto value, const auto& set) {
  // The number has to fit in eight bits: 300 would come back as 44.
  auto byte = static_cast<uint8_t>(value);
  file.Code(byte);
  // The setter is called on reading only. Callers pass generic lambdas, whose bodies aren't
  // instantiated unless called, so constant records compile on writing.
  if constexpr (kIsInput<decltype(file)>) set(static_cast<decltype(value)>(byte));
}

void CodeCachingInfo(auto& file, auto& records) {
  file.List(records, [&](auto& record) {
    CodeByte(file, record.GetType(), [&](auto type) { record.SetType(type); });
    KR_CODE_MEMBER(record, RunIndex);
    KR_CODE_MEMBER(record, CacheFileName);
    KR_CODE_MEMBER(record, CacheFileSize);
    CodeByte(file, record.GetCacheFileAction(), [&](auto action) { record.SetCacheFileAction(action); });
  });
}

using HostInfo = krShapeDepot::krCalculatedToolpathHostInfo;
void CodeHostInfo(krBinOutput& file, const HostInfo& info) {
  file.CodeAll(info.GetVersionInfo(), info.GetSystemInfo(), info.GetHardwareInfo(), info.GetUsePatchFlg());
}
void CodeHostInfo(krBinInput& file, HostInfo& info) {
  misc::krstring version, system, hardware;
  bool usePatch;
  file.CodeAll(version, system, hardware, usePatch);
  info = HostInfo(version, system, hardware, usePatch);
}

void CodeTool(krBinOutput& file, const krShapeDepotInt& job) {
  file.Code(job.tool);
}
// A job whose file has no tool keeps the one that it had.
void CodeTool(krBinInput& file, krShapeDepotInt& job) {
  misc::krAutoPointer<cadcam::krTool> tool;
  file.Code(tool);
  // The conversion takes the parameters, so CodeJob has to code them before the tool. The fix-up
  // below gets the converted tool, or a null pointer when the file has none.
  if (tool) job.tool = tool = ConvertOldTool(tool, job.params, file.GetVersion(), file.GetLostData());
  FixUpOldJob(job, tool, file.GetVersion(), file.GetLostData());
}

// For a short time the frame stood outside the parameters.
void ReadOldFrame(krBinInput& file, kr5axParams& params) {
  // Versions 733, 734 and 735 hold these four points. For other versions nothing may be read here,
  // or all that follows would be read from the wrong place.
  if (!file.IsFrom(733) || file.IsFrom(736)) return;
  cadcam::krTPoint3d<double> origin, x, y, z;
  file.CodeAll(origin, x, y, z);
  params.SetWorkingCoordinateSystem({origin, x, y, z});
}

void CodeCalculation(auto& file, auto& job) {
  file.CodeSize(job.calcTimeMs);
  file.CodeSize(job.cpuFreq);
  if (file.IsFrom(502)) CodeCachingInfo(file, job.cachingInfoOut);
  bool withCachingInfo = job.withCachingInfo;
  file.Code(withCachingInfo);
  // Versions 500 and 501 store the flag without any records. It is read to keep the place in the
  // file, but not taken over.
  if constexpr (kIsInput<decltype(file)>)
    if (file.IsFrom(502)) job.withCachingInfo = withCachingInfo;
}

// One template serves both directions, so the order of its lines is the layout of the file. A new
// member needs a version check of its own, or older files would be read out of step.
void CodeJob(auto& file, auto& job) {
  file.CodeAll(job.jobText1, job.versionInfo, job.jobText3);
  if (file.IsFrom(750)) file.Code(job.systemInfo);
  if (file.IsFrom(1078)) file.Code(job.hardwareInfo);
  file.Code(job.params);
  if (file.IsFrom(2214)) {
    file.Code(job.isUIParamsSerialized);
    if (job.isUIParamsSerialized) CodeUIParams(file, job.uiParams);
  }
  file.Code(job.geoSet);
  if (file.IsFrom(297)) file.Code(job.onTheFlyData);
  CodeTool(file, job);
  if (file.IsFrom(4)) file.Code(job.originalToolPath);
  if (file.IsFrom(422)) CodeOrthoList(file, job.originalTPOrthoList);
  if (file.IsFrom(500)) CodeCalculation(file, job);
  // The frame goes into the parameters, so they must have been read before. Writing has no
  // counterpart, since the frame is no longer stored here.
  if constexpr (kIsInput<decltype(file)>) ReadOldFrame(file, job.params);
  if (file.IsFrom(947)) CodeMachineDefinition(file, job);
  if (file.IsFrom(2131)) CodeHostInfo(file, job.toolPathHostInfo);
}

}  // namespace

void krBinOutput::WriteShapeDepot(const krShapeDepotInt& job) {
  CodeJob(*this, job);
  // These two stand last, behind all that ReadShapeDepot reads. The toolpath is dereferenced, so a
  // job must have one to be written.
  CodeAll(job.calculatedVersionInfo, *job.toolPath);
}

// Leaves the stream in front of the calculated version info and the toolpath. The original
// toolpath is converted last, when the whole job is there.
void krBinInput::ReadShapeDepot(krShapeDepotInt& job) {
  CodeJob(*this, job);
  ConvertOriginalToolPath(job, version_);
}

// Before version 1116 the text isn't in the file, so nothing is consumed and an empty one is
// returned.
misc::krstring krBinInput::ReadCalculatedVersionInfo() {
  return IsFrom(1116) ? Read<misc::krstring>() : misc::krstring();
}
