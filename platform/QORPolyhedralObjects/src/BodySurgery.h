#pragma once

#include <algorithm>
#include <functional>

#include "QORIPolyCurveObserver.h"
#include "QORPolyBody.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySurfaceVertexLine.h"

class QORPolyLine;

namespace Poly::Bodies {

/// The single steps of edits that reach through cells, curves and meshes at once. No step leaves a body whole
/// by itself, and none checks its arguments.
class BodySurgery {
 public:
  /// Gives the new surface vertex for an old one.
  using VertexMap = std::function<int(int)>;

  /// Calls a member of all observers of the curve, with the curve and the numbers.
  template <class Event, class... Arguments>
  static void Tell(QORIPolyCurve& curve, Event event, const Arguments&... arguments) {
    curve._observers.Tell([&](QORIPolyCurveObserver& observer) { (observer.*event)(curve, arguments...); });
  }
  /// The same for a mesh; returns the first negative answer.
  template <class Event, class... Arguments>
  static HRESULT Tell(QORPolyMeshImpl& mesh, Event event, const Arguments&... arguments) {
    return mesh.Tell([&](QORIPolyMeshObserver& observer) { return (observer.*event)(arguments...); });
  }
  /// The same for a cell of a body.
  template <class Event, class Cell>
  static void Tell(QORPolyBody& body, Event event, Cell& cell) {
    body._observers.Tell([&](QORPolyBodyObserver& observer) { (observer.*event)(body, cell); });
  }

  /// Whether a cell with these uses lies on the face.
  template <class Use>
  static bool IsOn(const std::vector<Use>& uses, const QORPolyFace* face) {
    return std::any_of(uses.begin(), uses.end(), [face](const Use& use) { return use.face == face; });
  }

  // ---- places ----

  /// The places of all faces that lie on an editable mesh.
  static std::vector<QORPolyFacePlaces*> GetPlaces(const QORIPolySurface& mesh);
  static bool HasPlace(const QORIPolySurface& mesh, int vertex);
  /// The line becomes the curve of the edge on that face; its vertices get their places.
  static void Attach(QORPolySurfaceVertexLine& line, QORPolyEdge& edge, QORPolyFace& face);
  /// Undoes that, if the curve is such a line of this edge.
  static void Detach(QORIPolyCurve* curve, const QORPolyEdge& edge);
  /// The same without a look at the face, which is about to go.
  static void Abandon(QORIPolyCurve* curve, const QORPolyEdge& edge);
  /// The surface vertex gets a place on the line's edge, unless it has one.
  static void TakePlace(const QORPolySurfaceVertexLine& line, int row, int vertex);
  /// It loses the place that it has at this row, unless another line of the edge still has it there.
  static void LeavePlace(const QORPolySurfaceVertexLine& line, int row, int vertex);
  /// All lines and points of the face that lie on the cell at `removed` use `kept` in its stead.
  static void HandOverPlace(QORPolyFace& face, QORPolyCell& cell, int row, int kept, int removed);

  // ---- geometry; nobody is told ----

  static int NewVertex(QORPolyMeshImpl& mesh, const QORMathPoint& position) {
    return mesh.NewVertex(position);
  }
  static void Write(QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& position);
  static void Write(QORPolyLine& line, int vertex, const QORMathPoint& position);
  /// A free point gets the position; one on a surface or a curve reads it off there again.
  static void Write(QORIPolyPoint& point, const QORMathPoint& position);

  // ---- cells ----

  static void ReplaceSurface(QORPolyFace& face, QORIPolySurface& surface, const VertexMap& map);
  /// `surface` is the one that the cells have been lying on. An empty map keeps the numbers.
  static void MoveFaceCells(QORPolyFace& from, const QORIPolySurface* surface, QORPolyFace& to,
                            const VertexMap& map);
  /// Freezes the face's editable mesh, which may be shared from now on.
  static void Freeze(QORPolyFace& face);
  /// All points and edges of `merged` go over to `kept`, except those that it has already.
  static void MoveIncidences(QORPolyVertex& kept, QORPolyVertex& merged);
  /// Cuts the curves of an edge at one of their vertices, where `middle` lies, and returns the second half.
  static QORPolyEdge* CutEdge(QORPolyEdge& edge, int row, QORPolyVertex& middle);

 private:
  static void MoveOnto(QORIPolyCurve& curve, const QORIPolySurface* from, QORIPolySurface* to,
                       const VertexMap& map);
  static void MovePoints(QORPolyVertex& vertex, const QORPolyFace& from, QORPolyFace& to,
                         const VertexMap& map);
  static void DropDoublePoints(QORPolyVertex& vertex);
  static zul::SharedPtr<QORIPolyCurve> CutCurve(QORIPolyCurve& curve, int row,
                                                const QORPolySurfaceVertexLine* sibling);
};

}  // namespace Poly::Bodies
