#pragma once

#include <memory>

#include "QORPolyBodyMeshLoopSubdivision.h"
#include "QORPolyBodySplitRefiner.h"

class QORIPolyBodySurfaceSubdivisionImpl;

/// Refines the meshes of a body in place, in the way that the kind of its input chooses. It holds a reference
/// on all that the input names.
///
///     using Input = QORPolyBodySurfaceSubdivision::SubdivInput<0>;
///     QORPolyBodySurfaceSubdivision(Input{2, nullptr}).Run(body);
class QOR_EXPORT QORPolyBodySurfaceSubdivision {
 public:
  /// 0: splits every triangle in four. 1: splits bars down to a length. 2: splits bars as the caller says.
  template <int Kind>
  struct SubdivInput;

  template <int Kind>
  explicit QORPolyBodySurfaceSubdivision(const SubdivInput<Kind>& input);
  virtual ~QORPolyBodySurfaceSubdivision();

  /// Returns the code of QORPolyBodyMeshLoopSubdivision or of QORPolyBodySplitRefiner. When a layer computer
  /// answers anything but S_OK, that is the result, and the rest of the body is refined by plain
  /// interpolation.
  HRESULT Run(QORPolyBody& body);

 private:
  std::unique_ptr<QORIPolyBodySurfaceSubdivisionImpl> _impl;
};

template <>
struct QORPolyBodySurfaceSubdivision::SubdivInput<0> {
  int level;
  QORPolyBodyMeshLoopSubdivision::SubdivMeshLayerComputer* computer = nullptr;  ///< null: interpolate
};

template <>
struct QORPolyBodySurfaceSubdivision::SubdivInput<1> {
  double length;
  bool splitInTheMiddle;
  QORPolyBodyBarVertexDataComputer* computer = nullptr;  ///< null: interpolate
};

template <>
struct QORPolyBodySurfaceSubdivision::SubdivInput<2> {
  QORPolyBodySplitRefiner::BarDataManager* manager;
  QORPolyBodySplitRefiner::Filter* filter;
  QORPolyBodyBarVertexDataComputer* computer = nullptr;  ///< null: interpolate
};
