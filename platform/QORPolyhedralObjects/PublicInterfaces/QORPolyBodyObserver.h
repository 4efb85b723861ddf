#pragma once

#include "QORExport.h"

class QORPolyBody;
class QORPolyEdge;
class QORPolyFace;
class QORPolyVertex;
class QORPolyVolume;

/// Hears of the cells that a body gains and loses. `React...` comes when the cell has its first geometry,
/// `PrepareToDelete...` while it can still be read. Nothing is told when the body itself goes.
class QOR_EXPORT QORPolyBodyObserver {
 public:
  virtual ~QORPolyBodyObserver() = default;

  virtual void ReactToMakeVertex(QORPolyBody&, QORPolyVertex&) {}
  virtual void PrepareToDeleteVertex(QORPolyBody&, QORPolyVertex&) {}
  virtual void ReactToMakeEdge(QORPolyBody&, QORPolyEdge&) {}
  virtual void PrepareToDeleteEdge(QORPolyBody&, QORPolyEdge&) {}
  virtual void ReactToMakeFace(QORPolyBody&, QORPolyFace&) {}
  virtual void PrepareToDeleteFace(QORPolyBody&, QORPolyFace&) {}
  virtual void ReactToMakeVolume(QORPolyBody&, QORPolyVolume&) {}
  virtual void PrepareToDeleteVolume(QORPolyBody&, QORPolyVolume&) {}
};
