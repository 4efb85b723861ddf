#pragma once

#include <memory>

#include "PolyMap.h"
#include "QORIPolyBodiesPositionMapping.h"
#include "QORPolyBody.h"

/// Makes a coarse twin of a body, with the same cells, and a way from each point of the twin back to the
/// input (multiresolution adaptive parametrisation). Vertices are removed one by one, and each gets its place
/// on the triangles that are left. Creases and corners stay.
///
/// The *projection body* has the triangles of the input, laid on the twin. The position mapping finds a point
/// of the twin on it; the same place of the *initial clone*, which has the same numbers, is the point of the
/// input, exactly on edges and flat faces, and up to a fraction of a triangle on curved ones.
/// QORPolyBodySimplifiedParamSubdivComputer subdivides the twin that way.
class QOR_EXPORT QORPolyBodySimplifiedParametrisationOperator {
 public:
  /// Holds the body, and does not change it.
  explicit QORPolyBodySimplifiedParametrisationOperator(const QORPolyBody* body) : _input(body) {}
  QORPolyBodySimplifiedParametrisationOperator(const QORPolyBodySimplifiedParametrisationOperator&) = delete;
  QORPolyBodySimplifiedParametrisationOperator& operator=(
      const QORPolyBodySimplifiedParametrisationOperator&) = delete;

  /// E_FAIL without a body, when a face has no triangle mesh, or when an edge of a face does not lie on its
  /// vertices.
  HRESULT Run();

  // Each of these is null until a run has made it.
  zul::SharedPtr<QORPolyBody> GetSimplifiedPolyBody() const { return _simplified; }
  zul::SharedPtr<QORPolyBody> GetProjectionPolyBody() const { return _projection; }
  zul::SharedPtr<QORPolyBody> GetInitClonePolyBody() const { return _clone; }
  /// From the simplified body to the projection body.
  zul::SharedPtr<QORIPolyBodiesPositionMapping> GetPositionMapping() const { return _mapping; }

  // The same with a code: E_FAIL, and nothing written, in place of null.
  HRESULT GetSimplifiedPolyBody(zul::SharedPtr<QORPolyBody>& body) const { return Give(_simplified, body); }
  HRESULT GetProjectionPolyBody(zul::SharedPtr<QORPolyBody>& body) const { return Give(_projection, body); }
  HRESULT GetInitClonePolyBody(zul::SharedPtr<QORPolyBody>& body) const { return Give(_clone, body); }
  HRESULT GetPositionMapping(zul::SharedPtr<QORIPolyBodiesPositionMapping>& mapping) const {
    return Give(_mapping, mapping);
  }
  /// Gives a new map from each cell of the input to that of the simplified body.
  HRESULT GetCellMap(std::unique_ptr<QORMapOfPtrToPtr>& cells) const;

 private:
  template <class Pointer>
  static HRESULT Give(const Pointer& own, Pointer& given) {
    if (own) given = own;
    return own ? S_OK : E_FAIL;
  }

  zul::SharedPtr<const QORPolyBody> _input;
  zul::SharedPtr<QORPolyBody> _simplified, _projection, _clone;
  zul::SharedPtr<QORIPolyBodiesPositionMapping> _mapping;
};
