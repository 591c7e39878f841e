#include "post/machine/krpostdefinitioninput.h"
#include "post/machine/krpostxmlreader.h"
#include "rigkitmachdef/files/krv2xmlreader.h"
#include "rigkitmachdef/krengine.h"
#include "shapedepot/krshapedepotint.h"

void krShapeDepotValues::SetMachineDefinition(const misc::krstring& path, bool ownFolderOnly) {
  misc::krAutoPointer<rigkit::krRigkitMachDef> machine;
  misc::krAutoPointer<motrex::krEngine> engine;
  if (!path.IsEmpty()) {
    machine = rigkit::krV2XMLReader::Read(
        path, {.defaultUnits = params.GetUnits(), .ownFolderOnly = ownFolderOnly});
    krPostXMLReader reader;
    reader.SetDefaultSettings(post::krORXParam::MakeJobDefaults(params.GetUnits(), {}));
    machine->SetPostDefinitions(reader.ReadFromMachineFile(path));
    engine = misc::MakeAutoPointer<motrex::krEngine>(motrex::krSimulationOptions(), path);
  }
  machineDefinition = machine;
  simulationEngine = engine;
}

void krShapeDepot::SetMachineDefinition(const misc::krstring& path) {
  impl_->SetMachineDefinition(path);
}
const misc::krAutoPointer<rigkit::krRigkitMachDef>& krShapeDepot::GetMachineDefinition() const {
  return impl_->machineDefinition;
}
bool krShapeDepot::IsMachineDefinitionPresent() const {
  return impl_->machineDefinition.IsSet();
}
std::vector<misc::krstring> krShapeDepot::GetRotationAxisNames() const {
  if (!impl_->machineDefinition) return {};
  const krPostDefinitionInput input(*impl_->machineDefinition, {.checkTransforms = false});
  const std::vector<misc::krstring>& names = input.GetCurrent()->axisNames;  // the first three are X, Y and Z
  return {names.begin() + std::min<ptrdiff_t>(3, std::ssize(names)), names.end()};
}
bool krShapeDepot::IsSimulationEnginePresent() const {
  return impl_->simulationEngine.IsSet();
}
