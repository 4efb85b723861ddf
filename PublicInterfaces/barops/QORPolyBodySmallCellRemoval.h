#pragma once

#include <memory>

#include "QORExport.h"
#include "QORResult.h"
#include "QORTolerance.h"

class QORPolyBody;
class QORPolyBodyNaryObserverConcatenator;
class QORPolyEdge;
class QORPolyVertex;
class QORSoftwareConfiguration;

/// Takes the edges that are no longer than the resolution off a body, the shortest first. Each shrinks to a
/// vertex, and faces that shrink with it go.
///
/// An edge stays when it is a loop, when another edge joins the same two vertices, or when it is a seam on
/// the outer border of a face. Edges of faces that bound a volume are only taken from the overlay level 30000
/// on.
class QOR_EXPORT QORPolyBodySmallCellRemoval {
 public:
  /// Keeps the filiation of a body right while its cells disappear.
  class QOR_EXPORT Observer {
   public:
    virtual void PrepareToCollapse(QORPolyEdge& edge) = 0;
    /// The vertex that is left inherits the origins of all cells that have gone.
    virtual void ReactToCollapse() = 0;
    virtual ~Observer() = default;
    virtual QORPolyBodyNaryObserverConcatenator* GetConcatenator() const = 0;
    /// During a collapse: the edge's start vertex as long as it exists, else its end vertex.
    virtual QORPolyVertex* GetSurvivingVertex() const = 0;
  };

  /// The configuration may be null. It is not owned, and has to outlive the object.
  QORPolyBodySmallCellRemoval(const QORTolerance& tolerance, const QORSoftwareConfiguration* configuration)
      : _tolerance(tolerance), _configuration(configuration) {}

  /// An observer that edits the concatenator's records of the body. It listens to the body as long as it
  /// lives.
  static std::unique_ptr<Observer> New(QORPolyBody& body, QORPolyBodyNaryObserverConcatenator& concatenator);

  /// Edits the body in place; frozen meshes are replaced by frozen copies. S_FALSE when no edge has to go or
  /// the body has no attributes. After a failure the collapses before it stay done.
  HRESULT Run(QORPolyBody& body, Observer* observer = nullptr);

 private:
  class Pass;

  QORTolerance _tolerance;
  const QORSoftwareConfiguration* _configuration;
};
