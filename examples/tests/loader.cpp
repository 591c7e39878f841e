// Loads a plugin that uses the library, runs it and unloads it.
#include <dlfcn.h>

#include <iostream>

int main() {
  void* const plugin = dlopen(PLUGIN, RTLD_NOW);
  if (!plugin) return std::cerr << dlerror() << "\n", 1;
  const bool passed = reinterpret_cast<bool (*)()>(dlsym(plugin, "Run"))();
  if (!passed) std::cerr << "The plugin failed.\n";
  dlclose(plugin);
  return passed ? 0 : 1;
}
