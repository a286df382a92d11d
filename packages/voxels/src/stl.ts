import { checkDistance, checkPoint, type Point } from './arguments.ts';
import { GranulithError, invalid } from './error.ts';
import { lengthOf } from './vectors.ts';

/** Meshes of the exact lane have the same bytes on every run; those of the fast lane may not. */
export type Lane = 'exact' | 'fast';

export interface StlOptions {
  /** Unit of the file's numbers, which STL itself doesn't tell. Millimetres by default. */
  readonly unit?: 'millimeter' | 'meter';
  readonly scale?: number;
  /** A shift that is added after scaling, in millimetres. */
  readonly offset?: Point;
  /** Says that a mesh of this lane may be written. */
  readonly acceptLane?: Lane;
}

const HEADER_BYTES = 84;
const TRIANGLE_BYTES = 50;

/** Binary STL. */
export function writeStl(
  vertices: Float32Array,
  triangles: Uint32Array,
  options: StlOptions = {},
  lane: Lane = 'exact',
): Uint8Array<ArrayBuffer> {
  if (lane === 'fast' && options.acceptLane !== 'fast') {
    throw new GranulithError(
      'GRANU_LANE_LOOSENED',
      "This mesh is of the fast lane, whose bytes may differ between runs. Pass acceptLane: 'fast' to write it.",
    );
  }
  const { scale, offset, millimetres } = placementOf(options);
  const count = triangles.length / 3;
  if (!Number.isInteger(count))
    throw invalid('An STL file needs three vertices for each triangle.');

  const bytes = new Uint8Array(HEADER_BYTES + count * TRIANGLE_BYTES);
  const view = new DataView(bytes.buffer);
  // Not "solid": readers take that for the text format.
  new TextEncoder().encodeInto(`Binary STL, ${options.unit ?? 'millimeter'}`, bytes);
  view.setUint32(80, count, true);
  const corners = new Float32Array(9);
  for (let triangle = 0; triangle < count; triangle++) {
    for (let corner = 0; corner < 3; corner++) {
      const vertex = triangles[3 * triangle + corner]!;
      if (3 * vertex + 2 >= vertices.length) {
        throw invalid(`Triangle ${triangle} names vertex ${vertex}, which the mesh doesn't have.`);
      }
      for (let axis = 0; axis < 3; axis++) {
        corners[3 * corner + axis] =
          (vertices[3 * vertex + axis]! * scale + offset[axis]!) / millimetres;
      }
    }
    const at = HEADER_BYTES + triangle * TRIANGLE_BYTES;
    writeNormal(view, at, corners);
    for (let i = 0; i < 9; i++) view.setFloat32(at + 12 + 4 * i, corners[i]!, true);
  }
  return bytes;
}

function placementOf({ unit = 'millimeter', scale = 1, offset = [0, 0, 0] }: StlOptions) {
  if (unit !== 'millimeter' && unit !== 'meter') throw invalid(`Unknown STL unit ${String(unit)}.`);
  // A mirrored body would be inside out.
  if (!(checkDistance('STL scale', scale) > 0)) throw invalid('STL scale must be above 0.');
  return {
    scale,
    offset: checkPoint('STL offset', offset),
    /** How many millimetres a unit of the file has. */
    millimetres: unit === 'meter' ? 1000 : 1,
  };
}

function writeNormal(view: DataView, at: number, corners: Float32Array): void {
  const ux = corners[3]! - corners[0]!;
  const uy = corners[4]! - corners[1]!;
  const uz = corners[5]! - corners[2]!;
  const vx = corners[6]! - corners[0]!;
  const vy = corners[7]! - corners[1]!;
  const vz = corners[8]! - corners[2]!;
  const x = uy * vz - uz * vy;
  const y = uz * vx - ux * vz;
  const z = ux * vy - uy * vx;
  const length = lengthOf(x, y, z) || 1;
  view.setFloat32(at, x / length, true);
  view.setFloat32(at + 4, y / length, true);
  view.setFloat32(at + 8, z / length, true);
}
