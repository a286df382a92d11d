import { probeImage } from '@zorlen/core/images';
import type { DecodedPng, IndexedColors } from 'fast-png';
import type { GeometryKernel, Point3 } from '../geometry/kernel.ts';
import { createMesh } from '../geometry/meshes.ts';

/** Heights in rows, the first of which lies at y = 0. */
export interface HeightMap {
  readonly rows: readonly (readonly number[])[];
  readonly base: number;
}

let png: typeof import('fast-png') | undefined;

export async function loadPngLibrary(): Promise<void> {
  png ??= await import('fast-png');
}

const WHITE = 100; // the height of the brightest points of a picture
const MOST_POINTS = 1_100_000; // of more, the geometry library can't make a solid in its memory

export function readHeights(
  { extension, bytes }: { readonly extension: string; readonly bytes: Uint8Array },
  isInverted: boolean,
): HeightMap {
  const rows = extension === 'png' ? readPicture(bytes, isInverted) : readNumbers(bytes);
  const width = rows[0]?.length ?? 0;
  const isHeights = (row: readonly number[]) => row.length === width && !row.some(Number.isNaN);
  if (width < 2 || rows.length < 2 || !rows.every(isHeights)) {
    throw new TypeError('it needs two rows or more of numbers, all of one length.');
  }
  refuseTooFine(width * rows.length);
  const lowest = rows.reduce((least, row) => Math.min(least, ...row), Infinity);
  return { rows, base: Math.min(1, lowest) - 1 }; // on the ground, or 1 mm below what lies lower than 1 mm
}

function refuseTooFine(points: number): void {
  if (points <= MOST_POINTS) return;
  throw new RangeError('it is too fine for a relief. Make it smaller, such as 500 points wide.');
}

const noPicture = 'pictures have to be PNG files.';

function readNumbers(bytes: Uint8Array): number[][] {
  if (bytes.includes(0)) throw new TypeError(noPicture); // such as a photograph of a telephone
  const lines = new TextDecoder().decode(bytes).split(/\r?\n/);
  const rows = lines.map((line) => line.replace(/#.*/, '').trim()).filter((line) => line !== '');
  return rows.map((line) => {
    // Where decimals have a comma, as in Germany, spreadsheets write semicolons between the numbers.
    const plain = line.includes(';') ? line.replaceAll(',', '.') : line;
    return (plain.match(/[^\s,;]+/g) ?? []).map(Number);
  });
}

/** Reads heights from the brightness of a picture, as people see it. */
function readPicture(bytes: Uint8Array, isInverted: boolean): number[][] {
  const image = probeImage(bytes);
  if (image?.format !== 'png') throw new TypeError(noPicture);
  refuseTooFine(image.width * image.height); // before its points take memory
  const { width, height, channels, depth, data } = resolvePalette(png!.decode(bytes));
  const most = 2 ** depth - 1;
  const rows = Array.from({ length: height }, (_, row) =>
    Array.from({ length: width }, (_, column) => {
      const at = (row * width + column) * channels;
      const brightness =
        channels < 3
          ? data[at]!
          : 0.2126 * data[at]! + 0.7152 * data[at + 1]! + 0.0722 * data[at + 2]!;
      const level = (brightness / most) * WHITE;
      return isInverted ? WHITE / 255 - level : level; // black lies a little above 0, as in OpenSCAD
    }),
  );
  return rows.toReversed();
}

type Picture = Pick<DecodedPng, 'width' | 'height' | 'channels' | 'depth' | 'data'>;

/** Gives each point its colour where a picture has numbers of colours, or several points in a byte. */
function resolvePalette(picture: DecodedPng): Picture {
  const { width, height, channels, depth } = picture;
  // Pictures in full colour may have a palette, too: it's for screens with few colours.
  if (channels !== 1 || (depth >= 8 && !picture.palette)) return picture;
  const palette = picture.palette ?? greysOf(depth);
  const data = png!.convertIndexedToRgb({ ...picture, palette });
  return { width, height, channels: palette[0]!.length, depth: 8, data };
}

function greysOf(depth: number): IndexedColors {
  const most = 2 ** depth - 1;
  return Array.from({ length: most + 1 }, (_, level) => {
    const grey = (level / most) * 255;
    return [grey, grey, grey];
  });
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
