import type { Mesh, Object3D } from 'three';

/**
 * Sorts surfaces by the solids that they belong to. A solid has several where it has several colours, or was made by
 * several modules. None of them is closed by itself. The largest comes first, which is the outer one of a hollow solid.
 */
export function solidsOf(surfaces: readonly Mesh[]): readonly (readonly Mesh[])[] {
  return Array.from(Map.groupBy(surfaces, solidWith).values(), (solid) =>
    solid.length === 1 ? solid : solid.toSorted((one, other) => sizeOf(other) - sizeOf(one)),
  );
}

/** The loader puts the surfaces of a solid into a group that has its name. Shapes that are drawn joined have none. */
function solidWith(surface: Mesh): Object3D {
  const { parent } = surface;
  const hasName = ({ userData }: Object3D) => typeof userData['name'] === 'string';
  return parent && !hasName(surface) && hasName(parent) ? parent : surface;
}

function sizeOf({ geometry }: Mesh): number {
  if (!geometry.boundingSphere) geometry.computeBoundingSphere();
  return geometry.boundingSphere!.radius;
}
