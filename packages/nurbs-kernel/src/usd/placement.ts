/*
 * Turns the transform operations of a prim into one matrix, and gathers the numbers of an
 * attribute from however deeply they are nested. Matrices are sixteen numbers row by row, with the
 * shift at 3, 7 and 11. Each operation is looked up by its listed name, and its kind picks how its
 * matrix is built; rotations go through a unit quaternion.
 */
import { composed, identity, type Matrix } from '../placements.ts';
import type { UsdPrim, UsdValue } from './syntax.ts';

/** Where a prim puts what it holds: its operations one after the other, the outermost first. */
export function placementOf({ attributes }: Pick<UsdPrim, 'attributes'>): {
  readonly matrix: Matrix;
  /** Whether the places of the prims around it don't count. */
  readonly isReset: boolean;
} {
  const order = attributes['xformOpOrder'];
  const names = Array.isArray(order) ? (order as readonly UsdValue[]).map(String) : [];
  const isReset = names.includes('!resetXformStack!');
  // Without a reset, lastIndexOf gives -1 and the slice keeps every name.
  const matrix = names
    .slice(names.lastIndexOf('!resetXformStack!') + 1)
    .map((name) => {
      // "!invert!xformOp:rotateXYZ:tilt" gives the attribute "xformOp:rotateXYZ:tilt", the kind
      // "rotateXYZ" and an inverse.
      const [, inverse, operation] = /^(!invert!)?(.*)$/.exec(name)!;
      const values = numbersIn(attributes[operation!]);
      return matrixOf(operation!.split(':')[1] ?? '', values, inverse !== undefined);
    })
    .reduce(composed, identity);
  return { matrix, isReset };
}

export function numbersIn(value: UsdValue | undefined): number[] {
  if (typeof value === 'number') return [value];
  return Array.isArray(value) ? (value as readonly UsdValue[]).flatMap(numbersIn) : [];
}

function matrixOf(kind: string, values: readonly number[], inverse: boolean): Matrix {
  const [a = 0, b = 0, c = 0, d = 0] = values;
  const side = inverse ? -1 : 1;
  switch (kind) {
    case 'transform': {
      // The transposition below moves the x shift, for one, from index 12 to index 3.
      if (values.length !== 16) return identity;
      // Points stand before the matrix there.
      const rows = values.map((_, at) => values[(at % 4) * 4 + Math.floor(at / 4)]!);
      return inverse ? affineInverse(rows) : rows;
    }
    case 'translate':
      return [1, 0, 0, side * a, 0, 1, 0, side * b, 0, 0, 1, side * c, 0, 0, 0, 1];
    case 'scale': {
      const [x, y, z] = values.length < 3 ? [1, 1, 1] : [a ** side, b ** side, c ** side];
      return [x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1];
    }
    case 'orient': {
      // Four zeros are divided by 1 and come out as no turn. Negating the last three parts inverts
      // the turn.
      const size = Math.hypot(a, b, c, d) || 1;
      return turn([a / size, (side * b) / size, (side * c) / size, (side * d) / size]);
    }
    default: {
      // An unknown kind has no axes and so yields the identity.
      const axes = /^rotate([XYZ]{1,3})$/.exec(kind)?.[1] ?? '';
      // The first axis acts first.
      const turns = [...axes].map((axis) => {
        // Several angles are stored by axis, not in turning order: rotateZXY with 10, 20, 30 turns
        // by 30 around Z first.
        const angle = axes.length === 1 ? a : values['XYZ'.indexOf(axis)]!;
        return aroundAxis(axis, (side * angle * Math.PI) / 180);
      });
      // The rightmost matrix acts first, hence the reversal. An inverse has negated angles and
      // undoes the last axis first, so it keeps the order.
      return (inverse ? turns : turns.toReversed()).reduce(composed, identity);
    }
  }
}

function aroundAxis(axis: string, angle: number): Matrix {
  const [half, share] = [Math.cos(angle / 2), Math.sin(angle / 2)];
  const [x, y, z] = [...'XYZ'].map((other) => (other === axis ? share : 0));
  return turn([half, x!, y!, z!]);
}

/** The turn of a unit quaternion, its real part first. */
function turn([w, x, y, z]: readonly [number, number, number, number]): Matrix {
  return [
    1 - 2 * (y * y + z * z),
    2 * (x * y - w * z),
    2 * (x * z + w * y),
    0,
    2 * (x * y + w * z),
    1 - 2 * (x * x + z * z),
    2 * (y * z - w * x),
    0,
    2 * (x * z - w * y),
    2 * (y * z + w * x),
    1 - 2 * (x * x + y * y),
    0,
    0,
    0,
    0,
    1,
  ];
}

function affineInverse(m: Matrix): Matrix {
  // Indices wrap around at 3, which gives the cofactors their signs without a separate step.
  const entry = (row: number, column: number) => m[(row % 3) * 4 + (column % 3)]!;
  const cofactor = (row: number, column: number) =>
    entry(row + 1, column + 1) * entry(row + 2, column + 2) -
    entry(row + 1, column + 2) * entry(row + 2, column + 1);
  const size = [0, 1, 2].reduce((sum, column) => sum + m[column]! * cofactor(0, column), 0);
  const rows = [0, 1, 2].map((row) => [0, 1, 2].map((column) => cofactor(column, row) / size));
  const shift = [m[3]!, m[7]!, m[11]!];
  // The shift is turned back and negated: a scale of 2 with an x shift of 6 becomes 0.5 and -3.
  return [
    ...rows.flatMap((row) => [...row, -row.reduce((sum, part, at) => sum + part * shift[at]!, 0)]),
    0,
    0,
    0,
    1,
  ];
}
