/*
 * Returns a body's flags layer, first adding a new one if none is found, for later calls to share.
 */
#include "QORPolyBodyFlags.h"

#include "QORPolyBody.h"

QORPolyBodyFlags* Poly::GetFlags(QORPolyBody& body) {
  QORPolyLayerList& layers = body.GetLayers();
  if (!layers.Find(QORPolyBodyFlags::ClassId)) layers.Add(zul::MakeShared<QORPolyBodyFlags>().get());
  return static_cast<QORPolyBodyFlags*>(layers.Find(QORPolyBodyFlags::ClassId).get());
}
