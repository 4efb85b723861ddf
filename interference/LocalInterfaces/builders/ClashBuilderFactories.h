/*
 * Declares two factories that keep the settings of their builders, so that CreateBuilder needs
 * only the tolerance and the configuration, and hands the caller ownership of the builder it
 * returns.
 */
#pragma once

#include "BuilderSettings.h"
#include "QORIPolyInterfBuilderFactory.h"

/// Makes the builders of the clash, the clash-and-contact and the clash-contact-and-clearance operator.
class QORPolyClashContactClearanceInterfBuilderFactory final : public QORIPolyInterfBuilderFactory {
 public:
  explicit QORPolyClashContactClearanceInterfBuilderFactory(
      const Poly::Interferences::BuilderSettings& settings)
      : _settings(settings) {}
  std::unique_ptr<QORIPolyInterfBuilder> CreateBuilder(
      const QORTolerance& tolerance, QORSoftwareConfiguration* configuration) const override;

 private:
  // This is a copy, so one factory can serve several calls, and the settings object given to the
  // constructor may change or go.
  Poly::Interferences::BuilderSettings _settings;
};

/// Makes the builders of the clash-and-clearance operator.
class QORPolyClashClearanceInterfBuilderFactory final : public QORIPolyInterfBuilderFactory {
 public:
  explicit QORPolyClashClearanceInterfBuilderFactory(const Poly::Interferences::BuilderSettings& settings)
      : _settings(settings) {}
  std::unique_ptr<QORIPolyInterfBuilder> CreateBuilder(
      const QORTolerance& tolerance, QORSoftwareConfiguration* configuration) const override;

 private:
  Poly::Interferences::BuilderSettings _settings;
};
