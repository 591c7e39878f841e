// What the dumps of a job consist of: the geometry of each role, with the names of its files.
#pragma once

#include <exception>
#include <functional>
#include <variant>

#include "shapedepot/krshapedepot.h"

enum class JobDump { Iges, Stl, Text, Hints };

struct DumpedGeometry {
  using Geometry = std::variant<krRole<krMeshArray>, krRole<krSurfArray>, krRole<krCurvArray>,
                                krRole<krCurve>, krRole<krPointList>>;

  // The name of the file without its extension. After a calculation files have another one, so that they can
  // stand beside those from before.
  misc::krstring GetFileName(bool isAfterCalculation = false) const;
  // Whether there is nothing in it. Single curves always count.
  bool IsEmpty() const;

  misc::krstring role;    // such as "SurfDrive"
  misc::krstring entry;   // of a list, such as "_2"
  misc::krstring prefix;  // under which hosts are told of all entries of a list; empty where each file counts
  Geometry geometry;      // never an empty pointer
};

// People dump jobs that have something wrong with them. A part of a dump that fails costs only itself: the
// others are written, and the first failure is raised at the end.
class DumpParts {
 public:
  template <class Function>
  void Run(const Function& part) {
    try {
      part();
    } catch (...) {
      if (!failure_) failure_ = std::current_exception();
    }
  }
  void Finish() const {
    if (failure_) std::rethrow_exception(failure_);
  }

 private:
  std::exception_ptr failure_;
};

// Calls the function with all that the job has for the dump, in the dump's order, each time as a part of its
// own.
void DumpGeometry(const krShapeDepot& job, JobDump dump, DumpParts& parts,
                  const std::function<void(const DumpedGeometry&)>& write);
