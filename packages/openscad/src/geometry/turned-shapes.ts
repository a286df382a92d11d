import type { Manifold } from 'manifold-3d';
import { intersectSolids } from './intersect.ts';
import { moveCorners, placeSolid, type GeometryKernel } from './kernel.ts';
import type { Matrix, Shape } from './shapes.ts';

/** Where the three axes point, one after the other. */
type Turn = readonly number[];

const UNTURNED: Turn = [1, 0, 0, 0, 1, 0, 0, 0, 1];
const NOISE = 1e-9; // what is left of calculations

const knownTurns = new WeakMap<Shape, Turn | undefined>();

/** How all of a shape was turned. Undefined where its parts were turned differently, and where it was stretched. */
export function turnOf(shape: Shape): Turn | undefined {
  if (!knownTurns.has(shape)) knownTurns.set(shape, findTurn(shape));
  return knownTurns.get(shape);
}

function findTurn(shape: Shape): Turn | undefined {
  switch (shape.kind) {
    case 'made':
      return UNTURNED;
    case 'colored':
    case 'module':
      return turnOf(shape.child);
    case 'placed': {
      const inner = turnOf(shape.child);
      const turn = inner && multiply(axesOf(shape.matrix), inner);
      return turn && isTurn(turn) ? turn : undefined;
    }
    default: {
      const [first, ...others] = shape.children.map(turnOf);
      return others.every((other) => areAlike(first, other)) ? first : undefined;
    }
  }
}

/**
 * Combines solids. Those that were turned alike, each by itself, are combined as they stood before: once turned, sides that
 * met lie a hair apart. The library would leave gaps and lids there, or lose some of the solid later.
 */
export function combineSolids(
  kernel: GeometryKernel,
  kind: 'union' | 'difference' | 'intersection',
  solids: readonly Manifold[],
  turns: readonly (Turn | undefined)[],
): Manifold {
  const combine = (some: readonly Manifold[]) =>
    kind === 'intersection' ? intersectSolids(kernel, some) : kernel.Manifold[kind]([...some]);
  const groups = Map.groupBy(solids.keys(), (at) => {
    const turn = turns[at];
    const mayJoin = kind === 'union' || areAlike(turns[0], turn); // the others are taken off the first one
    return turn && mayJoin ? keyOf(turn) : at;
  });
  using scope = new DisposableStack();
  const own = (solid: Manifold) => scope.adopt(solid, (one) => one.delete());
  const parts = Array.from(groups, ([key, members]) => {
    const some = members.map((at) => solids[at]!);
    if (some.length === 1 || key === keyOf(UNTURNED)) return some;
    const turn = turns[members[0]!]!;
    const back = placementOf(transpose(turn));
    const upright = some.map((solid) => own(moveCorners(placeSolid(solid, back), dropNoise)));
    return [own(placeSolid(own(combine(upright)), placementOf(turn)))];
  });
  return combine(parts.flat());
}

function dropNoise(coordinates: Float64Array): void {
  for (const [at, value] of coordinates.entries()) {
    coordinates[at] = Math.round(value / NOISE) / Math.round(1 / NOISE);
  }
}

function areAlike(one: Turn | undefined, other: Turn | undefined): boolean {
  return one !== undefined && other !== undefined && keyOf(one) === keyOf(other);
}

/** Equal where turns differ by quarter turns alone, so that the sides of blocks are parallel. */
function keyOf(turn: Turn): string {
  const axes = [0, 3, 6].map((at) => {
    const axis = turn.slice(at, at + 3).map((part) => Math.round(part * 1e7));
    const sign = axis.find((part) => part !== 0)! < 0 ? -1 : 1;
    return axis.map((part) => part * sign + 0).join(); // no negative zeros
  });
  return axes.toSorted().join(' ');
}

function axesOf(matrix: Matrix): Turn {
  return [0, 4, 8].flatMap((at) => matrix.slice(at, at + 3));
}

function placementOf(turn: Turn): Matrix {
  return [...[0, 3, 6].flatMap((at) => [...turn.slice(at, at + 3), 0]), 0, 0, 0, 1];
}

/** Mirroring is as good as turning: both can be taken back like this. */
function isTurn(turn: Turn): boolean {
  const product = multiply(transpose(turn), turn);
  return product.every((part, at) => Math.abs(part - UNTURNED[at]!) < NOISE);
}

function transpose(turn: Turn): Turn {
  return turn.map((_, at) => turn[(at % 3) * 3 + Math.floor(at / 3)]!);
}

/** The second one comes first. */
function multiply(one: Turn, other: Turn): Turn {
  return one.map((_, at) => {
    const [row, start] = [at % 3, at - (at % 3)];
    return [0, 1, 2].reduce((sum, by) => sum + one[by * 3 + row]! * other[start + by]!, 0);
  });
}
