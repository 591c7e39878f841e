// Turns the kinematics of a machine and its post definitions into what post-processors need.
#pragma once

#include "post/krpostdefinition.h"
#include "rigkitmachdef/krrigkitmachdef.h"

struct krPostDefinitionInputOptions {
  using krstring = misc::krstring;

  krstring id{};                         // of the definition asked for; empty: the first
  krstring toolName{}, workpieceName{};  // of the objects in use, in place of what that definition says
  bool readAll = false;                  // all definitions, not only the one asked for
  bool interpretOnly = false;            // go by the kinematics, whatever the definition says
  bool validations = true;               // post machines check themselves
  // Whether transforms above an axis raise 5126: post-processors can't go by them. The names of axes are
  // known all the same.
  bool checkTransforms = true;
  bool checkSixAxes = false;  // a mill's third rotation must be fixed, and is folded into the others
  // Magazines that are mounted first, by the object that takes them.
  std::vector<std::pair<krstring, krstring>> magazineMounts{};
  // Axes that post-processors don't know, with their values, by definition. They replace those of the file.
  std::map<krstring, std::vector<std::pair<krstring, double>>> additionalAxes{};
};

class krPostDefinitionInput {
 public:
  using Options = krPostDefinitionInputOptions;

  // Reads everything. Raises krPostException for what can't be, 5071 for an unknown definition.
  explicit krPostDefinitionInput(const rigkit::krRigkitMachDef& machine, const Options& options = {});

  // At least one, also for a machine without post definitions.
  const std::vector<post::krPostDefinition>& GetDefinitions() const { return definitions_; }
  // The one asked for; null if it isn't there, which can only be when all are read.
  const post::krPostDefinition* GetCurrent() const;

 private:
  std::vector<post::krPostDefinition> definitions_;
  misc::krstring id_;
};
