/*
 * Sets up the options from a tolerance, whose resolution is kept as a value of its own, and copies
 * them member by member.
 */
#include "QORPolyBodyCellContactOptions.h"

#include "QORTolerance.h"

QORPolyBodyCellContactOptions::QORPolyBodyCellContactOptions(
    const QORTolerance& tolerance, const zul::SharedPtr<QORSoftwareConfiguration>& configuration)
    : _tolerance(tolerance), _resolution(tolerance.GetResolution()), _configuration(configuration) {}

QORPolyBodyCellContactOptions& QORPolyBodyCellContactOptions::operator=(
    const QORPolyBodyCellContactOptions& other) {
  _cellType = other._cellType;
  _contactType = other._contactType;
  _additionalTolerance = other._additionalTolerance;
  _tolerance = other._tolerance;
  // Copied along with the tolerance it was read from, so that the two still match.
  _resolution = other._resolution;
  _configuration = other._configuration;
  _offsetVolumeSign = other._offsetVolumeSign;
  return *this;
}
