/*
 * Makes the last two notifications of the host's interface optional by giving them empty bodies,
 * and supplies a handler that can stand in where progress doesn't matter.
 */
#include "misc/krupdatehandlerinterface.h"

namespace interact {

void krUpdateHandlerInterface::BeginOperation(uint32_t) {}
void krUpdateHandlerInterface::ReportValue(uint64_t) {}
krUpdateHandlerInterface::~krUpdateHandlerInterface() = default;

void krUpdateHandlerGeneric::UpdateOperation(const krOperationProgressInfo&, bool) {}
void krUpdateHandlerGeneric::SetProgress(double) {}
void krUpdateHandlerGeneric::SetProgressValue(const double&) {}
bool krUpdateHandlerGeneric::IsAbortRequested() {
  return false;
}

}  // namespace interact
