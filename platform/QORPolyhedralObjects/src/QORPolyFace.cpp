/*
 * A face shares its table of places by reference count, so the table may outlive it and has to
 * lose its pointer back.
 */
#include "QORPolyFace.h"

QORPolyFace::QORPolyFace(QORPolyBody* body, unsigned tag, QORIPolySurface* surface)
    : QORPolyCell(body, tag, 2),
      _surface(surface),
      _places(zul::SharedPtr<QORPolyFacePlaces>::Attach(new QORPolyFacePlaces(this))) {}

QORPolyFace::~QORPolyFace() {
  // `Clear` still reaches the surface through `_face`, so it has to come first.
  _places->Clear();
  _places->_face = nullptr;
}
