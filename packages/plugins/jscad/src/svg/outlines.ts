import svgpath from 'svgpath';

const pathData = /(?<=\sd\s*=\s*)(["'])([^]*?)\1/g;
const cornerList = /(?<=<(polygon|polyline)\s(?:[^<>]*\s)?points\s*=\s*)(["'])([^]*?)\2/g;

/**
 * Writes the outlines of a drawing as the library's reader understands them. It takes the exponent of "1e-5", as Inkscape
 * writes it, for a number of its own, loses arcs whose radius just reaches from end to end, and leaves polygons open.
 */
export function plainOutlines(svg: string): string {
  return svg
    .replace(pathData, (written: string, _quote, data: string) => {
      const segments = segmentsOf(data);
      if (!segments) return written;
      return `"${closeLoops(segments)
        .map(([command, ...numbers]) => command + plain(numbers))
        .join('')}"`;
    })
    .replace(cornerList, (written: string, shape: string, _quote, points: string) => {
      const corners = segmentsOf(`M${points}`)?.flatMap(([, ...numbers]) => numbers);
      if (!corners) return written;
      return `"${plain(shape === 'polygon' ? [...corners, ...corners.slice(0, 2)] : corners)}"`;
    });
}

/** Some programs write the line breaks and tabs of a path so. */
const escapedBlank = /&#(?:x[9AD]|9|10|13);/gi;

type Segment = readonly [command: string, ...numbers: number[]];

/** Leaves out what leads nowhere, as Illustrator often writes it: the reader never ends with a curve of no length. */
function segmentsOf(data: string): readonly Segment[] | undefined {
  const segments: Segment[] = [];
  const path = svgpath(data.replace(escapedBlank, ' ')).abs().unshort().unarc();
  path.iterate((segment, _index, x, y) => {
    const [command, ...numbers] = segment as Segment;
    if (command === 'H') numbers.push(y);
    if (command === 'V') numbers.unshift(x);
    const isStill = numbers.every((number, index) => isSame(number, index % 2 === 0 ? x : y));
    if (command === 'M' || command === 'Z') segments.push([command, ...numbers]);
    else if (!isStill) segments.push([numbers.length === 2 ? 'L' : command, ...numbers]);
  });
  return path.err ? undefined : segments;
}

/**
 * How far an outline may end beside its start and still be closed there, as a share of its size and by what follows. Programs
 * round the numbers, and minified drawings leave out the "z". An edge as short as that can't be extruded.
 */
const closingGaps: Readonly<Record<string, number>> = { Z: 3e-4, M: 3e-3 };

/**
 * The reader refuses outlines that are back at their start before they are closed, and those that go on after it. Outlines of
 * a single point, which nobody sees, can't be extruded.
 */
function closeLoops(segments: readonly Segment[]): readonly Segment[] {
  const loops: Segment[] = [];
  let start: readonly number[] = [];
  let size = 0;
  for (const [index, segment] of segments.entries()) {
    const [command, ...numbers] = segment;
    const last = loops.at(-1)?.[0] ?? 'Z';
    if (command === 'M' || command === 'Z') {
      if (last === 'M') loops.pop();
      if (command === 'M') [start, size] = [numbers, 0];
      if (command === 'M' || /[LCQ]/.test(last)) loops.push(segment);
      continue;
    }
    if (last === 'Z') loops.push(['M', ...start]);
    const [x, y] = numbers.slice(-2);
    const gap = Math.hypot(x! - start[0]!, y! - start[1]!);
    size = Math.max(size, gap);
    const next = segments[index + 1]?.[0] ?? 'M';
    const isBack = isSame(gap, 0) || gap < size * (closingGaps[next] ?? 0);
    if (isBack) loops.push([command, ...numbers.slice(0, -2), ...start], ['Z']);
    else loops.push(segment);
  }
  return loops;
}

function isSame(a: number, b: number): boolean {
  return Math.abs(a - b) < 1e-9; // sums of relative steps differ by less
}

function plain(numbers: readonly number[]): string {
  return numbers.map((number) => number.toFixed(9)).join(' ');
}
