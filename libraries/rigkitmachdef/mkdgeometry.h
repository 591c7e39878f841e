// The bodies of a machine.
//
// Meshes never change: a body that is scaled or gets another shape gets another mesh. So clones share them.
#pragma once

#include "cadcam/stl/krstlheader.h"
#include "rigkitmachdef/krappearance.h"
#include "rigkitmachdef/mkdkinematicobject.h"

namespace rigkit {

class KR_EXPORT mkdGeometry : public mkdKinematicObject {
 public:
  using Mesh = misc::krAutoPointer<const cadcam::krTMesh<float>>;

  void Scale(Units, const double&) override {}
  void SetCoordinateSystem(const Matrix& matrix) override;

  const mmedia::krAppearance& GetAppearance() const { return appearance_; }
  // The first one also becomes the defined appearance, even after SetDefinedAppearance.
  void SetAppearance(const mmedia::krAppearance& appearance);
  // What the machine's file says, however the body looks now. It is what files are written from.
  const mmedia::krAppearance& GetDefinedAppearance() const { return definedAppearance_; }
  void SetDefinedAppearance(const mmedia::krAppearance& appearance) { definedAppearance_ = appearance; }

  // The full path of the file that the body came from, or is named after.
  const misc::krstring& GetFileName() const { return fileName_; }

 protected:
  mkdGeometry(const misc::krstring& name, const misc::krstring& fileName, Units units)
      : mkdKinematicObject(name, units), fileName_(fileName) {}

  void SetFileName(const misc::krstring& fileName) { fileName_ = fileName; }
  void DropGeometry() override;

 private:
  mmedia::krAppearance appearance_, definedAppearance_;
  bool isAppearanceDefined_ = false;
  misc::krstring fileName_;
};

// Where the toolpath is shown.
class KR_EXPORT mkdToolpathGeometry : public mkdObjectOf<mkdToolpathGeometry, mkdGeometry> {
 public:
  mkdToolpathGeometry(const misc::krstring& name, const misc::krstring& fileName, Units units)
      : mkdObjectOf(name, fileName, units) {}
};

// A part of the machine; the other bodies that have a mesh derive from it.
class KR_EXPORT mkdPolygonalGeometry : public mkdObjectOf<mkdPolygonalGeometry, mkdGeometry> {
 public:
  mkdPolygonalGeometry(const misc::krstring& name, const Mesh& mesh, const misc::krstring& fileName,
                       Units units)
      : mkdObjectOf(name, fileName, units), mesh_(mesh) {}
  // Takes the simulation's mesh if there is one.
  mkdPolygonalGeometry(const mkdPolygonalGeometry& other);

  // Converts the mesh.
  void Scale(Units units, const double& factor) override;

  // May be empty. While a simulation runs it is the simulation's.
  virtual Mesh GetMesh() const;
  virtual void SetMesh(const Mesh& mesh);
  void SetMesh(const Mesh& mesh, const misc::krstring& fileName);

  // Colour and material of the STL file, which it is written with again.
  const cadcam::krSTLHeaderData& GetHeaderData() const { return headerData_; }
  void SetHeaderData(const cadcam::krSTLHeaderData& headerData) { headerData_ = headerData; }

 protected:
  void DropGeometry() override;

 private:
  void GiveToNode(const Mesh& mesh) const;

  Mesh mesh_;
  cadcam::krSTLHeaderData headerData_;
};

class KR_EXPORT mkdWorkPiece : public mkdObjectOf<mkdWorkPiece, mkdPolygonalGeometry> {
 public:
  using mkdObjectOf::mkdObjectOf;
};

class KR_EXPORT mkdFixture : public mkdObjectOf<mkdFixture, mkdPolygonalGeometry> {
 public:
  using mkdObjectOf::mkdObjectOf;
};

class KR_EXPORT mkdStockGeometry : public mkdObjectOf<mkdStockGeometry, mkdPolygonalGeometry> {
 public:
  using mkdObjectOf::mkdObjectOf;
};

// The stock as it was before anything was cut.
class KR_EXPORT mkdInitialStock : public mkdObjectOf<mkdInitialStock, mkdPolygonalGeometry> {
 public:
  using mkdObjectOf::mkdObjectOf;
};

class KR_EXPORT mkdTailStock : public mkdObjectOf<mkdTailStock, mkdPolygonalGeometry> {
 public:
  using mkdObjectOf::mkdObjectOf;
};

class KR_EXPORT mkdWireEDMHead : public mkdObjectOf<mkdWireEDMHead, mkdPolygonalGeometry> {
 public:
  mkdWireEDMHead(const misc::krstring& name, const Mesh& mesh, const misc::krstring& fileName,
                 const misc::krstring& associatedHeadName, Units units)
      : mkdObjectOf(name, mesh, fileName, units), associatedHeadName_(associatedHeadName) {}

  // The head that the wire belongs to.
  const misc::krstring& GetAssociatedHeadName() const { return associatedHeadName_; }

 private:
  misc::krstring associatedHeadName_;
};

}  // namespace rigkit
