/*
 * Makes a new id for the cell that owns a node, or null for a null node or one without the
 * attribute.
 */
#include "GetCellIdFromNode.h"

#include "QORPolyBVHAttribute.h"

zul::SharedPtr<QORCellId> GetCellIdFromNode(const QORBVHNodeConst* node) {
  const QORPolyBVHAttribute* const attribute = node ? QORPolyBVHAttribute::Get(*node) : nullptr;
  return zul::SharedPtr<QORCellId>::Attach(attribute ? QORCellId::New(attribute->GetOwnerCell()) : nullptr);
}
