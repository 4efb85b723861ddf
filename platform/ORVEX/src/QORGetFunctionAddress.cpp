/*
 * Builds the file name, opens it with dlopen and finds the function with dlsym.
 */
#include "QORGetFunctionAddress.h"

#include <dlfcn.h>

#include <string>

void* QORGetFunctionAddress(const char* library, const char* function) {
  const std::string name = "lib" + std::string(library) + ".so";
  void* handle = dlopen(*library ? name.c_str() : nullptr, RTLD_NOW);
  return handle ? dlsym(handle, function) : nullptr;
}
