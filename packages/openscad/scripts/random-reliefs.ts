import { createRandom } from '@zorlen/core/testing';
import { writePng, type PngPicture } from '../src/fixtures/png.ts';

export interface RandomRelief {
  readonly source: string;
  readonly name: string;
  readonly file: Uint8Array;
}

const heights = ['0', '1', '0.5', '20', '30', '-3', '-0.25', '450'];

/** A small relief from a height map, or from a PNG file of any kind. */
export function randomRelief(seed: number): RandomRelief {
  const random = createRandom(seed * 7919 + 5);
  for (let warmUp = 0; warmUp < 3; warmUp += 1) random(2);
  const [width, depth] = [2 + random(3), 2 + random(3)];
  const name = random(3) === 0 ? 'relief.dat' : 'relief.png';
  const flags = ['', ', center = true', ', invert = true', ', center = true, invert = true'];
  const source = `surface("${name}"${flags[random(flags.length)]});`;
  const rowsOf = <Item>(length: number, item: () => Item) =>
    Array.from({ length: depth }, () => Array.from({ length }, item));
  if (name.endsWith('dat')) {
    const least = random(heights.length); // so that some stand on high ground alone
    const height = () => heights[least + random(heights.length - least)]!;
    const text = rowsOf(width, height).map((row) => row.join(' '));
    return { source, name, file: new TextEncoder().encode(text.join('\n')) };
  }
  const { colorType, depth: bits, samples } = kinds[random(kinds.length)]!;
  const colors = Math.min(2 ** bits, 6);
  const rows = rowsOf(width * samples, () => random(colorType === 3 ? colors : 2 ** bits));
  // A black corner. Without black, OpenSCAD 2021.01 begins at 0 as we do, but later builds near the darkest point.
  rows[0]!.fill(0, 0, samples);
  const palette = Array.from({ length: colors }, (_, color) => {
    const level = () => (color === 0 ? 0 : random(256));
    return [level(), level(), level()] as const;
  });
  const picture: PngPicture = {
    colorType,
    depth: bits,
    rows,
    ...(colorType === 3 && { palette }),
  };
  return { source, name, file: writePng(picture) };
}

/** Without 16 bits, of which OpenSCAD reads the upper half only. */
const kinds = [
  ...([1, 2, 4, 8] as const).flatMap((depth) => [
    { colorType: 0, depth, samples: 1 } as const,
    { colorType: 3, depth, samples: 1 } as const,
  ]),
  { colorType: 2, depth: 8, samples: 3 },
  { colorType: 4, depth: 8, samples: 2 },
  { colorType: 6, depth: 8, samples: 4 },
] as const;
