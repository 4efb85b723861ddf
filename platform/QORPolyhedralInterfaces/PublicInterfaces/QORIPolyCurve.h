#pragma once

#include <iterator>

#include "PolyBodyInternals.h"
#include "QORIPolyObject.h"
#include "QORIPolyVertexLayer.h"
#include "QORPolyObserverList.h"

class QORIPolyCurveObserver;

/// Geometry of an edge: a polyline. Its vertices are numbered from 1 and are walked from the first to the
/// last; an edge's curve runs from the edge's start vertex to its end vertex.
class QOR_EXPORT QORIPolyCurve : public QORIPolyObject {
 public:
  QORIPolyCurve* CastToPolyCurve() override { return this; }

  virtual int GetNbVertices() const = 0;
  virtual int GetFirstVertex() const = 0;  ///< 0 while the curve is empty
  virtual int GetLastVertex() const = 0;
  virtual int GetNextVertex(int vertex) const = 0;  ///< 0 after the last one, also when the curve is closed
  virtual int GetPreviousVertex(int vertex) const = 0;  ///< 0 before the first one
  /// A closed curve has one more bar, from its last vertex to its first.
  virtual bool IsClosed() const = 0;
  virtual HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const = 0;

  /// Whether an edge on this curve keeps its body from being converted to a boundary representation. No curve
  /// of the library does.
  virtual bool BlocksConversion() const { return false; }

  /// Positions by curve vertex; the layer holds the curve and shows later edits.
  zul::SharedPtr<QORIPolyCurveVertexPositionConstLayer> GetVertexPositionConstLayer() const;
  /// The same for reading and writing.
  zul::SharedPtr<QORIPolyCurveVertexPositionLayer> GetVertexPositionLayer();

  /// Tangents and values of the curve's parameter W, by curve vertex. Null when the curve has none.
  zul::SharedPtr<QORIPolyCurveVertexTangentLayer> GetVertexTangentLayer() const;
  zul::SharedPtr<QORIPolyCurveVertexWLayer> GetVertexWLayer() const;
  /// The same; a curve that has none gets the layer, with zero values.
  zul::SharedPtr<QORIPolyCurveVertexTangentLayer> AddVertexTangentLayer();
  zul::SharedPtr<QORIPolyCurveVertexWLayer> AddVertexWLayer();

  // ---- edits: E_FAIL, unless the curve is editable ----

  /// A line on a surface moves the vertex of that one mesh; `Poly::MovePoint` moves it in all faces.
  virtual HRESULT SetVertexPosition(int vertex, const QORMathPoint& position);
  /// A new vertex in the middle between two neighbours. A line on a surface splits the bar of its mesh, and
  /// with it those of all faces of its edge.
  virtual HRESULT SplitBar(int a, int b, int& vertex);
  /// Takes `removed` out of the curve; `kept` is its neighbour. A line on a surface merges the vertices of
  /// its mesh, and with them those of all faces of its edge.
  virtual HRESULT MergeVertices(int kept, int removed);

  // ---- observers: not counted, told in the order of their registration ----

  HRESULT RegisterObserver(QORIPolyCurveObserver* observer) { return _observers.Add(observer); }
  HRESULT UnregisterObserver(QORIPolyCurveObserver* observer) { return _observers.Remove(observer); }

 protected:
  friend class Poly::Bodies::BodySurgery;

  QORPolyObserverList<QORIPolyCurveObserver> _observers;
};

/// Walk along a curve, from its first vertex to its last. Use it as a local object or as a range:
///
///     for (int vertex : QORPolyCurveVertexIterator(curve)) use(vertex);
class QORPolyCurveVertexIterator {
 public:
  explicit QORPolyCurveVertexIterator(const QORIPolyCurve& curve) : _curve(&curve) { Begin(); }
  void Begin() { _current = _curve->GetFirstVertex(); }
  bool End() const { return _current == 0; }
  int Get() const { return _current; }
  int operator*() const { return _current; }
  QORPolyCurveVertexIterator& operator++() {
    _current = _curve->GetNextVertex(_current);
    return *this;
  }
  QORPolyCurveVertexIterator begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return End(); }

 private:
  const QORIPolyCurve* _curve;
  int _current = 0;
};
