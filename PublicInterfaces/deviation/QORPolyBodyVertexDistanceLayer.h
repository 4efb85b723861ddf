#pragma once

#include <memory>
#include <vector>

#include "QORPolyBody.h"

class QORPolyBodyVertexDistanceLayerIterator;

/// For each vertex of each face of a body, how far it is from another body and where that is nearest.
///
/// The layer holds a copy of the body, refined if asked. A face is named by its position in the copy, from 1,
/// a vertex by its number in the mesh of that face. E_FAIL for any other.
class QOR_EXPORT QORPolyBodyVertexDistanceLayer : public QORPolyRefCounted {
 public:
  enum Location {
    InTriangle = 0,  ///< the projection falls into the triangle, its border included
    OnBorder = 1,    ///< it falls beside, and the nearest point lies on an edge or a corner
    NotSet = 2
  };

  /// With a limit above 0, bars of the copy that are longer are halved until none is left. Without a copy,
  /// when the body cannot be read or would get more than 100 million triangles, every operation fails.
  explicit QORPolyBodyVertexDistanceLayer(const QORPolyBody& body, double refinementLimit = 0);
  ~QORPolyBodyVertexDistanceLayer() override;
  QORPolyBodyVertexDistanceLayer(const QORPolyBodyVertexDistanceLayer&) = delete;
  QORPolyBodyVertexDistanceLayer& operator=(const QORPolyBodyVertexDistanceLayer&) = delete;

  virtual HRESULT SetData(int face, int vertex, double distance, const QORMathPoint& projection,
                          Location location, int facet, int surface);
  virtual HRESULT SetDistance(int face, int vertex, double distance);
  virtual HRESULT SetProjection(int face, int vertex, const QORMathPoint& projection);
  virtual HRESULT SetLocation(int face, int vertex, Location location);
  virtual HRESULT SetIdxFacet(int face, int vertex, int facet);      ///< from 1
  virtual HRESULT SetIdxSurface(int face, int vertex, int surface);  ///< from 1

  /// Gives the distance of a vertex; -1 as long as it is not set, and on failure.
  virtual HRESULT GetDistance(int face, int vertex, double& distance) const;
  virtual HRESULT GetProjection(int face, int vertex, QORMathPoint& projection) const;
  virtual HRESULT GetLocation(int face, int vertex, Location& location) const;
  /// Gives the nearest triangle, by its number in the mesh of its face.
  virtual HRESULT GetIdxFacet(int face, int vertex, int& facet) const;
  /// Gives the face of that triangle in the other body.
  virtual HRESULT GetIdxSurface(int face, int vertex, int& surface) const;

  /// The copy.
  HRESULT GetPolyBody(zul::SharedPtr<QORPolyBody>& body) const;
  /// Gives a walk over all vertices of the copy.
  HRESULT GetIterator(std::unique_ptr<QORPolyBodyVertexDistanceLayerIterator>& iterator) const;
  /// Writes the distances into the texture coordinates of the copy, for display: u and v are 0 at the
  /// smallest distance, 1 at the largest, and 0 everywhere when all are the same. A mesh that has none gets
  /// them under the name "DEFAULT_TC_SET".
  HRESULT ExportToTextureCoordLayer() const;

 private:
  struct Record {
    Location location = NotSet;
    double distance = -1;
    QORMathPoint projection;
    int surface = -1, facet = -1;
  };
  /// Null when there is no such vertex.
  const Record* Find(int face, int vertex) const;
  Record* Find(int face, int vertex);
  template <class Value>
  HRESULT Get(int face, int vertex, Value Record::*member, Value& value) const;
  template <class Value>
  HRESULT Set(int face, int vertex, Value Record::*member, const Value& value);

  zul::SharedPtr<QORPolyBody> _body;
  std::vector<std::vector<Record>> _records;  ///< of vertex v of face f at [f - 1][v - 1]
};
