#pragma once

#include "QORExport.h"

class QORPolyInterfDecoratedPolyBody;
class QORPolyInterfDecoratedTree;
struct QORPolyInterfDecoratedTriangle;
class QORPolyInterferenceDecoratedCanonic;
class QORPolyInterferenceDecoratedMesh;
class QORPolyInterferenceDecoratedSurface;

/// Is led through a decorated tree and all that it keeps. Override what you need.
class QOR_EXPORT QORPolyInterfDecoratedObjectsVisitor {
 public:
  virtual ~QORPolyInterfDecoratedObjectsVisitor() = default;
  virtual void Visit(QORPolyInterfDecoratedTriangle&) { VisitDefault(); }
  /// Called for faces on analytic surfaces, where the tree was built with them.
  virtual void Visit(QORPolyInterferenceDecoratedCanonic&) { VisitDefault(); }
  virtual void Visit(QORPolyInterferenceDecoratedMesh&) { VisitDefault(); }
  virtual void Visit(QORPolyInterferenceDecoratedSurface&) { VisitDefault(); }
  virtual void Visit(QORPolyInterfDecoratedPolyBody&) { VisitDefault(); }
  virtual void Visit(QORPolyInterfDecoratedTree&) { VisitDefault(); }

 protected:
  QORPolyInterfDecoratedObjectsVisitor() = default;
  QORPolyInterfDecoratedObjectsVisitor(const QORPolyInterfDecoratedObjectsVisitor&) = default;
  QORPolyInterfDecoratedObjectsVisitor& operator=(const QORPolyInterfDecoratedObjectsVisitor&) = default;
  virtual void VisitDefault() {}
};
