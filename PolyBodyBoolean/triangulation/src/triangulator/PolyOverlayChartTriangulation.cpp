/*
 * Triangulates the polygon in a triangle's chart and turns its faces into child triangles of the
 * face's mesh. TriangulatePolygon steers the edge flips by SidePieceFlipRule, which works on the
 * tips attached to the polygon's vertices. WriteTrianglePolygon comes afterwards: it takes the
 * polygon from the triangle, reads its faces as triples of tips through CollectPieces and gives
 * these to a ChildWriter. The polygon has to be fully triangulated by then, as CollectPieces
 * throws on a face that is no triangle.
 */
#include "PolyOverlayChartTriangulation.h"

#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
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

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

/// Drops the coordinate of a triangle's main direction, so that the triangle turns counter-clockwise.
QORMathPoint2D ProjectAlong(const QORMathPoint& position, int direction) {
  // The direction is 1, 2 or 3 for an axis, with a sign. For 3, axis is 2 and the result is (x,
  // y); for -3 it is (y, x), and this swap undoes the mirroring seen from the other side.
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
  // The edge a-b is there now, and c-d would replace it. If a side carries the tips P, Q, R in
  // this order, P-R passes over Q: it is flipped away when c-d is on no side, and a flip that
  // would create it is forbidden unless a-b is just as bad.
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

void TriangulateTrianglePolygon(const QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                                const QORPolyOverlayTriangulatorN::TipPosition* tipPosition) {
  if (triangle->polygon) TriangulatePolygon(overlay, triangle, *triangle->polygon, tipPosition);
}

void TriangulatePolygon(const QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                        QORPolyPolygon2D& polygon,
                        const QORPolyOverlayTriangulatorN::TipPosition* tipPosition) {
  QORPolyRegularizeOper2D regularizer(*overlay.GetArithmetic());
  regularizer.SetExternalFlipBarFunction(
      [triangle](auto* a, auto* b, auto* c, auto* d) { return SidePieceFlipRule(triangle, a, b, c, d); });
  // No provider is set without tipPosition or a main direction. The function it points to may be
  // empty, which means the tips' own positions.
  if (const int direction = tipPosition ? GetMainTriangleDirection(triangle) : 0)
    regularizer.SetPositionProvider([tipPosition, direction](const QORPolyVertex2D* vertex) {
      const QORPolyOverlayTip* tip = Poly::GetAttribute<QORPolyOverlayTip>(vertex);
      if (!tip) ThrowExceptionHR(E_FAIL);
      return ProjectAlong(*tipPosition ? (*tipPosition)(*tip) : tip->position, direction);
    });

  QORPolyTriangulateOper2D triangulator(*overlay.GetArithmetic(),
                                        overlay.GetOptions().GetSoftwareConfiguration());
  triangulator.SetRegularizeOperator(&regularizer);
  if (triangulator.Run(polygon, nullptr, nullptr, nullptr) != S_OK) ThrowExceptionHR(E_FAIL);
}

std::vector<Piece> CollectPieces(const QORPolyPolygon2D& polygon) {
  std::vector<Piece> pieces;
  // A single face means that the triangle is not divided. The empty result then makes
  // WriteTrianglePolygon leave the mesh alone.
  if (polygon.GetNbFaces() <= 1) return pieces;
  pieces.reserve(polygon.GetNbFaces());
  for (QORPolyFaceIter2D faces(polygon); !faces.End(); ++faces) {
    std::array<QORPolyVertex2D*, 3> corners;
    if (!QORPolyPolygonTools2D::GetTriangularFace(*faces, corners)) ThrowExceptionHR(E_FAIL);
    Piece& piece = pieces.emplace_back();
    // A corner without a tip stays null here and is refused later by ChildWriter::GetVertices.
    for (int i = 0; i < 3; ++i) piece[i] = Poly::GetAttribute<QORPolyOverlayTip>(corners[i]);
  }
  return pieces;
}

void WriteTrianglePolygon(QORPolyOverlayTriangle* triangle, const ChildCallback& callback) {
  QORPolyOverlayFace* face = triangle->GetFace();
  // Ownership moves here, so the triangle has no polygon afterwards, even on an early return, and
  // a second call writes nothing.
  const std::unique_ptr<QORPolyPolygon2D> polygon = std::move(triangle->polygon);
  if (!face || !polygon) return;
  const std::vector<Piece> pieces = CollectPieces(*polygon);
  if (pieces.empty()) return;

  // Made only now, since its constructor asks the face for an editable mesh, which an undivided
  // triangle does not need.
  ChildWriter writer(face, triangle->index);
  for (const Piece& piece : pieces) {
    std::array<int, 3> vertices;
    int child = 0;
    ThrowIfFailed(writer.GetVertices(piece, vertices));
    ThrowIfFailed(writer.AddChild(vertices, child));
    callback(Triangle(face, child));
  }
}

}  // namespace PolyOverlay
