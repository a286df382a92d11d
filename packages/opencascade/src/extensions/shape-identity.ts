import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings, NativeExtensions } from '../instance.ts';
import { determinantOf, readLocationMatrix } from '../location-matrix.ts';
import { hashCodeOf } from './hash-code.ts';

interface Partner {
  readonly key: string;
  /** Keeps the solid alive: hash codes come from places in memory, which a freed solid leaves to others. */
  readonly solid: TopoDS_Shape;
}

const SCALE_TOLERANCE = 1e-9;

export function createShapeIdentityInspector(
  oc: Bindings,
): NativeExtensions['ReplicadShapeIdentity'] {
  const partnersByHash = new Map<number, readonly Partner[]>();
  let keyCount = 0;

  function partnerKeyOf(shape: TopoDS_Shape): string {
    if (shape.IsNull()) return '';
    using origin = new oc.TopLoc_Location();
    using solid = shape.Located(origin);
    const hash = hashCodeOf(oc, solid);
    const partners = partnersByHash.get(hash) ?? [];
    const known = partners.find((partner) => partner.solid.IsPartner(solid)); // codes may be equal by chance
    if (known) return known.key;
    keyCount += 1;
    const key = `${hash}:${keyCount}`;
    partnersByHash.set(hash, [...partners, { key, solid: shape.Located(origin) }]);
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
      const partners = partnersByHash.get(hash) ?? [];
      partners.find(({ key }) => key === partnerKey)?.solid.delete();
      partnersByHash.set(
        hash,
        partners.filter(({ key }) => key !== partnerKey),
      );
    },
  };
}
