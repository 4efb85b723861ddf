/*
 * Writes a path as a JSON object whose array "Configs" holds the coordinates "Topo" and the number
 * "Type" of each position, and reads it back. The overloads that take a file name only move the
 * text and leave the format to those that take a document. Loading stops at the first fault,
 * reports it and returns E_FAIL.
 */
#include "QORPolyPPPathJson.h"

#include <fstream>
#include <sstream>

#include "JUVSysJSON.h"
#include "QORMathJSON.h"
#include "QORMathStreamJSONServices.h"
#include "QORPolyPPReport.h"

namespace {

HRESULT Refuse(const std::string& reason) {
  QORPolyPPReport::Write("[Error] Path not loaded: ", reason, "\n");
  return E_FAIL;
}

}  // namespace

void QORPolyPPPathSaveToJson(JUVSysJSONValue& document, const QORPolyPPPath& path) {
  JUVSysJSONArray configurations;
  for (const auto& position : path) {
    JUVSysJSONArray coordinates;
    for (const double coordinate : position->toVector()) coordinates.Push(coordinate);
    JUVSysJSONObject configuration;
    configuration.Push({"Topo", coordinates});
    // The bare number goes into the document, so renumbering the enumerators would change what
    // saved paths mean.
    configuration.Push({"Type", static_cast<int>(position->GetType())});
    configurations.Push(configuration);
  }
  JUVSysJSONObject root;
  root.Push({"Configs", configurations});
  document = root;
}

HRESULT QORPolyPPPathSaveToJson(const std::string& fileName, const QORPolyPPPath& path) {
  JUVSysJSONValue document;
  QORPolyPPPathSaveToJson(document, path);
  return QORMathJSON::writeToFile(document, fileName);
}

HRESULT QORPolyPPPathLoadFromJson(const JUVSysJSONValue& document, QORPolyPPPath& path,
                                  const QORPolyPPCartesianProduct& space) {
  const QORMathStreamJSONServices& services = QORMathStreamJSONServices::Default();
  std::vector<JUVSysJSONValue> configurations;
  if (!services.CheckAndGet(document, "Configs", configurations))
    return Refuse("there is no array \"Configs\"");
  QORPolyPPPath loaded;
  for (const JUVSysJSONValue& configuration : configurations) {
    // Counts from 1: with two positions accepted, the third is "configuration 3".
    const std::string which = "configuration " + std::to_string(loaded.Size() + 1);
    std::vector<double> coordinates(space.Dimension());
    if (!services.CheckAndGet(configuration, "Topo", coordinates))
      return Refuse(which + " has no " + std::to_string(space.Dimension()) + " coordinates \"Topo\"");
    const auto position = space.CreatePosition(coordinates, true);
    int type = position->GetType();
    JUVSysJSONValue given;
    // "Type" may be missing; then the type that the new position came with stays. The range is
    // checked before the cast below, and relies on Ordinary being the lowest enumerator and
    // Invalid the highest.
    if ((configuration.GetMember("Type", given) && !given.Get(type)) || type < QORPolyPPPosition::Ordinary ||
        type > QORPolyPPPosition::Invalid)
      return Refuse(which + " has an unknown \"Type\"");
    position->SetType(static_cast<QORPolyPPPosition::ConfigurationType>(type));
    loaded.Append(position);
  }
  // Only now is the caller's path touched, so a refusal leaves it as it was. What it held before
  // stays in front.
  for (const auto& position : loaded) path.Append(position);
  return S_OK;
}

HRESULT QORPolyPPPathLoadFromJson(const std::string& fileName, QORPolyPPPath& path,
                                  const QORPolyPPCartesianProduct& space) {
  std::ifstream file(fileName);
  std::ostringstream text;
  // Inserting an empty buffer sets the fail bit, so an empty file ends here too, not at the
  // parser.
  if (!file || !(text << file.rdbuf())) return Refuse("cannot read " + fileName);
  JUVSysJSONValue document;
  if (FAILED(JUVSysJSON().Load(document, text.str()))) return Refuse(fileName + " is no JSON");
  return QORPolyPPPathLoadFromJson(document, path, space);
}
