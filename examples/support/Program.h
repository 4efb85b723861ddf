#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "MeshFile.h"
#include "QORResult.h"

/// The words of a command line after the program's name. Whatever is wrong with them throws
/// std::runtime_error with one clear sentence.
class Arguments {
 public:
  Arguments(std::vector<std::string> words, std::string usage);

  /// Takes `--name VALUE` out of the line, wherever it stands. Take the options before calling `Expect`.
  std::optional<std::string> TakeOption(const std::string& name);
  /// The same for an option without a value: whether it is there.
  bool TakeFlag(const std::string& name) { return std::erase(_words, name) > 0; }
  /// Throws, with the usage, unless so many words are left and none of them is an option.
  void Expect(std::size_t least, std::size_t most = Any) const;
  /// Throws, with the usage.
  [[noreturn]] void Refuse() const;

  std::size_t size() const { return _words.size(); }
  /// Counts from 0.
  const std::string& operator[](std::size_t i) const { return _words.at(i); }
  /// That word as a finite number.
  double Number(std::size_t i) const;

  static constexpr std::size_t Any = -1;

 private:
  std::vector<std::string> _words;
  std::string _usage;
};

/// Throws std::runtime_error unless the whole word is a finite number.
double ToNumber(const std::string& word);

/// The whole of `main`. Prints the help for `--help`: a line "name ARGUMENTS", then what the program does.
/// Otherwise it calls `run`, and turns its exception into one sentence on the standard error output and the
/// exit code 1.
int RunProgram(int argc, char** argv, const char* help, const std::function<void(Arguments&)>& run);

/// Throws std::runtime_error, saying that `what` failed and why, when the code is below 0.
void Check(HRESULT code, const std::string& what);

/// Writes a whole file. Throws std::runtime_error when it cannot, and leaves no part of it.
void WriteText(const std::string& fileName, const std::string& text);

/// The volume that a closed mesh encloses; negative when its triangles look inwards.
double GetVolume(const Mesh& mesh);
double GetArea(const Mesh& mesh);
/// The diagonal of the box around the triangles. Some files hold far points that none of these uses.
double GetSize(const Mesh& mesh);
/// How far a file may have moved the points of a part, because it keeps only some digits of each number, or
/// floats. Parts that are designed in round numbers lose nothing by few digits.
double GetRounding(const Mesh& mesh);

/// Adds up the time that the library works, without reading and writing files.
class Stopwatch {
 public:
  /// Calls `work` and gives what it returns.
  template <class Work>
  auto Time(const Work& work) {
    struct Lap {
      double& seconds;
      double start = Now();
      ~Lap() { seconds += Now() - start; }
    } lap{_seconds};
    return work();
  }

  /// The last line of a program that makes no body: "seconds S".
  void Report() const;
  /// The last line of a program that makes one: "triangles N volume V area A seconds S".
  void Report(const Mesh& result) const;

 private:
  static double Now();

  double _seconds = 0;
};
