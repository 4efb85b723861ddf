#pragma once

#include "JUVSysJSONValue.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPPath.h"

/// Fills the document with an object whose array "Configs" has the coordinates "Topo" and the type "Type" of
/// each configuration.
QOR_EXPORT void QORPolyPPPathSaveToJson(JUVSysJSONValue& document, const QORPolyPPPath& path);
/// Fails when the file cannot be written to its end.
QOR_EXPORT HRESULT QORPolyPPPathSaveToJson(const std::string& fileName, const QORPolyPPPath& path);

/// Appends the configurations of a document to a path. A document that is not sound, or made for a space of
/// another dimension, fails with a message, and the path stays as it was.
QOR_EXPORT HRESULT QORPolyPPPathLoadFromJson(const JUVSysJSONValue& document, QORPolyPPPath& path,
                                             const QORPolyPPCartesianProduct& space);
QOR_EXPORT HRESULT QORPolyPPPathLoadFromJson(const std::string& fileName, QORPolyPPPath& path,
                                             const QORPolyPPCartesianProduct& space);
/// The same, for a literal, which could also stand for a document.
inline HRESULT QORPolyPPPathLoadFromJson(const char* fileName, QORPolyPPPath& path,
                                         const QORPolyPPCartesianProduct& space) {
  return QORPolyPPPathLoadFromJson(std::string(fileName), path, space);
}
