#include "PolyOverlayChartTriangulation.h"

#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "PolyOverlayChildWriter.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayTriangleChart.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyRegularizeOper2D.h"
#include "QORPolyTriangulateOper2D.h"

namespace PolyOverlay {
namespace {

/// Drops the coordinate of a triangle's main direction, so that the triangle turns counter-clockwise.
QORMathPoint2D ProjectAlong(const QORMathPoint& position, int direction) {
  const int axis = std::abs(direction) - 1;
  const double u = position.data()[(axis + 1) % 3], v = position.data()[(axis + 2) % 3];
  return direction > 0 ? QORMathPoint2D(u, v) : QORMathPoint2D(v, u);
}

/// What a pair of vertices is to the sides of the triangle.
enum class PairKind { NotOnOneSide, SidePiece, PassesOverTip };

PairKind Classify(const QORPolyOverlayTriangle* triangle, const QORPolyVertex2D* first,
                  const QORPolyVertex2D* second) {
  QORPolyOverlayTip* a = Poly::GetAttribute<QORPolyOverlayTip>(first);
  QORPolyOverlayTip* b = Poly::GetAttribute<QORPolyOverlayTip>(second);
  const QORPolyOverlayBar* side = a && b ? FindCommonSide(triangle, a, b) : nullptr;
  if (!side) return PairKind::NotOnOneSide;
  return GetTipsBetween(side, a, b).empty() ? PairKind::SidePiece : PairKind::PassesOverTip;
}

}  // namespace

int SidePieceFlipRule(const QORPolyOverlayTriangle* triangle, const QORPolyVertex2D* a,
                      const QORPolyVertex2D* b, const QORPolyVertex2D* c, const QORPolyVertex2D* d) {
  const bool isBadNow = Classify(triangle, a, b) == PairKind::PassesOverTip;
  switch (Classify(triangle, c, d)) {
    case PairKind::NotOnOneSide:
      return isBadNow ? QORPolyRegularizeOper2D::Flip : QORPolyRegularizeOper2D::NoOpinion;
    case PairKind::PassesOverTip:
      return isBadNow ? QORPolyRegularizeOper2D::NoOpinion : QORPolyRegularizeOper2D::NeverFlip;
    default:
      return QORPolyRegularizeOper2D::NoOpinion;
  }
}

HRESULT TriangulateTrianglePolygon(const QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                                   std::vector<QORPolyFace2D*>* made,
                                   const QORPolyOverlayTriangulatorN::TipPosition* tipPosition) {
  return triangle->polygon ? TriangulatePolygon(overlay, triangle, *triangle->polygon, made, tipPosition)
                           : S_OK;
}

HRESULT TriangulatePolygon(const QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                           QORPolyPolygon2D& polygon, std::vector<QORPolyFace2D*>* made,
                           const QORPolyOverlayTriangulatorN::TipPosition* tipPosition) {
  HRESULT result = S_OK;
  QORPolyRegularizeOper2D regularizer(*overlay.GetArithmetic());
  regularizer.SetExternalFlipBarFunction(
      [triangle](auto* a, auto* b, auto* c, auto* d) { return SidePieceFlipRule(triangle, a, b, c, d); });
  if (const int direction = tipPosition ? GetMainTriangleDirection(triangle) : 0)
    regularizer.SetPositionProvider([&result, tipPosition, direction](const QORPolyVertex2D* vertex) {
      const QORPolyOverlayTip* tip = Poly::GetAttribute<QORPolyOverlayTip>(vertex);
      if (!tip) result = E_FAIL;
      return tip ? ProjectAlong(*tipPosition ? (*tipPosition)(*tip) : tip->position, direction)
                 : QORMathPoint2D();
    });

  QORPolyTriangulateOper2D triangulator(*overlay.GetArithmetic(),
                                        overlay.GetOptions().GetSoftwareConfiguration());
  triangulator.SetRegularizeOperator(&regularizer);
  return triangulator.Run(polygon, nullptr, nullptr, made) == S_OK ? result : E_FAIL;
}

HRESULT CollectPieces(const QORPolyPolygon2D& polygon,
                      std::vector<std::array<const QORPolyOverlayTip*, 3>>& pieces) {
  if (polygon.GetNbFaces() <= 1) return S_OK;
  pieces.reserve(polygon.GetNbFaces());
  for (QORPolyFaceIter2D faces(polygon); !faces.End(); ++faces) {
    std::array<QORPolyVertex2D*, 3> corners;
    if (!QORPolyPolygonTools2D::GetTriangularFace(*faces, corners)) return E_FAIL;
    auto& piece = pieces.emplace_back();
    for (int i = 0; i < 3; ++i) piece[i] = Poly::GetAttribute<QORPolyOverlayTip>(corners[i]);
  }
  return S_OK;
}

HRESULT WriteTrianglePolygon(QORPolyOverlayTriangle* triangle, const ChildCallback& callback) {
  QORPolyOverlayFace* face = triangle->GetFace();
  const std::unique_ptr<QORPolyPolygon2D> polygon = std::move(triangle->polygon);
  if (!face || !polygon) return S_FALSE;
  std::vector<std::array<const QORPolyOverlayTip*, 3>> pieces;
  HRESULT code = CollectPieces(*polygon, pieces);
  if (pieces.empty()) return code;

  ChildWriter writer(face, triangle->index);
  for (std::size_t i = 0; i < pieces.size() && SUCCEEDED(code); ++i) {
    std::array<int, 3> vertices;
    int child = 0;
    code = writer.GetVertices(pieces[i], vertices);
    if (SUCCEEDED(code)) code = writer.AddChild(vertices, child);
    if (SUCCEEDED(code)) code = callback(Triangle(face, child));
  }
  return code;
}

}  // namespace PolyOverlay
