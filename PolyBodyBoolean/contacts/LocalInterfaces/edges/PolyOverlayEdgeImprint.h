#pragma once

#include <span>

#include "PolyOverlayTentativeContacts.h"
#include "PolyOverlayTolerantPoints.h"

class QORPolyEdge;

namespace PolyOverlay {

/// Lays the edges of one operand, one after the other, onto the triangles of the other that are within the
/// tolerance. For each edge call `SetEdge`, `AddFacePoints` with the candidates, and `Finalize`. After one
/// has thrown `ExceptionHR`, call `Cancel`.
class EdgeImprint {
 public:
  explicit EdgeImprint(QORPolyBodyOverlay& overlay);

  void SetEdge(QORPolyEdge* edge, int operand);
  /// Tries all bars of the edge that have no segment yet against the triangles.
  void AddFacePoints(QORPolyOverlayFace* face, std::span<const int> triangles);
  /// The same for the bar that begins at one vertex of the edge's curve.
  void AddFacePoints(QORPolyOverlayFace* face, std::span<const int> triangles, int vertex);
  /// Joins points that lie at one place of the edge, on different elements of the other operand.
  void LinkClusterPoints(std::span<QORPolyOverlayPoint* const> points);
  /// Keeps the best chains and removes the rest.
  void Finalize();
  /// Removes all that was added for this edge.
  void Cancel() { _contacts.RemoveRest(); }

 private:
  QORPolyBodyOverlay& _overlay;
  MergeSettings _settings;
  TentativeContacts _contacts;
  QORPolyOverlayEdge* _edge = nullptr;
  bool _hasSegments = false;
};

}  // namespace PolyOverlay
