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
 * The reader refuses outlines that are back at their start before they are closed, and never ends with a curve of no length.
 * So one that ends at its start is closed, and what leads nowhere, as Illustrator often writes it, is left out.
 */
function segmentsOf(data: string): readonly Segment[] | undefined {
  const segments: Segment[] = [];
  let start: Point = [0, 0];
  const path = svgpath(data).unshort(); // a short curve takes its bend from the one before, which may be left out
  path.iterate((read, _index, x, y) => {
    const segment = [...read] as Segment;
    const [command, right = 0, down = 0] = segment;
    if (isStill(segment, [x, y])) return;
    if (/m/i.test(command)) {
      const isDrawn = /[^mz]/i.test(segments.at(-1)?.[0] ?? 'm');
      if (isDrawn && Math.hypot(x - start[0], y - start[1]) < SAME_POINT) segments.push(['z']);
      start = command === 'M' ? [right, down] : [x + right, y + down];
    }
    segments.push(segment);
  });
  return path.err ? undefined : segments;
}

type Point = readonly [x: number, y: number];

/** Whether a line or a curve stays where it begins. */
function isStill([command, ...numbers]: Segment, [x, y]: Point): boolean {
  if (!/[lhvcq]/i.test(command)) return false;
  const [left, top] = /[a-z]/.test(command) ? [0, 0] : [x, y];
  return numbers.every((number, index) => {
    const isVertical = /v/i.test(command) || index % 2 === 1;
    return Math.abs(number - (isVertical ? top : left)) < SAME_POINT;
  });
}

function plain(numbers: readonly number[]): string {
  return numbers
    .map((number) => (String(number).includes('e') ? number.toFixed(9) : String(number)))
    .join(' ');
}
