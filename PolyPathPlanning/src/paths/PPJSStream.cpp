/*
 * Writes a JavaScript trace to the file named by the environment variable PPJSStream, and keeps
 * identifiers and code ranges per object. Scope guards share the flag dumping, so that calls made
 * inside a traced call do not write their own before and after text. Without an open file the
 * callbacks are skipped.
 */
#include "PPJSStream.h"

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <iostream>
#include <locale>
#include <map>
#include <sstream>

#include "QORGetEnv.h"

namespace PPJSStream {
namespace {

struct Trace {
  Trace() {
    const char* name = QORGetEnv("PPJSStream");
    if (!name) return;
    stream.open(name);
    std::cout << "Try Open PPJSStream=" << name << (stream.is_open() ? " OK\n" : " KO\n");
    if (!stream.is_open()) return;
    fileName = name;
    stream << "\nrequire.config({ async: false, paths: process.paths }); \n"
              "require(\"binary!OKTConsole\", function () {  });\n"
              "require(\"binary!PPJS\", function () {});\n"
              "PP = Korvalt.PP; // shorter alias\n";
  }

  std::ofstream stream;
  std::string fileName;
};

Trace& GetTrace() {
  // Opened on first use and once only; later changes of the environment variable have no effect.
  static Trace trace;
  return trace;
}

bool dumping = false;
std::atomic<std::uint64_t> nextId = 0;
std::map<const void*, std::string> identifiers;
std::map<const void*, CodeRange> constructorCode;

void CallIfOutermost(bool wasDumping, const std::function<void()>& write) {
  if (!wasDumping && jsout().is_open() && write) write();
}

}  // namespace

std::ofstream& jsout() { return GetTrace().stream; }
std::string jsout_filename() { return GetTrace().fileName; }

std::string BuildID(const void* object, std::string prefix) {
  // The counter is shared by all prefixes: "Box" and then "Path" may give Box_0 and Path_1. Null
  // uses up no number.
  return object ? prefix + "_" + std::to_string(nextId++) : "null";
}
void RegisterIDJS(const void* object, std::string id) { identifiers[object] = std::move(id); }
std::string GetIDJS(const void* object) { return identifiers[object]; }
void RegisterContructorCode(const void* object, CodeRange range) { constructorCode[object] = range; }
CodeRange GetContructorCode(const void* object) { return constructorCode[object]; }

std::string jsonstr(const std::vector<double>& values) {
  std::ostringstream text;
  // A locale with a decimal comma would turn 1.5 into two array elements.
  text.imbue(std::locale::classic());
  for (size_t i = 0; i < values.size(); ++i) text << (i ? "," : "") << values[i];
  return "double_stdvector.fromJsArray([" + text.str() + "])";
}

ProtectRecursiveDump::ProtectRecursiveDump(const void*, const std::function<void()>& before,
                                           std::function<void()> after)
    : _after(std::move(after)), _wasDumping(std::exchange(dumping, true)) {
  CallIfOutermost(_wasDumping, before);
}

ProtectRecursiveDump::~ProtectRecursiveDump() {
  // Restored before the callback runs, so a guard created inside the outermost callback counts as
  // outermost again and writes.
  dumping = _wasDumping;
  CallIfOutermost(_wasDumping, _after);
  jsout().flush();
}

ProtectRecursiveDumpConstructor::ProtectRecursiveDumpConstructor(void* object,
                                                                 const std::function<void()>& before,
                                                                 std::function<void()> after)
    : _object(object),
      _start(jsout().tellp()),
      _after(std::move(after)),
      _wasDumping(std::exchange(dumping, true)) {
  // When a base class constructor was traced just before for the same object, its code is
  // replaced. If that code spans 100 to 160 and this guard starts at 160, writing resumes at 100.
  // Any text written in between makes the positions differ, and both pieces stay.
  if (const CodeRange earlier = GetContructorCode(object); jsout().is_open() && earlier.second == _start) {
    _start = earlier.first;
    // Seeking comes before the resize because it flushes buffered text, which would otherwise
    // reach the file after the cut.
    jsout().seekp(_start);
    // Shorter code would leave the end of the earlier one standing.
    std::error_code ignored;
    std::filesystem::resize_file(jsout_filename(), std::streamoff(_start), ignored);
  }
  CallIfOutermost(_wasDumping, before);
}

ProtectRecursiveDumpConstructor::~ProtectRecursiveDumpConstructor() {
  dumping = _wasDumping;
  CallIfOutermost(_wasDumping, _after);
  // Registered after the callback so that the range includes its text; a further derived
  // constructor can then replace the whole piece.
  RegisterContructorCode(_object, {_start, jsout().tellp()});
}

}  // namespace PPJSStream
