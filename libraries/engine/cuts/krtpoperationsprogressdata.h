// How the progress of a calculation is divided between its operations.
#pragma once

#include <map>

#include "misc/krupdatehandlerexecutant.h"

class krTpOperationsProgressData {
 public:
  // They run in the order of their numbers. Strategies may have others in between.
  enum KnownOperations : int {
    CreateCuts = 4,
    Tilt = 10,
    CollCtrl = 18,
    CreateRealTP = 29,
    Write,
    PostWrite
  };

  explicit krTpOperationsProgressData(misc::krAutoPointer<interact::krUpdateHandlerExecutant> calculation)
      : calculation_(std::move(calculation)) {}

  // The fraction of the calculation, 0 to 1, that is done when each operation ends. It begins where the one
  // before it ends.
  void SetOperationsInfo(const std::map<int, double>& ends) { ends_ = ends; }

  // An executant for the whole operation. Operations without an end of their own take no share.
  misc::krAutoPointer<interact::krUpdateHandlerExecutant> GetZeroProgressUpdateHandler(
      int operation, const misc::krstring& name, uint64_t stepCount = 0) const;

 private:
  misc::krAutoPointer<interact::krUpdateHandlerExecutant> calculation_;
  std::map<int, double> ends_;
};
