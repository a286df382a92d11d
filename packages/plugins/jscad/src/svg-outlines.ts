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

/** Closes a line that ends where it began, as the reader refuses one that isn't closed when the next one begins. */
function segmentsOf(data: string): readonly Segment[] | undefined {
  const segments: Segment[] = [];
  let start: readonly [x: number, y: number] = [0, 0];
  const path = svgpath(data).iterate((segment, _index, x, y) => {
    const [command, right = 0, down = 0] = segment as Segment;
    if (/m/i.test(command)) {
      const isDrawn = /[^mz]/i.test(segments.at(-1)?.[0] ?? 'm');
      if (isDrawn && Math.hypot(x - start[0], y - start[1]) < SAME_POINT) segments.push(['z']);
      start = command === 'M' ? [right, down] : [x + right, y + down];
    }
    segments.push([...segment] as Segment);
  });
  return path.err ? undefined : segments;
}

function plain(numbers: readonly number[]): string {
  return numbers
    .map((number) => (String(number).includes('e') ? number.toFixed(9) : String(number)))
    .join(' ');
}
