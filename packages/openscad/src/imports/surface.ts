import type { DecodedPng } from 'fast-png';
import type { GeometryKernel, Point3 } from '../geometry/kernel.ts';
import { createMesh } from '../geometry/meshes.ts';

/** Heights in rows, the first of which lies at y = 0. */
export interface HeightMap {
  readonly rows: readonly (readonly number[])[];
  readonly base: number;
}

let decode: ((bytes: Uint8Array) => DecodedPng) | undefined;

export async function loadPngLibrary(): Promise<void> {
  decode ??= (await import('fast-png')).decode;
}

const WHITE = 100; // the height of the brightest points of a picture

export function readHeights(
  { extension, bytes }: { readonly extension: string; readonly bytes: Uint8Array },
  isInverted: boolean,
): HeightMap {
  const rows = extension === 'png' ? readPicture(decode!(bytes), isInverted) : readNumbers(bytes);
  const width = rows[0]?.length ?? 0;
  if (width < 2 || rows.length < 2 || rows.some((row) => row.length !== width)) {
    throw new TypeError('it needs two rows or more, all of one length.');
  }
  return { rows, base: Math.min(...rows.map((row) => Math.min(...row))) - 1 };
}

function readNumbers(bytes: Uint8Array): number[][] {
  const lines = new TextDecoder().decode(bytes).split(/\r?\n/);
  const rows = lines.map((line) => line.replace(/#.*/, '').trim()).filter((line) => line !== '');
  return rows.map((line) => line.split(/[\s,]+/).map(Number));
}

/** Reads heights from the brightness of a picture, as people see it. */
function readPicture(
  { width, height, channels, depth, data }: DecodedPng,
  isInverted: boolean,
): number[][] {
  const most = 2 ** depth - 1;
  const rows = Array.from({ length: height }, (_, row) =>
    Array.from({ length: width }, (_, column) => {
      const at = (row * width + column) * channels;
      const brightness =
        channels < 3
          ? data[at]!
          : 0.2126 * data[at]! + 0.7152 * data[at + 1]! + 0.0722 * data[at + 2]!;
      const level = (brightness / most) * WHITE;
      return isInverted ? -level : level;
    }),
  );
  return rows.toReversed();
}

/** A roof of four triangles over each square, whose top is the mean of its corners. */
export function surfaceMesh(
  kernel: GeometryKernel,
  { rows, base }: HeightMap,
  isCentered: boolean,
) {
  const width = rows[0]!.length;
  const [left, front] = isCentered ? [(1 - width) / 2, (1 - rows.length) / 2] : [0, 0];
  const points: Point3[] = rows.flatMap((row, y) =>
    row.map((height, x): Point3 => [left + x, front + y, height]),
  );
  const faces: number[][] = [];
  const corner = (x: number, y: number) => y * width + x;
  for (let y = 0; y + 1 < rows.length; y += 1) {
    for (let x = 0; x + 1 < width; x += 1) {
      const ring = [corner(x, y), corner(x + 1, y), corner(x + 1, y + 1), corner(x, y + 1)];
      const height = ring.reduce((sum, place) => sum + points[place]![2], 0) / 4;
      const top = points.push([left + x + 0.5, front + y + 0.5, height]) - 1;
      for (const [side, start] of ring.entries()) faces.push([start, ring[(side + 1) % 4]!, top]);
    }
  }
  faces.push(...wallsAndFloor(points, borderOf(width, rows.length), base));
  return createMesh(kernel, points, faces);
}

/** The points around the map, counter-clockwise. */
function borderOf(width: number, depth: number): number[] {
  const row = (y: number) => Array.from({ length: width }, (_, x) => y * width + x);
  const column = (x: number) => Array.from({ length: depth - 2 }, (_, y) => (y + 1) * width + x);
  return [
    ...row(0),
    ...column(width - 1),
    ...row(depth - 1).toReversed(),
    ...column(0).toReversed(),
  ];
}

function wallsAndFloor(points: Point3[], border: readonly number[], base: number): number[][] {
  const foot = border.map((place) => {
    const [x, y] = points[place]!;
    return points.push([x, y, base]) - 1;
  });
  const walls = border.map((place, index) => {
    const next = (index + 1) % border.length;
    return [foot[index]!, foot[next]!, border[next]!, place];
  });
  return [...walls, foot.toReversed()];
}
