#pragma once

#include <span>
#include <vector>

#include "QORIPolyCurve.h"
#include "QORIPolyPoint.h"
#include "QORIPolySurface.h"

class QORPolyBody;
class QORPolyVolume;
class QORPolyFace;
class QORPolyEdge;
class QORPolyVertex;

/// Part of a body: a volume, a face, an edge or a vertex. Cells belong to their body and keep their address
/// and tag as long as they live.
class QOR_EXPORT QORPolyCell {
 public:
  QORPolyCell(const QORPolyCell&) = delete;
  QORPolyCell& operator=(const QORPolyCell&) = delete;

  int GetDimension() const { return _dimension; }  ///< 3 volume, 2 face, 1 edge, 0 vertex
  QORPolyBody* GetBody() const { return _body; }
  /// From 1, ascending in order of creation, never given twice in a body.
  unsigned GetTag() const { return _tag; }
  /// Position in the body's list of its kind, from 1.
  int GetIndex() const;

  /// Bits for the body's user; a new cell has none.
  unsigned GetFlags() const { return _flags; }
  void SetFlags(unsigned flags) { _flags = flags; }

  /// The cell itself, or null when it is of another kind.
  QORPolyVolume* CastToVolume();
  QORPolyFace* CastToFace();
  QORPolyEdge* CastToEdge();
  QORPolyVertex* CastToVertex();

 protected:
  QORPolyCell(QORPolyBody* body, unsigned tag, int dimension)
      : _body(body), _tag(tag), _dimension(dimension) {}
  ~QORPolyCell() = default;

 private:
  QORPolyBody* _body;
  unsigned _tag, _flags = 0;
  int _dimension;
};
