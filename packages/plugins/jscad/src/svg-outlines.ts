import svgpath from 'svgpath';

const pathData = /(?<=\sd\s*=\s*)(["'])([^]*?)\1/g;
const polygonPoints = /(?<=<polygon\s(?:[^<>]*\s)?points\s*=\s*)(["'])([^]*?)\1/g;

/**
 * Writes the outlines of a drawing as the library's reader understands them. It takes the exponent of "1e-5", as Inkscape
 * writes it, for a number of its own, wants spaces around the flags of an arc, and leaves polygons open.
 */
export function plainOutlines(svg: string): string {
  return svg
    .replace(pathData, (written: string, _quote, data: string) => {
      const segments = segmentsOf(data);
      return segments
        ? `"${segments.map(([command, ...numbers]) => command + plain(numbers)).join('')}"`
        : written;
    })
    .replace(polygonPoints, (written: string, _quote, points: string) => {
      const corners = segmentsOf(`M${points}`);
      return corners?.[0]
        ? `"${plain([...corners, corners[0]].flatMap(([, ...numbers]) => numbers))}"`
        : written;
    });
}

const SAME_POINT = 1e-4;

type Segment = readonly [command: string, ...numbers: number[]];

/**
 * The reader refuses outlines that are back at their start before they are closed. So one that ends there is closed, and
 * what doesn't lead away from there any more, as Illustrator often writes it, is left out.
 */
function segmentsOf(data: string): readonly Segment[] | undefined {
  const segments: Segment[] = [];
  let start: Point = [0, 0];
  let stillLines = 0; // at the end of what there is so far
  const path = svgpath(data).iterate((read, _index, x, y) => {
    const segment = [...read] as Segment;
    const [command, right = 0, down = 0] = segment;
    if (/m/i.test(command)) {
      const isDrawn = /[^mz]/i.test(segments.at(-1)?.[0] ?? 'm');
      if (isDrawn && isSame([x, y], start)) segments.push(['z']);
      start = command === 'M' ? [right, down] : [x + right, y + down];
    }
    if (/z/i.test(command)) segments.length -= stillLines;
    const isStill = /l/i.test(command) && isSame([right, down], command === 'L' ? [x, y] : [0, 0]);
    stillLines = isStill ? stillLines + 1 : 0;
    segments.push(segment);
  });
  return path.err ? undefined : segments;
}

type Point = readonly [x: number, y: number];

function isSame([x, y]: Point, [u, v]: Point): boolean {
  return Math.hypot(u - x, v - y) < SAME_POINT;
}

function plain(numbers: readonly number[]): string {
  return numbers
    .map((number) => (String(number).includes('e') ? number.toFixed(9) : String(number)))
    .join(' ');
}
