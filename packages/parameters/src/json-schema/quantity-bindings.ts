/*
 * Joins the quantities, keyed by projected node, to the pointers of the fields where
 * parameterFields finds those same node objects, and refuses any quantity that no field took up.
 */
import { isEqual, type JsonObject } from '@zorlen/core';
import type { ParameterBindingDeclaration } from '@zorlen/types';
import { parameterFields } from '../parameter-fields.ts';
import { unsupported } from './projection-error.ts';
import type { StructureProjection } from './structure-projection.ts';

/** The bindings that authored quantities become: one for each field that a quantity's node describes. */
export function quantityBindingsOf({
  schema,
  quantities,
}: StructureProjection): Record<string, ParameterBindingDeclaration> {
  const bindings: Record<string, ParameterBindingDeclaration> = {};
  const placed = new Set<object>();
  if (quantities.size === 0) return bindings;
  for (const { pointer, places } of parameterFields({ schema: schema as JsonObject })) {
    for (const { node } of places) {
      const quantity = quantities.get(node);
      if (!quantity) continue;
      const { binding } = quantity;
      // Places of one field may repeat a binding but not differ: the first is compared with itself
      // and passes, while a later one with another unit at the same pointer is refused.
      if (!isEqual(bindings[pointer] ?? binding, binding)) {
        unsupported(`alternative quantities of ${pointer}`, quantity.pointer);
      }
      bindings[pointer] = binding;
      placed.add(node);
    }
  }
  for (const [node, { pointer }] of quantities) {
    if (!placed.has(node)) unsupported('a quantity without a field of its own', pointer);
  }
  return bindings;
}
