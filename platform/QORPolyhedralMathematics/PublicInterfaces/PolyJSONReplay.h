#pragma once

#include <memory>
#include <utility>

#include "QORExport.h"
#include "QORGetFunctionAddress.h"
#include "QORResult.h"
#include "QORUnicodeString.h"

/// Recording of what operators are called with, to run it again later. Each operator that can be recorded
/// names an interface; the recorders that implement it, and their files, belong to libraries of the client.
namespace PolyJSON {

/// What all recorders have in common.
class QOR_EXPORT IReplay {
 public:
  virtual ~IReplay() = default;
  /// Runs the operator again as it was recorded. Operators never call it.
  virtual HRESULT Replay() = 0;
};

/// Says whether operators are recorded, and by whom.
class QOR_EXPORT Replay {
 public:
  /// Below 1, as at the start, nothing is recorded.
  static int GetRecordLevel();
  static void SetRecordLevel(int level);

  /// The library and its function that makes the recorder of this name; two empty texts when none is set. The
  /// library is loaded by `QORGetFunctionAddress`.
  static std::pair<QORString, QORString> GetDllMethodInfo(const QORString& name);
  static void SetDllMethodInfo(const QORString& name, const std::pair<QORString, QORString>& info);

  /// Makes the recorder that `Recorder::GetName` names; null when nothing is recorded or nobody makes one.
  template <class Recorder>
  static std::shared_ptr<Recorder> NewRecorder() {
    if (GetRecordLevel() < 1) return nullptr;
    const auto [library, function] = GetDllMethodInfo(Recorder::GetName());
    if (function.empty()) return nullptr;
    const auto make =
        reinterpret_cast<Recorder* (*)()>(QORGetFunctionAddress(library.c_str(), function.c_str()));
    return std::shared_ptr<Recorder>(make ? make() : nullptr);
  }
};

}  // namespace PolyJSON
