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

type Segment = readonly [command: string, ...numbers: number[]];

function segmentsOf(data: string): readonly Segment[] | undefined {
  const segments: Segment[] = [];
  const path = svgpath(data).iterate((segment) => void segments.push([...segment] as Segment));
  return path.err ? undefined : segments;
}

function plain(numbers: readonly number[]): string {
  return numbers
    .map((number) => (String(number).includes('e') ? number.toFixed(9) : String(number)))
    .join(' ');
}
