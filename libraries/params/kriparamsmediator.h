// What a host's parameter object tells of itself.
#pragma once

class krIParamsMediator {
 public:
  virtual ~krIParamsMediator() = default;
  virtual bool GetAdaptiveFlag() const = 0;
  virtual bool IsDefault() const = 0;
};
