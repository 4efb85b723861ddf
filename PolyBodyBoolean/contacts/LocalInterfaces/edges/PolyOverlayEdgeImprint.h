#pragma once

#include <span>

#include "PolyOverlayTentativeContacts.h"
#include "PolyOverlayTolerantPoints.h"

class QORPolyEdge;

namespace PolyOverlay {

/// Lays the edges of one operand, one after the other, onto the triangles of the other that are within the
/// tolerance. For each edge call `SetEdge`, `AddFacePoints` with the candidates, and `Finalize`.
class EdgeImprint {
 public:
  explicit EdgeImprint(QORPolyBodyOverlay& overlay);

  void SetEdge(QORPolyEdge* edge, int operand);
  /// Tries all bars of the edge that have no segment yet against the triangles.
  HRESULT AddFacePoints(QORPolyOverlayFace* face, std::span<const int> triangles);
  /// The same for the bar that begins at one vertex of the edge's curve.
  HRESULT AddFacePoints(QORPolyOverlayFace* face, std::span<const int> triangles, int vertex);
  /// Joins points that lie at one place of the edge, on different elements of the other operand.
  HRESULT LinkClusterPoints(std::span<QORPolyOverlayPoint* const> points);
  /// Keeps the best chains and removes the rest. S_FALSE when nothing was added.
  HRESULT Finalize();

 private:
  QORPolyBodyOverlay& _overlay;
  MergeSettings _settings;
  TentativeContacts _contacts;
  QORPolyOverlayEdge* _edge = nullptr;
  bool _hasSegments = false;
};

}  // namespace PolyOverlay
