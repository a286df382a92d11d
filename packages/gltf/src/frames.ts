import { cross, dot, type Vector } from './vectors.ts';

export type SignedAxis = '+x' | '-x' | '+y' | '-y' | '+z' | '-z';

/** The world that some geometry is expressed in. */
export interface Frame {
  readonly up: SignedAxis;
  readonly forward: SignedAxis;
  readonly metersPerUnit: number;
}

export const gltfFrame: Frame = { up: '+y', forward: '+z', metersPerUnit: 1 };

/** The frame in which kernels model. */
export const modelingFrame: Frame = { up: '+z', forward: '-y', metersPerUnit: 0.001 };

export type Quaternion = [x: number, y: number, z: number, w: number];

/** A matrix of three rows. */
type Matrix3 = readonly [Vector, Vector, Vector];

export interface CoordinateTransform {
  /** The rotation and the scale, 4 × 4 and column-major. */
  readonly matrix: number[];
  readonly inverse: number[];
  readonly rotation: Quaternion;
  readonly inverseRotation: Quaternion;
}

/** Gives what takes coordinates of one frame into another. */
export function resolveCoordinateTransform(frames: {
  source: Frame;
  target: Frame;
}): CoordinateTransform {
  const source = resolveBasis(frames.source);
  const target = resolveBasis(frames.target);
  // The components along right, up and forward stay; only the axes that they are laid along change.
  const rotation = multiply(transpose(target), source);
  const scale = frames.source.metersPerUnit / frames.target.metersPerUnit;
  const [x, y, z, w] = matrixToQuaternion(rotation);
  return {
    matrix: toMatrix4(rotation, scale),
    inverse: toMatrix4(transpose(rotation), 1 / scale),
    rotation: [x, y, z, w],
    inverseRotation: [0 - x, 0 - y, 0 - z, w],
  };
}

/** The frame's directions to the right, up and forward. */
export function resolveBasis({ up, forward, metersPerUnit }: Frame): Matrix3 {
  if (!(metersPerUnit > 0 && metersPerUnit < Infinity)) {
    throw new RangeError(`metersPerUnit must be a positive number, not ${metersPerUnit}.`);
  }
  const upward = axisVector(up);
  const ahead = axisVector(forward);
  if (dot(upward, ahead) !== 0) throw new RangeError('up and forward must use distinct axes.');
  const [x, y, z] = cross(upward, ahead);
  return [[x + 0, y + 0, z + 0], upward, ahead]; // never -0
}

export function axisVector(axis: SignedAxis): Vector {
  const [, sign, letter = ''] = /^([+-])([xyz])$/.exec(axis) ?? [];
  if (sign === undefined) throw new RangeError(`Invalid signed world axis '${axis}'.`);
  const length = sign === '+' ? 1 : -1;
  return [letter === 'x' ? length : 0, letter === 'y' ? length : 0, letter === 'z' ? length : 0];
}

export function matrixToQuaternion(m: Matrix3): Quaternion {
  const trace = m[0][0] + m[1][1] + m[2][2];
  if (trace > 0) {
    const s = 2 * Math.sqrt(trace + 1);
    return [(m[2][1] - m[1][2]) / s, (m[0][2] - m[2][0]) / s, (m[1][0] - m[0][1]) / s, s / 4];
  }
  // Begins with the greatest component, so that nothing is divided by almost zero.
  const diagonal = [m[0][0], m[1][1], m[2][2]];
  const d = diagonal.lastIndexOf(Math.max(...diagonal)) as 0 | 1 | 2;
  const n = ((d + 1) % 3) as 0 | 1 | 2;
  const l = ((d + 2) % 3) as 0 | 1 | 2;
  const s = 2 * Math.sqrt(1 + m[d][d] - m[n][n] - m[l][l]);
  const quaternion: Quaternion = [0, 0, 0, (m[l][n] - m[n][l]) / s];
  quaternion[d] = s / 4;
  quaternion[n] = (m[n][d] + m[d][n]) / s;
  quaternion[l] = (m[l][d] + m[d][l]) / s;
  return quaternion;
}

function transpose([a, b, c]: Matrix3): Matrix3 {
  return [
    [a[0], b[0], c[0]],
    [a[1], b[1], c[1]],
    [a[2], b[2], c[2]],
  ];
}

function multiply(a: Matrix3, b: Matrix3): Matrix3 {
  const columns = transpose(b);
  return a.map((row) => columns.map((column) => dot(row, column) + 0)) as unknown as Matrix3;
}

function toMatrix4(rotation: Matrix3, scale: number): number[] {
  const columns = transpose(rotation).flatMap((column) => [...column.map((v) => v * scale), 0]);
  return [...columns, 0, 0, 0, 1];
}
