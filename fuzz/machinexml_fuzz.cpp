// Damaged machine definitions end in an exception. Those that can be read can be written and read again, and
// are the same from then on.
#include <cstdlib>
#include <fstream>
#include <iostream>

#include "fuzz/startfuzzer.h"
#include "platform/os/messagebox.h"
#include "post/machine/krpostxmlreader.h"
#include "rigkitmachdef/files/krv2xmlreader.h"
#include "rigkitmachdef/files/krv2xmlwriter.h"
#include "rigkitmachdef/tests/everymachineobject.h"

namespace {

// The file is read twice, by one reader for the machine and by another for its post definitions,
// which are then handed to the machine. Either can throw.
misc::krAutoPointer<rigkit::krRigkitMachDef> Read(const misc::krstring& path) {
  const auto machine = rigkit::krV2XMLReader::Read(path);
  machine->SetPostDefinitions(krPostXMLReader().ReadFromMachineFile(path));
  return machine;
}

// Replaces the machine by what was read back, so the next call starts from the copy. The text
// returned is the one written before that reading. An exception aborts, as a machine that could be
// read must survive this.
std::string WriteAndRead(const ScratchFolder& folder, misc::krAutoPointer<rigkit::krRigkitMachDef>& machine) {
  const misc::krstring path = folder.Path("copy.xml");
  try {
    rigkit::krV2XMLWriter::Write(path, *machine);
    machine = Read(path);
  } catch (const misc::krException& exception) {
    std::cerr << "Read, but not again: " << misc::ToNarrowString(exception.GetMessageWithHistory()) << '\n';
    std::abort();
  }
  return folder.Stored("copy.xml");
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  os::SetMessageBoxHandler([](const std::wstring&, const std::wstring&, uint32_t) { return 1; });
  return StartFuzzer(*count, *arguments,
                     [](const std::string& path) { std::ofstream(path + "/seed") << kEveryMachineObject; });
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // One folder serves all inputs of the run; its files are stored anew for each.
  static const ScratchFolder folder;
  folder.Store("feeds.src", "source");
  folder.Store("damaged.xml", std::string(reinterpret_cast<const char*>(data), size));
  misc::krAutoPointer<rigkit::krRigkitMachDef> machine;
  try {
    machine = Read(folder.Path("damaged.xml"));
  } catch (const misc::krException&) {
    return 0;
  }
  // What a list can't say is lost at first.
  WriteAndRead(folder, machine);
  // The two are initialized from left to right, so first is the text after one round trip and
  // second the text after two. From there on nothing may change, not even the order of elements.
  const std::string first = WriteAndRead(folder, machine), second = WriteAndRead(folder, machine);
  if (first != second) {
    std::cerr << first << "\nbecomes\n" << second << '\n';
    std::abort();
  }
  return 0;
}
