/** Red, green and blue from 0 to 255. */
type Rgb = readonly [red: number, green: number, blue: number];

/** What each number of a drawing's colours looks like. */
const palette: ReadonlyMap<number, Rgb> = new Map([
  ...[
    [0, 0, 0], // the colour of the block around it, and outside of blocks black
    [255, 0, 0],
    [255, 255, 0],
    [0, 255, 0],
    [0, 255, 255],
    [0, 0, 255],
    [255, 0, 255],
  ].map((color, at): [number, Rgb] => [at, color as unknown as Rgb]),
  ...[255, 128, 192].map((grey, at): [number, Rgb] => [at + 7, [grey, grey, grey]]),
  ...Array.from({ length: 240 }, (_, at): [number, Rgb] => [at + 10, shadeAt(at)]),
  ...[0, 101, 102, 153, 204, 255].map((grey, at): [number, Rgb] => [at + 250, [grey, grey, grey]]),
]);

/** Black and white are what lines have without a colour. */
const PLAIN: ReadonlySet<number> = new Set([0, 7, 250, 255]);
const telling = new Map([...palette].filter(([number]) => !PLAIN.has(number)));

/** The colour with a number, as 0xff0000 for red. Nothing for 256, which stands for that of the layer. */
export function colorWithNumber(number: number): number | undefined {
  const color = palette.get(number);
  return color && (color[0] << 16) | (color[1] << 8) | color[2];
}

/** There are 24 hues, each with five brightnesses, and of each brightness one that is strong and one that is pale. */
function shadeAt(place: number): Rgb {
  const brightest = [255, 165, 127, 76, 38][Math.floor((place % 10) / 2)]!;
  const darkest = place % 2 === 0 ? 0 : Math.floor(brightest / 2);
  const hue = Math.floor(place / 10) / 4; // from 0 to 6
  const channel = (offset: number) => {
    const sector = (hue + offset) % 6;
    const share = Math.max(0, Math.min(1, Math.abs(sector - 3) - 1));
    return Math.floor(darkest + (brightest - darkest) * share);
  };
  return [channel(0), channel(4), channel(2)];
}

/** The number of each colour ("#rrggbb"). Two colours share none while there are others, or machines couldn't tell their lines apart. */
export function numberColors(colors: Iterable<string>): ReadonlyMap<string, number> {
  const free = new Map(telling);
  const numbers = new Map<string, number>();
  for (const color of new Set(colors)) {
    const value = Number.parseInt(color.slice(1), 16);
    const wanted: Rgb = [value >> 16, (value >> 8) & 255, value & 255];
    const distanceTo = (shade: Rgb) => Math.hypot(...shade.map((part, at) => part - wanted[at]!));
    const [nearest] = [...(free.size > 0 ? free : telling)].reduce((best, next) =>
      distanceTo(next[1]) < distanceTo(best[1]) ? next : best,
    );
    numbers.set(color, nearest);
    free.delete(nearest);
  }
  return numbers;
}
