#pragma once

#include "QORBVHNodeConst.h"
#include "QORPolyCellId.h"

/// The face, edge or vertex that a node of a body's tree belongs to. Null for null, for the root and for
/// nodes that only group others.
QOR_EXPORT zul::SharedPtr<QORCellId> GetCellIdFromNode(const QORBVHNodeConst* node);
