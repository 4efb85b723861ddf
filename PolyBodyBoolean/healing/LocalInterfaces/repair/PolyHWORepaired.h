#pragma once

#include "QORPolyBody.h"
#include "QORResult.h"

namespace Poly::HWO {

/// What has become of an attempt to repair a body.
enum class Outcome {
  // with a body
  Sound,
  CloseVertices,  ///< it lacks nothing, but has vertices that are closer together than the resolution
  LacksSheet,     ///< its solids lack nothing, but a sheet beside or on them is missing
  LacksPart,      ///< it may lack anything
  OpenSheet,      ///< one of its sheets may be a solid with a hole
  // without one
  Stopped,           ///< by the caller
  Lost,              ///< a solid, or all
  Open,              ///< a hole or a gap is left
  TooCloseVertices,  ///< as above, where that is not accepted
  Unsound            ///< it is open, crosses itself, or its cells do not hang together
};

/// What an attempt hands to those that come after it.
struct Repaired {
  bool HasWholeSolid() const { return outcome == Outcome::Sound || outcome == Outcome::LacksSheet; }
  /// What the caller of the repair hears.
  HRESULT GetCode() const {
    if (!body) return failure;
    return outcome == Outcome::Sound || outcome == Outcome::CloseVertices ? S_OK : S_FALSE;
  }

  Outcome outcome = Outcome::Lost;
  zul::SharedPtr<QORPolyBody> body = {};
  HRESULT failure = E_FAIL;  ///< counts only where there is no body
};

}  // namespace Poly::HWO
