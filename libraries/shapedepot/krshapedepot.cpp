#include "shapedepot/krshapedepot.h"

#include "misc/settings/krcachingsettings.h"
#include "misc/threads/kropenmpparams.h"
#include "shapedepot/krhostinfo.h"
#include "shapedepot/krshapedepotint.h"

krShapeDepotInt::krShapeDepotInt(krShapeDepot::Units units)
    : krShapeDepotValues(units),
      toolPath(misc::MakeAutoPointer<cadcam::krToolPath>(units)),
      dataProxy(misc::MakeAutoPointer<kr5axDataProxy>()) {}

krShapeDepotInt::krShapeDepotInt(const krShapeDepotInt& other)
    : krShapeDepotValues(other),
      toolPath(misc::MakeAutoPointer<cadcam::krToolPath>(other.toolPath->Clone())),
      dataProxy(misc::MakeAutoPointer<kr5axDataProxy>()),
      lostData(other.lostData) {
  if (other.originalToolPath)
    originalToolPath = misc::MakeAutoPointer<cadcam::krToolPath>(other.originalToolPath->Clone());
  if (other.originalTPOrthoList)
    originalTPOrthoList = misc::MakeAutoPointer<krShapeDepot::krOrthoList>(*other.originalTPOrthoList);
}

krShapeDepot::krShapeDepot(Units units, const unsigned short&, const misc::krCompatibilityChecker& host) {
  host.Check();
  impl_ = std::make_unique<krShapeDepotInt>(units);
  impl_->versionInfo = BuildVersionInfo();
  impl_->systemInfo = BuildSystemInfo();
}

krShapeDepot::krShapeDepot(const krShapeDepot& other) {
  Copy(other);
}

const krShapeDepot& krShapeDepot::operator=(const krShapeDepot& other) {
  Copy(other);
  return *this;
}

void krShapeDepot::Copy(const krShapeDepot& other) {
  if (&other == this) return;
  auto copy = std::make_unique<krShapeDepotInt>(*other.impl_);
  if (!impl_) {
    impl_ = std::move(copy);
    return;
  }
  *impl_->toolPath = std::move(*copy->toolPath);
  impl_->dataProxy = copy->dataProxy;
  impl_->TakeOver(*copy);
}

krShapeDepot::~krShapeDepot() = default;

void krShapeDepot::SetToolInfo(const misc::krAutoPointer<cadcam::krTool>& tool) {
  impl_->tool = tool;
}
const misc::krAutoPointer<cadcam::krTool>& krShapeDepot::GetToolInfo() const {
  return impl_->tool;
}
void krShapeDepot::ClearToolInfo() {
  impl_->tool = {};
}

krShapeDepot::Units krShapeDepot::GetUnits() const {
  return impl_->params.GetUnits();
}
kr5axParams& krShapeDepot::GetMachParam() {
  return impl_->params;
}
const kr5axParams& krShapeDepot::GetMachParam() const {
  return impl_->params;
}
void krShapeDepot::SetMachParam(const kr5axParams& params) {
  impl_->params = params;
}
kr5axUIParams& krShapeDepot::Get5axUIParams() {
  return impl_->uiParams;
}
void krShapeDepot::SetIsUIParamsSerialized(bool isSerialized) {
  impl_->isUIParamsSerialized = isSerialized;
}

void krShapeDepot::SetUpdateHandler(interact::krUpdateHandlerInterface& handler) {
  impl_->updateHandler = &handler;
}
void krShapeDepot::SetOnTheFly5axDataHandler(krOnTheFly5axDataHandler& handler) {
  impl_->userOnTheFly5axDataHandler = &handler;
}
void krShapeDepot::SetFPEFlag(bool flag) {
  impl_->fpeFlag = flag;
}
bool krShapeDepot::GetFPEFlag() const {
  return impl_->fpeFlag;
}

const cadcam::krToolPath& krShapeDepot::CalcToolPath(krCollisionsReport& report, bool keepDataProxy) {
  if (!RunPatch()) impl_->CalcToolPath(report, keepDataProxy);
  SaveToRegistry();
  return *impl_->toolPath;
}

void krShapeDepot::Validate() const {
  impl_->Validate();
}

std::vector<misc::krException> krShapeDepot::BatchValidation() const {
  return impl_->BatchValidation();
}

