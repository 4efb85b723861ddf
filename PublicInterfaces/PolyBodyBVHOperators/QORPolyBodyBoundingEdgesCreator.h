#pragma once

#include "QORPolyBody.h"

class QORPolyBodyUnaryObserver;

/// Gives faces their bounding edges: cuts the borders of their meshes at chosen vertices and makes an edge of
/// each piece that does not lie on one yet.
///
///     using Creator = QORPolyBodyBoundingEdgesCreator;
///     Creator().Run(body, &Creator::SharpAnglesVertexCreator(0.8));  // radians
///
/// Where borders touch there is always a vertex, inside an existing edge never. A border without any gets
/// two, half of its length apart.
class QOR_EXPORT QORPolyBodyBoundingEdgesCreator {
 public:
  /// Chooses the vertices.
  class QOR_EXPORT VertexCreator {
   public:
    virtual ~VertexCreator() = default;
    /// Whether a vertex of the face's surface becomes one of the body. The vertices before and after it are
    /// its neighbours along the border; the lengths are those of the border since the last vertex of the body
    /// and since the place where the walk began.
    virtual unsigned char CreateVertex(QORPolyFace& face, int before, int vertex, int after,
                                       double sinceLastVertex, double sinceStart) = 0;
  };

  class And;
  class Or;
  /// Where the border turns by an angle, in radians, or more. Each value has its own creator, which lives as
  /// long as the process.
  static VertexCreator& SharpAnglesVertexCreator(double angle);
  /// Where the border has run so far since the last vertex. The same holds.
  static VertexCreator& EdgeLengthVertexCreator(double length);

  /// All faces, in order. Without a creator there are only the vertices that must be. On failure the body
  /// keeps what was made, and the other faces get their edges.
  ///
  /// The observer hears of each new vertex and edge, with the face as its origin. Whether it requests
  /// geometry or not, it is told where they lie on the face's surface: a vertex, and of an edge every vertex
  /// of its curve but the last.
  HRESULT Run(QORPolyBody& body, VertexCreator* creator = nullptr,
              QORPolyBodyUnaryObserver* observer = nullptr) const;
  HRESULT Run(QORPolyBody& body, QORPolyFace& face, VertexCreator* creator = nullptr,
              QORPolyBodyUnaryObserver* observer = nullptr) const;
};

/// Where both others want one. They are not owned, and both are always asked.
class QOR_EXPORT QORPolyBodyBoundingEdgesCreator::And final : public VertexCreator {
 public:
  And(VertexCreator& first, VertexCreator& second) : _first(first), _second(second) {}
  unsigned char CreateVertex(QORPolyFace& face, int before, int vertex, int after, double sinceLastVertex,
                             double sinceStart) override {
    const bool first = _first.CreateVertex(face, before, vertex, after, sinceLastVertex, sinceStart);
    return _second.CreateVertex(face, before, vertex, after, sinceLastVertex, sinceStart) && first;
  }

 private:
  VertexCreator &_first, &_second;
};

/// Where one of the others wants one. They are not owned, and both are always asked.
class QOR_EXPORT QORPolyBodyBoundingEdgesCreator::Or final : public VertexCreator {
 public:
  Or(VertexCreator& first, VertexCreator& second) : _first(first), _second(second) {}
  unsigned char CreateVertex(QORPolyFace& face, int before, int vertex, int after, double sinceLastVertex,
                             double sinceStart) override {
    const bool first = _first.CreateVertex(face, before, vertex, after, sinceLastVertex, sinceStart);
    return _second.CreateVertex(face, before, vertex, after, sinceLastVertex, sinceStart) || first;
  }

 private:
  VertexCreator &_first, &_second;
};
