// A file named by its path, for what is stored in a file of its own, such as a machine definition.
#pragma once

#include "misc/krstring.h"

namespace misc {

class krFile {
 public:
  krFile() = default;
  explicit krFile(const krstring& name) : name_(name) {}

  const krstring& GetName() const { return name_; }
  void SetName(const krstring& name) { name_ = name; }

 private:
  krstring name_;
};

}  // namespace misc
