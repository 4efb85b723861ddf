#pragma once

#include <map>
#include <set>
#include <tuple>
#include <utility>

#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORRawColl.h"

class QORIPolySurface;
class QORPolyBody;
class QORZULOutput;

/// Leaves out the pairs of triangles around chosen pairs of vertices, such as those at which two parts are
/// meant to meet. Fill it before the run.
class QOR_EXPORT QORPolyInterfCaptureFilter : public QORIPolyInterfInputCoupleFilter {
 public:
  /// Captures the i-th vertex of the first list with the i-th of the second, as far as both lists go. The
  /// surfaces are those of faces, and the vertices have their numbers there.
  void AppendCapture(int firstId, const QORPolyBody& firstBody, const QORIPolySurface& firstSurface,
                     const QORRawCollint& firstVertices, int secondId, const QORPolyBody& secondBody,
                     const QORIPolySurface& secondSurface, const QORRawCollint& secondVertices);

  /// True when a corner of the first is captured with one of the second; within one set, in either order.
  bool Filter(QORPolyInterfDecoratedTriangle& first, QORPolyInterfDecoratedTriangle& second) override;
  bool Filter(int, int) override { return false; }
  QORPolyInterfCaptureFilter* CastToCaptureFilter() override { return this; }

  /// Three lines for each pair of faces, in the order in which they were first appended.
  void Dump(QORZULOutput& out) const;

 private:
  using Face = std::tuple<int, const QORPolyBody*, const QORIPolySurface*>;
  struct Captures {
    std::size_t rank;  ///< among the pairs of faces
    std::set<std::pair<int, int>> vertices;
  };

  bool IsCaptured(const QORPolyInterfDecoratedTriangle& first,
                  const QORPolyInterfDecoratedTriangle& second) const;

  std::map<std::pair<Face, Face>, Captures> _captures;
};
