#pragma once

#include <fstream>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "QORExport.h"

/// Tools for callers who trace their planning objects as JavaScript, into the file that the environment
/// variable PPJSStream names. One thread dumps at a time.
namespace PPJSStream {

using CodeRange = std::pair<std::streampos, std::streampos>;

/// Returns the stream of the trace file, which the first call opens. Without the variable it stays closed,
/// and writing has no effect.
QOR_EXPORT std::ofstream& jsout();
QOR_EXPORT std::string jsout_filename();

/// Returns a new identifier that begins with the prefix, and "null" for no object.
QOR_EXPORT std::string BuildID(const void* object, std::string prefix);
QOR_EXPORT void RegisterIDJS(const void* object, std::string id);
/// Returns the identifier of an object, and an empty text for one that was not registered.
QOR_EXPORT std::string GetIDJS(const void* object);
/// Notes where in the trace the code stands that builds an object.
QOR_EXPORT void RegisterContructorCode(const void* object, CodeRange range);
QOR_EXPORT CodeRange GetContructorCode(const void* object);
QOR_EXPORT std::string jsonstr(const std::vector<double>& values);

/// Guards a dump. Only the outermost guard calls `before` and, when it ends, `after`.
class QOR_EXPORT ProtectRecursiveDump {
 public:
  ProtectRecursiveDump(const void* object, const std::function<void()>& before, std::function<void()> after);
  virtual ~ProtectRecursiveDump();
  /// Returns true if the guard stands inside another one.
  bool isDumping() const { return _wasDumping; }
  void SetStreamOutput(std::function<void()> after) { _after = std::move(after); }
  static void nodumpjs() {}

 private:
  std::function<void()> _after;
  bool _wasDumping;
};

/// The same for the code that builds an object, which replaces its earlier code if that was the last written.
class QOR_EXPORT ProtectRecursiveDumpConstructor {
 public:
  ProtectRecursiveDumpConstructor(void* object, const std::function<void()>& before,
                                  std::function<void()> after);
  virtual ~ProtectRecursiveDumpConstructor();
  bool isDumping() const { return _wasDumping; }
  void SetStreamOutput(std::function<void()> after) { _after = std::move(after); }

 private:
  void* _object;
  std::streampos _start;
  std::function<void()> _after;
  bool _wasDumping;
};

}  // namespace PPJSStream
