/*
 * Measures the boxes of meshes and matches them to the boxes of named solids, so that a body can
 * take its name from where it lies. The named boxes are asked of the engine, while the mesh boxes
 * are worked out from vertex positions and turned into the engine's axes and millimetres. Only
 * then can both sides be compared, each pair by a cost that says how loosely the one encloses the
 * other.
 */
import type { Mesh, Node } from '@gltf-transform/core';
import { uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import type { Vector } from '@zorlen/kinematics/vectors';
import type { KclUtilities } from '../language/utilities.ts';
import type { SolidNames } from './solid-names.ts';

/** The box around a solid, in millimetres with Z up. */
export interface SolidBox {
  readonly min: readonly number[];
  readonly max: readonly number[];
}

export interface NamedSolidBounds extends SolidBox {
  readonly name: string;
}

/** The boxes of the named solids that the engine's scene still has. */
export async function resolveZooNamedSolidBounds(
  kclUtils: KclUtilities,
  names: SolidNames,
  signal?: AbortSignal,
): Promise<NamedSolidBounds[]> {
  if (names.size === 0) return [];
  const bounds = await kclUtils.getSceneSolidBounds(new Set(names.keys()), signal);
  // Several ids can have the same name, so one map serves all the calls to tell repeats apart.
  const usedNames: UsedNames = new Map();
  return bounds.map(({ id, min, max }) => ({
    name: uniqueShapeName(names.get(id)!, usedNames),
    min,
    max,
  }));
}

/** The box around what a node shows, in the engine's axes and unit. */
export function getMeshBox(mesh: Mesh, node?: Node): SolidBox | undefined {
  const matrix = node?.getWorldMatrix();
  // The first twelve entries of the column-major matrix hold rotation and scale. If they are those
  // of the identity, the node is at most moved, and the two extreme corners of a primitive
  // suffice. Under a rotation those corners would give a wrong box, so each vertex is placed
  // instead.
  const isMovedOnly = !matrix || identity.every((value, at) => at > 11 || matrix[at] === value);
  const min = [Infinity, Infinity, Infinity];
  const max = [-Infinity, -Infinity, -Infinity];
  const widen = (point: readonly number[]) => {
    for (const axis of [0, 1, 2]) {
      const value = matrix ? placed(matrix, point, axis) : point[axis]!;
      min[axis] = Math.min(min[axis]!, value);
      max[axis] = Math.max(max[axis]!, value);
    }
  };
  for (const primitive of mesh.listPrimitives()) {
    const positions = primitive.getAttribute('POSITION');
    if (!positions) continue;
    if (isMovedOnly) {
      widen(positions.getMin([]));
      widen(positions.getMax([]));
    } else {
      const point: number[] = [];
      for (let vertex = 0; vertex < positions.getCount(); vertex += 1) {
        widen(positions.getElement(vertex, point));
      }
    }
  }
  // Without any position nothing was widened, and there is no box to give.
  if (min[0] === Infinity) return undefined;
  const [minX, minY, minZ] = min.map(toMillimetres) as unknown as Vector;
  const [maxX, maxY, maxZ] = max.map(toMillimetres) as unknown as Vector;
  // Y up becomes Z up: the engine's Y is the negative Z of glTF, so the ends swap. A mesh with Z
  // from 1000 to 2000 gets Y from -2000 to -1000.
  return { min: [minX, -maxZ, minY], max: [maxX, -minZ, maxY] };
}

const identity = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0];

const placed = (
  matrix: readonly number[],
  [x = 0, y = 0, z = 0]: readonly number[],
  axis: number,
) => matrix[axis]! * x + matrix[axis + 4]! * y + matrix[axis + 8]! * z + matrix[axis + 12]!;

const toMillimetres = (metres: number) => metres * 1000;

/** Engines enlarge their boxes, and meshes lie a little inside of the surfaces that they show. */
const boundsTolerance = 0.01;
const relativeBoundsTolerance = 1e-3;

/** Gives each body the name whose box encloses it most closely. Each name is given once. */
export function matchSolidNamesByBounds(
  boxes: readonly (SolidBox | undefined)[],
  named: readonly NamedSolidBounds[],
): (string | undefined)[] {
  const candidates: { readonly box: number; readonly name: number; readonly cost: number }[] = [];
  const limits = named.map(({ min, max }) => {
    const size = max.map((most, axis) => most - min[axis]!);
    // Grows with the diagonal: a cube of 1 mm gets 0.01 + 0.001 * 1.73, about 0.012 mm.
    const slack = boundsTolerance + relativeBoundsTolerance * Math.hypot(...size);
    // The added tolerance keeps the division in `costOf` from being one by zero when a box is
    // flat.
    return { min, max, slack, scale: size.map((length) => length + boundsTolerance) };
  });
  for (const [box, body] of boxes.entries()) {
    if (!body) continue;
    for (const [name, limit] of limits.entries()) {
      const cost = costOf(body, limit);
      if (cost !== undefined) candidates.push({ box, name, cost });
    }
  }
  const names: (string | undefined)[] = boxes.map(() => undefined);
  const taken = new Set<number>();
  // The closest pairs come first, and a pair is passed over once its body or its name is settled.
  // Sorting is stable, so of equal costs the earlier body wins. Bodies left over stay undefined.
  for (const { box, name } of candidates.toSorted((a, b) => a.cost - b.cost)) {
    if (names[box] !== undefined || taken.has(name)) continue;
    names[box] = named[name]!.name;
    taken.add(name);
  }
  return names;
}

interface Limits extends SolidBox {
  readonly slack: number;
  readonly scale: readonly number[];
}

/** How loosely the limits enclose the body, or nothing when they don't. */
function costOf(body: SolidBox, { min, max, slack, scale }: Limits): number | undefined {
  let cost = 0;
  for (let axis = 0; axis < 3; axis += 1) {
    const below = body.min[axis]! - min[axis]!;
    const above = max[axis]! - body.max[axis]!;
    if (below < -slack || above < -slack) return undefined;
    // Gaps count relative to the size of the limits. A body from 4 to 6 in limits from 0 to 10
    // costs 6 * (4 / 10.01) ** 2, about 0.96, and one that fills them costs 0.
    cost += (below / scale[axis]!) ** 2 + (above / scale[axis]!) ** 2;
  }
  return cost;
}
