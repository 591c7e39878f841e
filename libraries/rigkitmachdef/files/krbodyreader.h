// Makes the bodies that a machine definition file describes.
#pragma once

#include "rigkitmachdef/krimachinestream.h"
#include "rigkitmachdef/krrigkitmachdef.h"
#include "rigkitmachdef/machinexml.h"
#include "rigkitmachdef/mkdgeometry.h"

namespace rigkit {

// Files that the definition has to keep go into the machine; the bodies don't.
class krBodyReader {
 public:
  krBodyReader(const krIMachineStream& stream, krRigkitMachDef& machine, bool loadMeshes)
      : stream_(stream), machine_(machine), loadMeshes_(loadMeshes) {}

  // From a "geometry" element.
  krRigkitMachDef::Object ReadBody(const TiXmlElement& element);

  struct MeshFile {
    misc::krstring path;
    mkdGeometry::Mesh mesh;  // empty, but there, for a file that is missing or damaged
    cadcam::krSTLHeaderData headerData{};
  };
  // Bodies that name one file share its mesh.
  const MeshFile& ReadMesh(const misc::krstring& name);

 private:
  using Object = krRigkitMachDef::Object;

  mmedia::krAppearance ReadAppearance(const TiXmlElement& element);
  void ReadReflectionMap(const TiXmlElement& element, mmedia::krTextureMap& map);
  MeshFile ReadStockMesh(const misc::krstring& name);
  Object ReadHeldTool(const TiXmlElement& element);
  Object MakeBody(const TiXmlElement& element, krObjType type, const MeshFile& file) const;
  misc::krstring KeepFile(const misc::krstring& name, const misc::krstring& defaultExtension = {});

  const krIMachineStream& stream_;
  krRigkitMachDef& machine_;
  bool loadMeshes_;
  std::map<misc::krstring, MeshFile> meshes_;  // by path
};

}  // namespace rigkit
