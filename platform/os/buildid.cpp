/*
 * Reads the linker's build ID from the notes of the loaded module that contains GetBuildId itself.
 * The loader lists its modules one by one, and the visit ends at the one whose loaded segments
 * cover that function's address.
 */
#include "platform/os/buildid.h"

#include <elf.h>
#include <link.h>

namespace os {

namespace {

// The loader's address of the note, which stands in the segment of notes.
std::string FindBuildId(const dl_phdr_info& module, const ElfW(Phdr) & segment) {
  const char* note = reinterpret_cast<const char*>(module.dlpi_addr + segment.p_vaddr);
  const char* end = note + segment.p_memsz;
  const auto align = [](size_t size) { return (size + 3) / 4 * 4; };
  while (note < end) {
    const auto& header = *reinterpret_cast<const ElfW(Nhdr)*>(note);
    const char* name = note + sizeof header;
    const char* content = name + align(header.n_namesz);
    // The length of the name counts its closing zero, hence 4 characters. With 20 bytes of
    // content, such a note takes 12 + 4 + 20 = 36 bytes.
    if (header.n_type == NT_GNU_BUILD_ID && std::string(name, header.n_namesz) == std::string("GNU", 4))
      return {content, header.n_descsz};
    note = content + align(header.n_descsz);
  }
  return {};
}

int VisitModule(dl_phdr_info* module, size_t, void* result) {
  const auto own = reinterpret_cast<ElfW(Addr)>(&GetBuildId) - module->dlpi_addr;
  bool isOwn = false;
  std::string id;
  for (int i = 0; i < module->dlpi_phnum; ++i) {
    const ElfW(Phdr)& segment = module->dlpi_phdr[i];
    // Unsigned: an address below the segment wraps to a huge value and fails the comparison too.
    isOwn |= segment.p_type == PT_LOAD && own - segment.p_vaddr < segment.p_memsz;
    if (segment.p_type == PT_NOTE && id.empty()) id = FindBuildId(*module, segment);
  }
  if (isOwn) *static_cast<std::string*>(result) = id;
  return isOwn;
}

}  // namespace

std::string GetBuildId() {
  std::string id;
  dl_iterate_phdr(VisitModule, &id);
  return id;
}

}  // namespace os
