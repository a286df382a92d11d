import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings, NativeExtensions } from '../instance.ts';
import { determinantOf, readLocationMatrix } from '../location-matrix.ts';
import { adopt, release } from '../scope.ts';
import { hashCodeOf } from './hash-code.ts';

const SCALE_TOLERANCE = 1e-9;

export function createShapeIdentityInspector(
  oc: Bindings,
): NativeExtensions['ReplicadShapeIdentity'] {
  // The solids stay alive: their hash codes come from places in memory, which a freed solid leaves to others.
  const solidsByHash = new Map<number, Map<string, TopoDS_Shape>>();
  let keyCount = 0;

  function partnerKeyOf(shape: TopoDS_Shape): string {
    if (shape.IsNull()) return '';
    using origin = new oc.TopLoc_Location();
    using unplaced = shape.Located(origin);
    const hash = hashCodeOf(oc, unplaced);
    const solids = solidsByHash.getOrInsertComputed(hash, () => new Map());
    for (const [key, solid] of solids) if (solid.IsPartner(unplaced)) return key; // codes meet by chance
    keyCount += 1;
    const key = `${hash}:${keyCount}`;
    solids.set(key, adopt(shape.Located(origin)));
    return key;
  }

  return {
    Inspect(shape) {
      const partnerKey = partnerKeyOf(shape);
      const matrix = readLocationMatrix(shape);
      const determinant = determinantOf(matrix);
      return {
        prototypeHash: partnerKey,
        partnerKey,
        orientation: shape.Orientation(),
        matrix,
        determinant,
        // Tolerances are those of the placed shape, so a scaled one needs a mesh of its own.
        canPrototypeMesh:
          partnerKey !== '' && Math.abs(Math.abs(determinant) - 1) < SCALE_TOLERANCE,
      };
    },
    Forget(partnerKey) {
      const hash = Number.parseInt(partnerKey, 10);
      const solids = solidsByHash.get(hash);
      const solid = solids?.get(partnerKey);
      if (solid) release(solid);
      solids?.delete(partnerKey);
      if (solids?.size === 0) solidsByHash.delete(hash);
    },
  };
}
