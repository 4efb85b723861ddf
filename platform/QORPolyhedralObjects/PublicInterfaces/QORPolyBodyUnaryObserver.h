#pragma once

#include "QORPolyBodyNaryObserver.h"

/// The same for operations on one body: each cell has one origin, or none (null).
class QOR_EXPORT QORPolyBodyUnaryObserver : public QORPolyBodyNaryObserver {
 public:
  virtual void EndVertex(QORPolyVertex* /*result*/, QORPolyCell* /*origin*/) {}
  virtual void EndEdge(QORPolyEdge* /*result*/, QORPolyCell* /*origin*/) {}
  virtual void EndFace(QORPolyFace* /*result*/, QORPolyCell* /*origin*/) {}
  virtual void EndVolume(QORPolyVolume* /*result*/, QORPolyCell* /*origin*/) {}

  void EndVertex(QORPolyVertex* result, Origins origins) final { EndVertex(result, First(origins)); }
  void EndEdge(QORPolyEdge* result, Origins origins) final { EndEdge(result, First(origins)); }
  void EndFace(QORPolyFace* result, Origins origins) final { EndFace(result, First(origins)); }
  void EndVolume(QORPolyVolume* result, Origins origins) final { EndVolume(result, First(origins)); }

 private:
  static QORPolyCell* First(Origins origins) { return origins.empty() ? nullptr : origins.front().cell; }
};
