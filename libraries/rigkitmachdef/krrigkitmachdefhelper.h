// What post-processors ask of a machine: where its tool and workpiece are, and what carries them.
#pragma once

#include "rigkitmachdef/krrigkitmachdef.h"

namespace rigkit {

// Functions that take a machine look into its main tree.
class KR_EXPORT krRigkitMachDefHelper {
 public:
  using ObjectMap = krRigkitMachDef::ObjectMap;
  using Names = krRigkitMachDef::Names;
  using Object = krRigkitMachDef::Object;
  krRigkitMachDefHelper() = delete;

  // Of all objects whose kind is in the mask, in ascending order; 0 takes all kinds.
  static Names GetObjectNames(const ObjectMap& objects, uint32_t mask);
  // "tool" if there is one, else the first held tool by name; for workpieces "workpiece", then "werkstueck".
  // Empty without any.
  static misc::krstring GetToolObjectName(const ObjectMap& objects);
  static misc::krstring GetWorkpieceObjectName(const ObjectMap& objects);
  // The object itself if it is a workpiece, else the first by name of those that it carries. Raises 178
  // without one.
  static misc::krstring GetWorkpieceOfObject(const ObjectMap& objects, const misc::krstring& name);

  // Whether the name is the root itself or an object that it carries.
  static bool IsInSubtree(const ObjectMap& objects, const misc::krstring& root, const misc::krstring& name);
  // All objects of a kind that the named one carries, each before its own children.
  static Names CollectDescendantNames(const ObjectMap& objects, const misc::krstring& name, krObjType type);
  // The first of them, and the first among the direct children. Empty without one.
  static misc::krstring FindDescendantOfType(const ObjectMap& objects, const misc::krstring& name,
                                             krObjType type);
  static misc::krstring FindChildOfType(const ObjectMap& objects, const misc::krstring& name, krObjType type);

  // Empty for a top object and for an unknown one.
  static Object GetParentObject(const krRigkitMachDef& machine, const misc::krstring& name,
                                const misc::krstring& magazine = {});
  // The parent if it is a fixed transform or a mount adapter, else empty.
  static misc::krAutoPointer<mkdCoordinateTransform> GetParentTransform(const krRigkitMachDef& machine,
                                                                        const misc::krstring& name);
  // All that carry the object and whose kind is in the mask, from the top down.
  static std::vector<Object> CollectAncestors(const krRigkitMachDef& machine, const misc::krstring& name,
                                              uint32_t mask);

  // Puts the magazine's objects in place of all that the target carries. They stay in the magazine too. An
  // unknown target is passed over.
  static void MountMagazine(krRigkitMachDef& machine, const misc::krstring& target,
                            const misc::krstring& magazine);
  static void RemoveDescendants(krRigkitMachDef& machine, const misc::krstring& name);
};

}  // namespace rigkit
