/*
 * Turns one element of a machine definition into a body with its file path, mesh and appearance.
 * ReadBody settles the kind first: held tools go a way of their own, toolpaths only keep their
 * file, and the other kinds get a mesh before MakeBody picks the class. The reader caches meshes
 * by resolved path, so bodies share them only when one reader serves them. Units and version come
 * from the machine while bodies are made, so both have to be set there beforehand.
 */
#include "rigkitmachdef/files/krbodyreader.h"

#include "cadcam/stl/krstlreader.h"
#include "cadcam/toolparts/krtoolpartdefinition.h"
#include "cadcam/tools/krmills.h"
#include "misc/files/krfileutils.h"
#include "platform/os/debugoutput.h"
#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/mkdheldtool.h"

namespace rigkit {

using namespace xml;

namespace {

constexpr double kToolTolerance = 0.005;
// Used by ReadHeldTool for a part whose colour the element doesn't give in full, or isn't asked
// for.
constexpr mmedia::krColor kCutting{1.0f, 0.50196081f, 0.0f}, kNonCutting{0.5f, 0.5f, 0.5f},
    kArbor{0.75294119f, 0.75294119f, 0.75294119f}, kHolder{0, 1, 1};

// Case matters here, so GetType lowers the file name before it asks.
bool Contains(const krstring& text, const wchar_t* part) {
  return text.Wide().find(part) != std::wstring::npos;
}

// Definitions hold no dimensions of tools.
cadcam::krEndMill MakeDefaultTool() {
  constexpr auto kMetric = measures::krUnitsFactory::Metric;
  return cadcam::krEndMill({kMetric, 3.5, 2.5, 3.0, cadcam::CreateCylindricalHolder(2.5, 2.0, kMetric),
                            cadcam::CreateCylindricalArbor(2.5, 2.0, kMetric)});
}

// What stands behind a comma is ignored: no machine is refused for its colours.
float ToFraction(const krstring& name, const krstring& text) {
  // Without a comma, find gives npos and substr keeps the whole text. "0.5" stays as it is, while
  // "0,5" is cut to "0".
  return ToNumber(name, text.Wide().substr(0, text.Wide().find(L',')));
}

mmedia::krColor GetColor(const TiXmlElement& element, const Triple& triple) {
  Point color;
  for (int i = 0; i < 3; ++i) color[i] = ToFraction(triple[i], Get(element, triple[i]));
  return ToColor(color);
}

// All three numbers, or the fallback.
mmedia::krColor GetColor(const TiXmlElement& element, const Triple& triple, const mmedia::krColor& fallback) {
  return HasPoint(element, triple) ? GetColor(element, triple) : fallback;
}

float GetFraction(const TiXmlElement& element, const wchar_t* name) {
  const krstring text = Get(element, name);
  // Empty text counts as 0 and never reaches the number conversion.
  return text.IsEmpty() ? 0 : ToFraction(name, text);
}

// Empty for a file that doesn't exist under either of its names.
krstring FindMeshFile(const krstring& path) {
  const krstring found = misc::krFileUtils::FindIgnoringCase(path);
  if (!found.IsEmpty()) return found;
  misc::krFileName file(path);
  // Only this one name has a second one to try. The folder and the extension stay, so
  // "workpiece.stl" leads to "werkstueck.stl" beside it.
  if (!Is(ToLower(file.GetFileName()), L"workpiece.stl")) return {};
  file.SetName(L"werkstueck");
  return misc::krFileUtils::FindIgnoringCase(file.GetFullName());
}

// A damaged file leaves the mesh empty; other failures raise.
cadcam::krSTLHeaderData ReadFile(const krstring& path, cadcam::krTMesh<float>& mesh) {
  try {
    return cadcam::krSTLReader::ReadFile(path, mesh, {.useFileNormals = false});
  } catch (const misc::krException& exception) {
    // Only code 3501 goes on to the empty header at the end; any other code is raised again with
    // the path and its cause.
    if (exception.GetErrorCode() != 3501) throw krRigKitMachDefSemanticException(183, path, &exception);
    os::WriteDebugOutput(L"No mesh in " + path.Wide() + L"\n");
  } catch (const std::exception&) {
    throw krRigKitMachDefSemanticException(184, path);
  }
  return {};
}

// Old files leave the kind to the name.
krObjType GetType(const TiXmlElement& element) {
  krstring word = Get(element, L"objtype");
  const krstring name = Get(element, L"name"), file = ToLower(Get(element, L"geo"));
  if (word.IsEmpty()) {
    // The order of these tests decides. "toolpath1" begins with "tool" but is held back here, so
    // its file settles the kind: "a.asc" makes it a toolpath, "a.stl" a geometry. The file tests
    // look anywhere in the name, so "stl_1.asc" is a geometry, too.
    if (name.Wide().starts_with(L"tool") && !Contains(name, L"toolpath"))
      word = L"tool";
    else if (Is(name, L"werkstueck") || Is(name, L"workpiece"))
      word = L"workpiece";
    else if (Is(name, L"fixture") || Is(name, L"stock") || Is(name, L"initialstock"))
      word = name;
    else if (Contains(file, L"stl"))
      word = L"geometry";
    else if (Contains(file, L"asc"))
      word = L"toolpath";
  }
  for (const TypeWord& type : kBodyTypes) {
    if (Is(word, type.word)) return type.type;
  }
  // Reached by unknown words as well as by elements for which no guess above fitted.
  throw krRigKitMachDefSemanticException(181, word);
}

}  // namespace

krRigkitMachDef::Object krBodyReader::ReadBody(const TiXmlElement& element) {
  const krObjType type = GetType(element);
  // Held tools leave before the single colour is set below, as their parts are coloured one by
  // one.
  if (type == HeldTool) return ReadHeldTool(element);

  const krstring fileName = Get(element, L"geo");
  misc::krAutoPointer<mkdGeometry> body;
  if (type == ToolpathGeometry) {
    body = misc::MakeAutoPointer<mkdToolpathGeometry>(Get(element, L"name"), KeepFile(fileName),
                                                      machine_.GetUnits());
  } else {
    const bool isStock = type == StockGeometry || type == InitialStock;
    // This copies the entry, but the mesh in it is still the one that other bodies of the same
    // file use.
    const MeshFile file = isStock ? ReadStockMesh(fileName) : ReadMesh(fileName);
    // Workpieces get a stock that no file may stand behind.
    if (loadMeshes_ && !isStock && !file.path.IsEmpty() && FindMeshFile(file.path).IsEmpty())
      os::WriteDebugOutput(L"Missing mesh file " + file.path.Wide() + L"\n");
    // The result is used unchecked, so each class that MakeBody creates has to derive from
    // mkdPolygonalGeometry.
    const auto polygonal = MakeBody(element, type, file).DynamicCast<mkdPolygonalGeometry>();
    polygonal->SetHeaderData(file.headerData);
    body = polygonal;
  }
  mmedia::krAppearance appearance = ReadAppearance(element);
  appearance.SetColor(GetColor(element, kColor));
  body->SetAppearance(appearance);
  return body;
}

krRigkitMachDef::Object krBodyReader::MakeBody(const TiXmlElement& element, krObjType type,
                                               const MeshFile& file) const {
  const krstring name = Get(element, L"name");
  const auto units = machine_.GetUnits();
  // Held tools and toolpaths never get here, as ReadBody deals with them itself. Kinds without a
  // case become plain polygonal bodies.
  switch (type) {
    case WorkPiece:
      return misc::MakeAutoPointer<mkdWorkPiece>(name, file.mesh, file.path, units);
    case Fixture:
      return misc::MakeAutoPointer<mkdFixture>(name, file.mesh, file.path, units);
    case StockGeometry:
      return misc::MakeAutoPointer<mkdStockGeometry>(name, file.mesh, file.path, units);
    case InitialStock:
      return misc::MakeAutoPointer<mkdInitialStock>(name, file.mesh, file.path, units);
    case TailStock:
      return misc::MakeAutoPointer<mkdTailStock>(name, file.mesh, file.path, units);
    case WireEDMHead:
      return misc::MakeAutoPointer<mkdWireEDMHead>(name, file.mesh, file.path,
                                                   Get(element, L"associatedheadname"), units);
    default:
      return misc::MakeAutoPointer<mkdPolygonalGeometry>(name, file.mesh, file.path, units);
  }
}

krRigkitMachDef::Object krBodyReader::ReadHeldTool(const TiXmlElement& element) {
  const mmedia::krAppearance appearance = ReadAppearance(element);
  // Each part starts from a copy of the common appearance, so transparency and reflection are the
  // same for all and only the colour differs. A null triple means that the element isn't asked.
  const auto paint = [&](const Triple* triple, const mmedia::krColor& fallback) {
    mmedia::krAppearance part = appearance;
    part.SetColor(triple ? GetColor(element, *triple, fallback) : fallback);
    return part;
  };
  // The limit lies just below 1.2, so that a version of 1.2 held as a float counts as new, while
  // 1.1 is old. Old definitions give the cutting part the general colour, and arbor and
  // non-cutting part always get their fallbacks.
  const bool isOld = machine_.GetVersion() < 1.1999991f;
  const krHeldToolLook look{paint(&kHolderColor, kHolder), paint(isOld ? nullptr : &kArborColor, kArbor),
                            paint(isOld ? nullptr : &kNonCuttingColor, kNonCutting),
                            paint(isOld ? &kColor : &kCuttingColor, kCutting)};
  const auto tool =
      misc::MakeAutoPointer<mkdHeldTool>(Get(element, L"name"), MakeDefaultTool(), kToolTolerance,
                                         KeepFile(Get(element, L"geo")), look, machine_.GetUnits());
  tool->SetAppearance(appearance);
  return tool;
}

// Leaves the colour to the callers, which take it from different attributes.
mmedia::krAppearance krBodyReader::ReadAppearance(const TiXmlElement& element) {
  mmedia::krAppearance appearance;
  appearance.SetTransparency(GetFraction(element, L"alpha"));
  ReadReflectionMap(element, appearance.GetReflectionMap());
  return appearance;
}

void krBodyReader::ReadReflectionMap(const TiXmlElement& element, mmedia::krTextureMap& map) {
  map.SetWeight(GetFraction(element, L"reflectivity"));
  map.imageFile = KeepFile(Get(element, L"reflectivityBitmapFileName"), L"bmp");
  // Without an image the weight stays set, but no faces are looked for.
  if (map.imageFile.IsEmpty()) return;
  const auto& files = machine_.GetReferencedFiles();
  for (size_t i = 0; i < map.faces.size(); ++i) {
    const krstring path = misc::krFileName(map.imageFile).GetFolder() + mmedia::krTextureMap::kFaceNames[i];
    // Added before the lookup, so that an entry made for it can be found. A face without one keeps
    // what it had.
    machine_.AddReferencedFile(path);
    if (const auto found = files.find(path); found != files.end()) map.faces[i] = found->second;
  }
}

// Returns the same resolved path that it registers, so a body and the machine's list of files
// agree on it.
krstring krBodyReader::KeepFile(const krstring& name, const krstring& defaultExtension) {
  const krstring path = stream_.FindFile(name, defaultExtension);
  machine_.AddReferencedFile(path);
  return path;
}

// "wp" stocks belong to the simulation and are kept as they are. Where one is missing, a mesh may be there.
krBodyReader::MeshFile krBodyReader::ReadStockMesh(const krstring& name) {
  misc::krFileName file(name);
  if (!Is(ToLower(file.GetExtension()), L"wp")) return ReadMesh(name);
  // The mesh pointer stays null here, unlike the empty mesh that ReadMesh gives for a missing
  // file.
  if (!misc::krFileUtils::FindIgnoringCase(stream_.FindFile(name)).IsEmpty()) return {KeepFile(name), {}};
  // A missing "stock.wp" is thus looked for as "stock.stl".
  file.SetExtension(L"stl");
  return ReadMesh(file.GetFullName());
}

const krBodyReader::MeshFile& krBodyReader::ReadMesh(const krstring& name) {
  const krstring path = stream_.FindFile(name, L"stl");
  // References to entries of a std::map stay valid when others are added, so returning one is
  // possible.
  MeshFile& file = meshes_[path];
  // A set mesh marks a finished entry. It is assigned last, so after an exception from ReadFile
  // the next call tries again.
  if (file.mesh) return file;
  // The path as resolved from the definition is kept, even if the mesh is then read from a file
  // found under the other name.
  file.path = path;
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<float>>(machine_.GetUnits());
  const krstring existing = FindMeshFile(path);
  // If meshes aren't wanted or the file is missing, the mesh stays empty but still exists, in the
  // machine's units.
  if (loadMeshes_ && !existing.IsEmpty()) file.headerData = ReadFile(existing, *mesh);
  file.mesh = mesh;
  return file;
}

}  // namespace rigkit
