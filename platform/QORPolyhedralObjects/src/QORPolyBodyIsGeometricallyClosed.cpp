/*
 * Joins the meshes of a body by position and gives S_OK if the result is balanced. A failed build
 * returns its own code.
 */
#include "QORPolyBodyIsGeometricallyClosed.h"

#include "JoinedMesh.h"

using namespace Poly::Bodies;

HRESULT QORPolyBodyIsGeometricallyClosed::IsBodyClosed(const QORPolyBody& body) {
  JoinedMesh joined;
  const HRESULT result = joined.Build(body, false);
  if (FAILED(result)) return result;
  joined.JoinByPosition();
  return joined.IsBalanced() ? S_OK : S_FALSE;
}
