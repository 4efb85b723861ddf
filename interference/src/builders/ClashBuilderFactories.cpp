/*
 * Picks the builder that makes the records, by the granularity and the kind in the settings. One
 * record per region leads to the V2 builders, one per pair of objects to the others, and any other
 * granularity to null, which callers have to expect. In the second group a builder with clearance
 * owns an inner builder for the finds without clearance.
 */
#include "ClashBuilderFactories.h"

#include "QORPolyClashClearanceInterfBuilder.h"
#include "QORPolyClashContactInterfBuilder.h"
#include "QORPolyClashInterfBuilder.h"
#include "RegionBuilders.h"

using Poly::Interferences::BuilderSettings;

std::unique_ptr<QORIPolyInterfBuilder> QORPolyClashContactClearanceInterfBuilderFactory::CreateBuilder(
    const QORTolerance& tolerance, QORSoftwareConfiguration* configuration) const {
  if (_settings.granularity == QORIPolyInterference::OnePerRegion) {
    if (_settings.kind == BuilderSettings::Clash)
      return std::make_unique<QORPolyClashInterfBuilderV2>(_settings, tolerance);
    if (_settings.kind == BuilderSettings::ClashContact)
      return std::make_unique<QORPolyClashContactInterfBuilderV2>(_settings, tolerance);
    // Whatever is neither Clash nor ClashContact counts as a search with clearance, here and in
    // the branch below.
    return std::make_unique<QORPolyClashContactClearanceInterfBuilderV2>(_settings, tolerance);
  }
  if (_settings.granularity != QORIPolyInterference::OnePerObjects) return nullptr;
  if (_settings.kind == BuilderSettings::Clash)
    return std::make_unique<QORPolyClashInterfBuilder>(_settings, tolerance, configuration);
  auto contacts = std::make_unique<QORPolyClashContactInterfBuilder>(_settings, tolerance, configuration);
  if (_settings.kind == BuilderSettings::ClashContact) return contacts;
  // The contact builder made above is not the answer here but moves into the clearance builder.
  return std::make_unique<QORPolyClashClearanceInterfBuilder>(_settings, tolerance, std::move(contacts));
}

// The kind is not looked at, as this factory stands for clearance. Its inner builder is the one
// for clashes, so contacts get no builder.
std::unique_ptr<QORIPolyInterfBuilder> QORPolyClashClearanceInterfBuilderFactory::CreateBuilder(
    const QORTolerance& tolerance, QORSoftwareConfiguration* configuration) const {
  if (_settings.granularity == QORIPolyInterference::OnePerRegion)
    return std::make_unique<QORPolyClashClearanceInterfBuilderV2>(_settings, tolerance);
  if (_settings.granularity != QORIPolyInterference::OnePerObjects) return nullptr;
  return std::make_unique<QORPolyClashClearanceInterfBuilder>(
      _settings, tolerance, std::make_unique<QORPolyClashInterfBuilder>(_settings, tolerance, configuration));
}
