// Files that hold a gouge checker, alone or with one question and its answer, to ask it again elsewhere.
#pragma once

#include "collision/checking/krgougechecker.h"

struct krGougeCheckerSerializerParams {
  bool omitMesh = false;
};

// Writing raises where the checker has no tool, and where the file can't be written; the old file then stays.
// Reading sets the checker's geometry and tool first; question and answer stay untouched when it fails. Any
// file is good enough for Deserialize, the others want the question of their kind.
class KR_EXPORT krGougeCheckerSerializer {
 public:
  using Params = krGougeCheckerSerializerParams;

  krGougeCheckerSerializer() = delete;

  static void Serialize(const misc::krstring& path, const krGougeChecker& checker, const Params& options);
  static void SerializeStaticCheck(const misc::krstring& path, const krGougeChecker& checker,
                                   const krGougeCheckerStaticCheckParams& params,
                                   const krGougeCheckerStaticCheckResult& result, const Params& options);
  static void SerializeDynamicCheck(const misc::krstring& path, const krGougeChecker& checker,
                                    const krGougeCheckerDynamicCheckParams& params,
                                    const krGougeCheckerDynamicCheckResult& result, const Params& options);
  static void SerializeProject(const misc::krstring& path, const krGougeChecker& checker,
                               const krGougeCheckerProjectParams& params,
                               const krGougeCheckerProjectResult& result, const Params& options);
  static void SerializeDegouge(const misc::krstring& path, const krGougeChecker& checker,
                               const krGougeCheckerDegougeParams& params,
                               const krGougeCheckerDegougeResult& result, const Params& options);

  static void Deserialize(const misc::krstring& path, krGougeChecker& checker);
  static void DeserializeStaticCheck(const misc::krstring& path, krGougeChecker& checker,
                                     krGougeCheckerStaticCheckParams& params,
                                     krGougeCheckerStaticCheckResult& result);
  static void DeserializeDynamicCheck(const misc::krstring& path, krGougeChecker& checker,
                                      krGougeCheckerDynamicCheckParams& params,
                                      krGougeCheckerDynamicCheckResult& result);
  static void DeserializeProject(const misc::krstring& path, krGougeChecker& checker,
                                 krGougeCheckerProjectParams& params, krGougeCheckerProjectResult& result);
  static void DeserializeDegouge(const misc::krstring& path, krGougeChecker& checker,
                                 krGougeCheckerDegougeParams& params, krGougeCheckerDegougeResult& result);
};
