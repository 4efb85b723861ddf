#include "QORGetFunctionAddress.h"

#include <dlfcn.h>

#include <string>

void* QORGetFunctionAddress(const char* library, const char* function) {
  void* handle = dlopen(("lib" + std::string(library) + ".so").c_str(), RTLD_NOW);
  return handle ? dlsym(handle, function) : nullptr;
}
