#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORIPolyCurve;
class QORPolyCell;
class QORPolyEdge;
class QORPolyFace;

/// Names a bar of a body: by two vertices of a face's mesh, or by two neighbouring vertices of an edge's
/// curve. The bar operations always put the smaller number first. Outputs are written only with S_OK.
struct QOR_EXPORT QORPolyBodyBarLight {
  int first = 0, second = 0;
  QORPolyCell* cell = nullptr;  ///< a face or an edge; anything else makes no bar

  QORPolyBodyBarLight() = default;
  QORPolyBodyBarLight(int firstVertex, int secondVertex, QORPolyCell* owner)
      : first(firstVertex), second(secondVertex), cell(owner) {}

  /// S_FALSE unless the bar lies on an edge.
  HRESULT GetEdgeInformation(QORPolyEdge*& edge, int& firstVertex, int& secondVertex) const;
  /// The ends as vertices of that face's mesh. S_FALSE when the bar does not lie in the face or on one of its
  /// edges; E_FAIL when the edge's curve there is no line of surface vertices.
  HRESULT GetFaceVertexIdentifier(const QORPolyFace& face, int& firstVertex, int& secondVertex) const;
  /// S_FALSE unless the bar lies on an edge; E_FAIL when that has no curve.
  HRESULT GetFirstCurveInformation(QORIPolyCurve*& curve) const;
  /// The bar's face, or the first face of its edge, with the ends as vertices of its mesh. Else E_FAIL.
  HRESULT GetFirstFaceInformation(QORPolyFace*& face, int& firstVertex, int& secondVertex) const;
};

/// The **square** of the bar's length; 0 when its ends cannot be read.
QOR_EXPORT double BarSquareLength(const QORPolyBodyBarLight& bar);