const cadcam::krToolPath& krShapeDepot::GetToolPath() const {
  return *impl_->toolPath;
}
const misc::krAutoPointer<cadcam::krToolPath>& krShapeDepot::GetToolPathPtr() const {
  return impl_->toolPath;
}
void krShapeDepot::ClearCalculatedToolPath() {
  *impl_->toolPath = cadcam::krToolPath(impl_->toolPath->GetUnits());
}
const krOnTheFly5axData& krShapeDepot::GetOnTheFly5AxData() const {
  return impl_->onTheFlyData;
}
void krShapeDepot::SetOnTheFly5axData(const krOnTheFly5axData& data) {
  impl_->onTheFlyData = data;
}
const krCachingInfo& krShapeDepot::GetCachingInfo() const {
  return impl_->cachingInfoOut;
}

misc::krAutoPointer<krShapeDepot::krCalculatedToolpathHostInfo> krShapeDepot::GetCalculatedToolpathHostInfo()
    const {
  if (impl_->toolPathHostInfo.GetVersionInfo().IsEmpty()) return {};
  return misc::MakeAutoPointer<krCalculatedToolpathHostInfo>(impl_->toolPathHostInfo);
}

void krShapeDepot::SetCalcTimeMs(uint64_t time) {
  impl_->calcTimeMs = time;
}
uint64_t krShapeDepot::GetCalcTimeMs() const {
  return impl_->calcTimeMs;
}
void krShapeDepot::SetCPUFreq(uint64_t frequency) {
  impl_->cpuFreq = frequency;
}
uint64_t krShapeDepot::GetCPUFreq() const {
  return impl_->cpuFreq;
}
void krShapeDepot::SetVersionInfo(const misc::krstring& text) {
  impl_->versionInfo = text;
}
const misc::krstring& krShapeDepot::GetVersionInfo() const {
  return impl_->versionInfo;
}
void krShapeDepot::SetSystemInfo(const misc::krstring& text) {
  impl_->systemInfo = text;
}
const misc::krstring& krShapeDepot::GetSystemInfo() const {
  return impl_->systemInfo;
}
void krShapeDepot::SetHardwareInfo(const misc::krstring& text) {
  impl_->hardwareInfo = text;
}
misc::krstring krShapeDepot::GetHardwareInfo() const {
  return impl_->hardwareInfo.IsEmpty() ? BuildHardwareInfo() : impl_->hardwareInfo;
}

misc::krstring krShapeDepot::BuildVersionInfo() {
  return L"Version:" + misc::krCompatibilityChecker::GetVersionText() + L", Revision: " +
         misc::ToString(misc::krCompatibilityChecker::GetBuildNumber()) + L".";
}

misc::krstring krShapeDepot::BuildSystemInfo() {
#ifdef __OPTIMIZE__
  const wchar_t* buildType = L"Release";
#else
  const wchar_t* buildType = L"Debug";
#endif
  return misc::krCompatibilityChecker::GetPlatformName() + L", " + buildType + L", " +
         misc::krCompatibilityChecker::GetCompilerName() + L".";
}

misc::krstring krShapeDepot::BuildHardwareInfo() {
  return krHostInfo::GetProcessorName() + L"; Cores: " + misc::ToString(krOpenMPParams::GetThreadCount()) +
         L"/" + misc::ToString(krOpenMPParams::GetProcessorCount()) + L"; RAM: " +
         misc::ToString(krHostInfo::GetInstalledMemoryGb()) + L"GB; caching " +
         (misc::krCachingSettings::IsEnabled() ? L"enabled" : L"disabled") + L".";
}

void krShapeDepot::SetParamsStorage(misc::krParamStorage* storage) {
  misc::SetCustomParamStorage(storage);
}
misc::krParamStorage* krShapeDepot::GetParamsStorage() {
  return misc::GetCustomParamStorage();
}
void krShapeDepot::SetParamsStorageCustomFactory(misc::krParamsStorageCustomFactory* factory) {
  misc::SetCustomParamStorageFactory(factory);
}
misc::krParamsStorageCustomFactory* krShapeDepot::GetParamsStorageCustomFactory() {
  return misc::GetCustomParamStorageFactory();
}

krShapeDepot::krCollisionsReport::krCollisionsReport(const int& collisionInfo) {
  if (collisionInfo < 0 || collisionInfo > 1023)
    throw misc::krException(0, L"Unknown CollisionInfo type set in krCollisionsReport");
  info_.collisionInfo = collisionInfo;
}
