#pragma once

#include <utility>

#include "QORIPolyMesh.h"
#include "QORPolyInterfDecoratedPolyBody.h"
#include "QORPolyInterferenceWarning.h"

namespace Poly::Interferences {

/// Appends the surface of the space that two solids share to a mesh in the world, which is made when it is
/// null and there is such a space. Returns what is to be said about each of the two.
std::pair<QORPolyInterferenceWarning::WarningType, QORPolyInterferenceWarning::WarningType>
AddIntersectionVolume(const QORPolyInterfDecoratedPolyBody& first,
                      const QORPolyInterfDecoratedPolyBody& second, QORSoftwareConfiguration* configuration,
                      zul::SharedPtr<QORIPolyMesh>& mesh);

}  // namespace Poly::Interferences
