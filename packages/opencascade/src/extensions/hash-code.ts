import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from '../instance.ts';

const MAX_HASH_CODE = 2 ** 31 - 1;

/** A number that is equal for shapes that are the same but for their orientation, and by chance for others. */
export function hashCodeOf(oc: Bindings, shape: TopoDS_Shape): number {
  return oc.ReplicadShapeHasher.HashCode(shape, MAX_HASH_CODE);
}
