/*
 * Finds or creates a named layer of doubles on a surface, and tells whether a surface can be
 * edited.
 */
#include "QORPolyMeshQueries.h"

#include "QORPolyMeshImpl.h"
#include "QORPolyVertexArrayLayer.h"

zul::SharedPtr<QORIPolySurfaceVertexDoublesLayer> Poly::AddNewLayer(QORIPolySurface& surface,
                                                                    const char* name) {
  using Layer = QORPolyVertexArrayLayer<double>;
  if (!name) name = "";
  // Asking twice for a name gives the same layer, with the values already in it.
  if (auto* const held = dynamic_cast<Layer*>(surface.GetLayer(LayerClass::VertexDoubles, name).get()))
    return held;
  const auto made = zul::MakeShared<Layer>(LayerClass::VertexDoubles, name);
  surface.AddLayer(made.get());
  return made;
}

bool Poly::IsEditable(const QORIPolySurface* surface) {
  const auto* const mesh = dynamic_cast<const QORPolyMeshImpl*>(surface);
  // Null and surfaces of another class fail the cast and count as not editable.
  return mesh && !mesh->IsFrozen();
}
