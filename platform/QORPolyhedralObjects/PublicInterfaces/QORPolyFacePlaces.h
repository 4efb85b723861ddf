#pragma once

#include "PolyBodyInternals.h"
#include "PolyMap.h"
#include "QORIPolySurfaceVertexCellLayer.h"

class QORPolyFace;

/// The border vertices of a face's surface, each with the body vertex or edge that it lies on. The body keeps
/// them up to date. They hang on an editable mesh as a layer, so that its edits know what it shares with
/// other faces.
class QOR_EXPORT QORPolyFacePlaces final : public QORIPolySurfaceVertexCellLayer {
 public:
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0005"};
  QORPolyClassId GetClassId() const override { return ClassId; }

  HRESULT GetCell(int vertex, QORPolyCell*& cell, int& number) const override;
  /// The body vertex or edge under a surface vertex; null inside the face.
  QORPolyCell* Find(int vertex) const;
  QORPolyFace* GetFace() const { return _face; }  ///< null once the face is gone
  bool IsEmpty() const { return _places.IsEmpty(); }

 private:
  friend class Poly::Bodies::BodySurgery;
  friend class QORPolyBody;
  friend class QORPolyFace;
  struct Place {
    QORPolyCell* cell;
    int row;  ///< the edge's curve vertex
  };

  explicit QORPolyFacePlaces(QORPolyFace* face) : _face(face) {}
  void Set(int vertex, QORPolyCell* cell, int row = 0);
  void Remove(int vertex) { _places.Remove(vertex); }
  /// Forgets all, and leaves the face's surface.
  void Clear();

  QORPolyFace* _face;             ///< null once the face is gone
  Poly::Map<int, Place> _places;  ///< by surface vertex
};
