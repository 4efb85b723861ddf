#include "QORPolyBodyIsClosed.h"

#include "JoinedMesh.h"

using namespace Poly::Bodies;

HRESULT QORPolyBodyIsClosed::IsBodyClosed(const QORPolyBody& body) {
  JoinedMesh joined;
  const HRESULT result = joined.Build(body);
  return FAILED(result) ? result : joined.IsEven() ? S_OK : S_FALSE;
}
