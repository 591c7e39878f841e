// Machines for tests, written as the tree of their objects: "X(Y(part)) Z(C(tool))".
#pragma once

#include <map>
#include <sstream>

#include "misc/tests/scratchfolder.h"
#include "rigkitmachdef/files/krv2xmlreader.h"

using TestMachine = misc::krAutoPointer<rigkit::krRigkitMachDef>;

// A translation X, Y or Z, or a rotation A, B or C about the same directions; lower letters are more of them.
// S and T are fixed transforms: the identity until their base matrix is set. Other names are the tool and the
// workpiece.
struct TestAxis {
  cadcam::krTPoint3d<double> direction, point;
  double min = -100, max = 100;
};

inline bool IsRotation(char name) {
  return std::string_view("ABCabc").find(name) != std::string_view::npos;
}

inline TestAxis GetUsualAxis(char name) {
  const size_t number = std::string_view("XYZABCxyzabc").find(name) % 3;
  return {{double(number == 0), double(number == 1), double(number == 2)}, {}};
}

inline std::string ToXml(char name, const TestAxis& axis) {
  std::ostringstream text;
  text << "<axis id='" << name << "' type='" << (IsRotation(name) ? "rotation" : "translation") << "'";
  const char* const names[] = {"x", "y", "z", "rzx", "rzy", "rzz"};
  for (int i = 0; i < 6; ++i) {
    text << ' ' << names[i] << "='" << (i < 3 ? axis.direction[i] : axis.point[i - 3]) << "'";
  }
  text << " minvalue='" << axis.min << "' maxvalue='" << axis.max << "'>";
  return text.str();
}

inline TestMachine MakeTestMachine(const std::string& tree, const std::map<char, TestAxis>& axes = {}) {
  std::string text = "<machine_definition><machine_data name='m' version='1.8' units='metric'/>";
  std::vector<std::string> open;
  for (size_t i = 0; i < tree.size(); ++i) {
    if (tree[i] == ')') text += "</" + open.back() + ">", open.pop_back();
    if (tree.compare(i, 4, "tool") == 0)
      text += "<geometry name='tool' objtype='tool'/>", i += 3;
    else if (tree.compare(i, 4, "part") == 0) {
      text += "<geometry name='part' objtype='workpiece' clrr='1' clrg='1' clrb='1'/>", i += 3;
    } else if (tree[i] == 'S' || tree[i] == 'T') {
      open.push_back("transform");
      text += "<transform id='" + tree.substr(i, 1) + "' initialvalue='1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1'>";
    } else if (std::isalpha(tree[i])) {
      open.push_back("axis");
      const auto axis = axes.find(tree[i]);
      text += ToXml(tree[i], axis == axes.end() ? GetUsualAxis(tree[i]) : axis->second);
    }
  }
  const ScratchFolder folder;
  folder.Store("m.xml", text + "</machine_definition>");
  return rigkit::krV2XMLReader::Read(folder.Path("m.xml"));
}
