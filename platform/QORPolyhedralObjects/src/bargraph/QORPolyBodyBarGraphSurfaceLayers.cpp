/*
 * Keeps layers of vertex data, with one set of values per frame, and finds, compares and blends
 * them. Type and name together identify a layer. A vertex may lack a value, which comparing and
 * blending both allow for.
 */
#include "QORPolyBodyBarGraphSurfaceLayers.h"

#include <utility>

using SurfaceLayers = QORPolyBodyBarGraphSurfaceLayers;

SurfaceLayers::DataVector& SurfaceLayers::AddVertexDataCoordLayer(int type, const std::string& name) {
  if (DataVector* const found = FindLayer(type, name)) return *found;
  DataVector& layer = _layers.emplace_back();
  layer.type = type;
  layer.name = name;
  layer._values.resize(_nbFrames);
  return layer;
}

const SurfaceLayers::DataVector* SurfaceLayers::FindLayer(int type, const std::string& name) const {
  for (const DataVector& layer : _layers)
    if (layer.type == type && layer.name == name) return &layer;
  return nullptr;
}

SurfaceLayers::DataVector* SurfaceLayers::FindLayer(int type, const std::string& name) {
  return const_cast<DataVector*>(std::as_const(*this).FindLayer(type, name));
}

bool SurfaceLayers::HaveEqualData(int first, int second, int types) const {
  if (first == second) return true;
  // Here the types are a bit mask, whereas FindLayer wants the exact type. A value missing at
  // either vertex is no difference.
  for (const DataVector& layer : _layers)
    for (int frame = 0; (layer.type & types) && frame < _nbFrames; ++frame) {
      const QORMathVector *const a = layer.Get(frame, first), *const b = layer.Get(frame, second);
      if (a && b && *a != *b) return false;
    }
  return true;
}

void SurfaceLayers::Interpolate(int vertex, int first, int second, double t) {
  for (DataVector& layer : _layers)
    for (int frame = 0; frame < _nbFrames; ++frame) {
      const QORMathVector *const a = layer.Get(frame, first), *const b = layer.Get(frame, second);
      // Values 2 and 6 with t = 0.25 give 3. Equal values are copied, as blending could alter them
      // by rounding. If neither vertex has a value, nothing is set.
      if (a && b && *a != *b)
        layer.Set(frame, vertex, *a * (1 - t) + *b * t);
      else if (a || b)
        layer.Set(frame, vertex, a ? *a : *b);
    }
}
