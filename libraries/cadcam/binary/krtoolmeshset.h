// Tools and meshes under the numbers by which a posted toolpath refers to them.
#pragma once

#include <map>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krtool.h"
#include "misc/krstring.h"

namespace cadcam {

// Copies share the tools and the meshes.
struct KR_EXPORT krToolMeshSet {
  misc::krstring firstText, secondText;
  int32_t number = 0;
  double tolerance = 0;
  std::map<int32_t, misc::krAutoPointer<krTool>> tools;
  std::map<int32_t, misc::krAutoPointer<krTMesh<float>>> meshes;
  bool flag = false;

  // Puts the tool under number 0: a turning tool in its generic form, made with the set's tolerance. An empty
  // pointer changes nothing.
  void SetTool(const misc::krAutoPointer<krTool>& tool);
};

}  // namespace cadcam
