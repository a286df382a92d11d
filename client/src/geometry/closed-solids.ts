import { joinNearCorners, openBordersOf } from '@zorlen/gltf/topology';
import { BufferAttribute, BufferGeometry, Mesh } from 'three';
import { solidsOf } from './solids-of.ts';

const MOST_TRIANGLES = 500_000; // they take half a second, once for each build

const missingFaces = new WeakMap<BufferGeometry, BufferGeometry | undefined>();

/**
 * The solids, with the faces that they lack. Files from elsewhere often miss some, or have them the wrong way round, and
 * whoever counts how often a line enters and leaves such a solid would take walls for hollows. Solids of several surfaces
 * come from kernels, and are closed.
 */
export function closedSolidsOf(surfaces: readonly Mesh[]): readonly (readonly Mesh[])[] {
  return solidsOf(surfaces).map((solid) => {
    const [{ geometry, matrixWorld }, ...others] = solid as [Mesh, ...Mesh[]];
    if (others.length > 0) return solid;
    if (!missingFaces.has(geometry)) missingFaces.set(geometry, createMissingFaces(geometry));
    const missing = missingFaces.get(geometry);
    if (!missing) return solid;
    const closing = new Mesh(missing);
    closing.matrixWorld.copy(matrixWorld);
    return [...solid, closing];
  });
}

/** Each hole gets a fan of triangles around its middle. A turned face counts as a hole with two, so that one remains. */
function createMissingFaces(geometry: BufferGeometry): BufferGeometry | undefined {
  const { index, attributes } = geometry;
  const points = attributes['position']!;
  if ((index ?? points).count / 3 > MOST_TRIANGLES) return undefined;
  const positions = new Float32Array(points.count * 3);
  for (let at = 0; at < points.count; at += 1) {
    positions.set([points.getX(at), points.getY(at), points.getZ(at)], at * 3);
  }
  const part = { positions, indices: index?.array };
  if (openBordersOf([part]).length === 0) return undefined;
  // Where corners don't quite meet, each triangle would be a hole of its own.
  const { triangles, ...joined } = joinNearCorners(part);
  const borders = openBordersOf([{ ...joined, indices: triangles }]);
  const corners = borders.flatMap((border) => {
    const middle = [0, 1, 2].map(
      (axis) => border.reduce((sum, point) => sum + point[axis]!, 0) / border.length,
    );
    return border.flatMap((point, at) => [
      ...middle,
      ...border[(at + 1) % border.length]!,
      ...point,
    ]);
  });
  if (corners.length === 0) return undefined;
  const missing = new BufferGeometry();
  missing.setAttribute('position', new BufferAttribute(new Float32Array(corners), 3));
  geometry.addEventListener('dispose', () => missing.dispose());
  return missing;
}
