/** In millimetres. */
export interface PlanePoint {
  readonly x: number;
  readonly y: number;
}

/** Printed from the first point to the second. */
export type InfillSpan = readonly [x0: number, y0: number, x1: number, y1: number];

/** Shorter lines would only be dots. */
const minimumInfillSpan = 0.2;

/**
 * Fills closed contours with parallel lines that snake back and forth. The lines stand at the same places for all
 * contours, so that those of one layer lie on those of another; `begin` moves them all across, in millimetres.
 */
export function scanlineSpans(
  contours: readonly (readonly PlanePoint[])[],
  spacing: number,
  angleDegrees: number,
  begin = 0,
): InfillSpan[] {
  const angle = (angleDegrees * Math.PI) / 180;
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  const turned = contours.map((contour) =>
    contour.map(({ x, y }) => ({ x: x * cos + y * sin, y: y * cos - x * sin - begin })),
  );
  const spans: InfillSpan[] = [];
  for (const [line, { y: fromBegin, crossings }] of scanlines(turned, spacing).entries()) {
    const y = fromBegin + begin;
    crossings.sort((one, other) => one - other);
    const ofLine: InfillSpan[] = [];
    for (let index = 0; index + 1 < crossings.length; index += 2) {
      const [start, end] = [crossings[index]!, crossings[index + 1]!];
      if (end - start < minimumInfillSpan) continue;
      const [x0, y0] = [start * cos - y * sin, start * sin + y * cos];
      const [x1, y1] = [end * cos - y * sin, end * sin + y * cos];
      ofLine.push(line % 2 === 0 ? [x0, y0, x1, y1] : [x1, y1, x0, y0]);
    }
    spans.push(...(line % 2 === 0 ? ofLine : ofLine.toReversed()));
  }
  return spans;
}

export interface LineGrid {
  /** Where the first line begins, across the lines. */
  readonly begin: number;
  readonly spacing: number;
}

/**
 * Lines that fill the contours, and `margin` around them, from edge to edge, as near to the wished width as that
 * allows. In a fixed grid, a slot would stay open along edges that run as the lines do.
 */
export function gridBetweenEdges(
  contours: readonly (readonly PlanePoint[])[],
  angleDegrees: number,
  {
    width,
    least,
    margin,
  }: { readonly width: number; readonly least: number; readonly margin: number },
): LineGrid {
  const angle = (angleDegrees * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  let [begin, end] = [Infinity, -Infinity];
  for (const { x, y } of contours.flat()) {
    const across = y * cos - x * sin;
    begin = Math.min(begin, across - margin);
    end = Math.max(end, across + margin);
  }
  const count = Math.max(1, Math.round((end - begin) / width));
  const spacing = (end - begin) / count;
  return spacing < least ? { begin: 0, spacing: width } : { begin, spacing };
}

interface Scanline {
  readonly y: number;
  readonly crossings: number[];
}

/** Lines from the lowest to the highest, each with the places where it crosses a contour. */
function scanlines(contours: readonly (readonly PlanePoint[])[], spacing: number): Scanline[] {
  let minY = Infinity;
  let maxY = -Infinity;
  for (const contour of contours) {
    for (const { y } of contour) {
      if (y < minY) minY = y;
      if (y > maxY) maxY = y;
    }
  }
  if (minY > maxY) return [];
  const lines: Scanline[] = [];
  const first = Math.floor(minY / spacing) + 0.5;
  for (let y = first * spacing; y < maxY; y = (first + lines.length) * spacing) {
    lines.push({ y, crossings: [] });
  }
  for (const contour of contours) {
    let from = contour.at(-1)!;
    for (const to of contour) {
      const [low, high] = from.y < to.y ? [from.y, to.y] : [to.y, from.y];
      const nearest = Math.max(0, Math.floor(low / spacing - first)); // at most one line too low
      for (let index = nearest; index < lines.length && lines[index]!.y < high; index += 1) {
        const { y, crossings } = lines[index]!;
        if (from.y > y === to.y > y) continue;
        crossings.push(from.x + ((y - from.y) * (to.x - from.x)) / (to.y - from.y));
      }
      from = to;
    }
  }
  return lines;
}

/**
 * The spans in runs, each of which goes on where it left off. Around a hole, the lines on one side of it come before
 * those on the other.
 */
export function joinSpans(spans: readonly InfillSpan[], reach: number): InfillSpan[][] {
  const runs: InfillSpan[][] = [];
  let open: InfillSpan[][] = []; // those that a span was added to lately
  for (const span of spans) {
    const run = open.find((candidate) => isNextTo(candidate.at(-1)!, span, reach));
    if (run) {
      run.push(span);
      open = [run, ...open.filter((other) => other !== run)];
      continue;
    }
    const started = [span];
    runs.push(started);
    open = [started, ...open.slice(0, MAX_OPEN_RUNS - 1)];
  }
  return runs;
}

/** On the same line, there is a hole in between. */
function isNextTo([x0, y0, x1, y1]: InfillSpan, [x, y]: InfillSpan, reach: number): boolean {
  const [dx, dy] = [x - x1, y - y1];
  const isOnSameLine = Math.abs((x1 - x0) * dy - (y1 - y0) * dx) < 1e-6;
  return !isOnSameLine && Math.hypot(dx, dy) <= reach;
}

/** More holes than these beside each other are rare, and then only cost a few ways more. */
const MAX_OPEN_RUNS = 32;
