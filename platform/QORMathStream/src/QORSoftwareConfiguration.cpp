/*
 * Answers every level query with the configuration's single level, whatever the name, or 0 without
 * a configuration.
 */
#include "QORSoftwareConfiguration.h"

std::int16_t QORSoftwareConfiguration::GetZULLevel(const char*) const { return _level; }

std::int16_t GetZULLevel(const QORSoftwareConfiguration* configuration, const char* query) {
  return configuration ? configuration->GetZULLevel(query) : std::int16_t{0};
}
