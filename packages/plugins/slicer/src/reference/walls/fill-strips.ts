import { Clipper } from 'clipper2-ts';
import { lengthOf } from '../inner-way.ts';
import { grow, PER_MM, subtract, type Contour, type Region } from '../region.ts';
import { hasThinWalls } from './has-thin-walls.ts';
import { pointOf, sampleContours, type Samples } from './samples.ts';
import { splitStrip, thickestFor, type LineRules, type Stretch } from './stretches.ts';
import { findStrips } from './strips.ts';
import { middleLineOf, type WallLine } from './wall-lines.ts';

export interface FilledStrips {
  readonly samples: Samples;
  /** How wide the lines along the strips are, by the sample at which a side begins. */
  readonly widths: ReadonlyMap<number, number>;
  readonly middles: WallLine[];
  /** What is left to the next loops and the infill. */
  readonly rest: Region;
  readonly isLeftOut: boolean;
}

/** Fills the strips of a region that are thin enough for `most` lines. */
export function fillStrips(region: Region, rules: LineRules, most: number): FilledStrips {
  const { lineWidth } = rules;
  const thickness = thickestFor(most, rules) * PER_MM;
  if (!hasThinWalls(region, thickness)) {
    const samples = sampleContours(region, Infinity);
    return { samples, widths: new Map(), middles: [], rest: region, isLeftOut: false };
  }
  const samples = sampleContours(region, (lineWidth / SAMPLES_IN_WIDTH) * PER_MM);
  const stretches = findStrips(samples, thickness).flatMap((strip) => [
    ...splitStrip(strip, rules),
  ]);
  const lines = new Map<Stretch, WallLine>();
  const filled = stretches.filter((stretch) => {
    if (stretch.lineCount > most || stretch.lineCount % 2 === 0) return stretch.lineCount <= most;
    const line = middleLineOf(samples, stretch);
    // Shorter lines would only be dots, so their ground is left to the others.
    const isDrawn = lengthOf(line.points) > (lineWidth / 4) * PER_MM;
    if (isDrawn) lines.set(stretch, line);
    return isDrawn;
  });
  return {
    samples,
    widths: new Map(filled.flatMap(widthsOfSides)),
    middles: [...lines.values()],
    rest: withoutStretches(region, filled, samples, rules),
    isLeftOut: lengthLeftOut(samples, filled) > MOST_LEFT_OUT,
  };
}

/** Sharp edges always end thinner than a line, and flat slopes leave crumbs of this length. */
const LONGEST_TIP = 2;
/** What is left out beyond such tips is missed in the print, in millimetres. */
const MOST_LEFT_OUT = 3;

function lengthLeftOut(samples: Samples, stretches: readonly Stretch[]): number {
  let length = 0;
  for (const stretch of stretches.filter(({ lineCount }) => lineCount === 0)) {
    const { points } = middleLineOf(samples, { ...stretch, lineCount: 1 });
    length += Math.max(0, lengthOf(points) / PER_MM - LONGEST_TIP);
  }
  return length;
}

/** Samples stand closer together than the thinnest wall is thick, so that triangles find both of its sides. */
const SAMPLES_IN_WIDTH = 3;

function widthsOfSides({ strip, from, lineCount, thicknesses }: Stretch): [number, number][] {
  return thicknesses.flatMap((thickness, index): [number, number][] => {
    const { side } = strip.pieces[from + index]!;
    return side === undefined ? [] : [[side, thickness / lineCount]];
  });
}

function withoutStretches(
  region: Region,
  stretches: readonly Stretch[],
  samples: Samples,
  { lineWidth, beside }: LineRules,
): Region {
  if (stretches.length === 0) return region;
  // The next loop keeps away from the region's edge, where lines lie already. None lies across the end of a stretch.
  const kept = beside === 0 ? 0 : SAMPLES_IN_WIDTH;
  const contours = stretches
    .map((stretch) => outlineOf(samples, stretch, kept))
    .filter(({ length }) => length > 0);
  const rest = subtract(region, contours).filter(
    (contour) => Math.abs(Clipper.area(contour)) > CRUMB * PER_MM ** 2,
  );
  return grow(grow(rest, -lineWidth / 2), lineWidth / 2); // without the stumps of walls
}

/** Square millimetres. The polygon library takes a region for a hole where its lowest contour is such a crumb. */
const CRUMB = 0.01;

/** The part of the region that the stretch takes, but for some pieces at ends where the region goes on. */
function outlineOf(samples: Samples, { strip, from, to }: Stretch, kept: number): Contour {
  const { crossings, crossroads, pieces } = strip;
  const start = from > 0 || crossroads[0] ? from + kept : from;
  const end = to < pieces.length || crossroads[1] ? to - kept : to;
  const across = start < end ? crossings.slice(start, end + 1) : [];
  const around = new Set([
    ...across.map(({ right }) => right),
    ...across.toReversed().map(({ left }) => left),
  ]);
  return Array.from(around, (sample) => {
    const { x, y } = pointOf(samples, sample);
    return { x: Math.round(x), y: Math.round(y) };
  });
}
