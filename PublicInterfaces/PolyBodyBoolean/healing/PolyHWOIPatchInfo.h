#pragma once

#include <compare>
#include <set>

#include "QORExport.h"
#include "QORResult.h"

class QORPolyBody;
class QORPolyFace;

namespace Poly {

/// A triangle of an overlay: the id of its face cell, and its number in that face's mesh.
struct Triangle {
  unsigned cellId = 0;
  int triangle = 0;

  auto operator<=>(const Triangle&) const = default;
};

namespace HWO {

/// Parts triangles into *tolerant patches*: connected regions that do not meet themselves when they are
/// thickened by the tolerance. Two triangles of one patch are never put in contact. It does not follow later
/// edits.
class QOR_EXPORT IPatchInfo {
 public:
  static constexpr int NoPatch = -1;

  virtual ~IPatchInfo() = default;
  virtual int GetPatchId(const Poly::Triangle& triangle) const = 0;
  /// The triangles that belong to no patch, because the thickened body meets itself there.
  virtual const std::set<Poly::Triangle>& GetSelfIntersectionTriangles() const = 0;
  /// The number of triangles; 0 when there is no such patch.
  virtual unsigned GetPatchSize(int id) const = 0;
  virtual bool IsSelfIntersectionTriangle(const Poly::Triangle& triangle) const {
    return GetSelfIntersectionTriangles().contains(triangle);
  }
  virtual unsigned GetNbPatches() const = 0;
  virtual unsigned GetNbSelfIntersectionTriangles() const {
    return static_cast<unsigned>(GetSelfIntersectionTriangles().size());
  }
};

namespace Debug {

/// Builds a body with one face for each patch, and one more for the triangles without a patch, from what an
/// observer of the first operand is told in `EndBuildTolerantPatch`. Without patches it has no faces. The
/// caller releases the result, which is null when nothing could be built; the answer is always S_FALSE.
QOR_EXPORT HRESULT BuildTolerantPatch(const QORPolyBody& body, const IPatchInfo& patches,
                                      QORPolyBody*& result, QORPolyFace** selfIntersectionFace);

}  // namespace Debug
}  // namespace HWO
}  // namespace Poly
