import { Clipper } from 'clipper2-ts';
import { grow, PER_MM, type Contour, type Region } from '../region.ts';
import { leastLineWidth, type ReferenceSettings } from '../settings.ts';
import { fillStrips } from './fill-strips.ts';
import { hasThinWalls } from './has-thin-walls.ts';
import { thickestFor, type LineRules } from './stretches.ts';
import { loopsAlong, type WallLine } from './wall-lines.ts';

export interface Walls {
  /** From the surface inwards. */
  readonly walls: readonly (readonly WallLine[])[];
  /** Where the middles of the infill's lines may lie. */
  readonly inside: Region;
  /** A wall is too thin for any line. */
  readonly isLeftOut: boolean;
}

/** How much of a line's width the infill reaches into the innermost wall, to stick to it. */
const INFILL_OVERLAP = 0.2;
/** How much of a line's width the innermost wall is away from what the infill's middles may reach. */
export const INFILL_MARGIN = 0.5 - INFILL_OVERLAP;
/** Where a loop has less room than this share of a line's width around its middle, there is none. */
const LOOP_ROOM = 0.1;

/**
 * Loops run along the contours, one in another. Where a wall is so thin that infill between them would be no more than
 * a slot, the lines that fit best share its thickness: a single one in its middle, two loops, or two with a line
 * between them.
 */
export function buildWalls(outline: Region, settings: ReferenceSettings): Walls {
  const { lineWidth, wallCount } = settings;
  const thickest = thickestFor(2 * wallCount + 1, { lineWidth, beside: 0 });
  if (!hasThinWalls(outline, thickest * PER_MM)) return buildLoops(outline, settings);
  const rules = { lineWidth, least: leastLineWidth(settings) };
  const pins = outline.filter((contour) => isPin(contour, lineWidth));
  const blots = outline.filter((contour) => !pins.includes(contour) && isBlot(contour, rules));
  const dots = [
    ...pins.map(dotOf).filter(({ points }) => points[0]!.width >= rules.least),
    ...blots.map((blot) => strokeOf(blot, rules.least)),
  ];
  const shapes = outline.filter((contour) => !pins.includes(contour) && !blots.includes(contour));
  const single = fillStrips(shapes, { ...rules, beside: 0 }, 1);
  const walls: WallLine[][] = [[...dots, ...single.middles]];
  let core = grow(single.rest, -(0.5 + LOOP_ROOM) * lineWidth);
  for (let depth = 0; depth < wallCount && core.length > 0; depth += 1) {
    const shared = fillStrips(grow(core, LOOP_ROOM * lineWidth), { ...rules, beside: 2 }, 3);
    walls[depth]!.push(...loopsAlong(shared.samples, shared.widths, lineWidth));
    walls.push(shared.middles);
    core = grow(shared.rest, -(1 + LOOP_ROOM) * lineWidth);
  }
  return {
    walls,
    inside: grow(core, (LOOP_ROOM + INFILL_OVERLAP) * lineWidth),
    isLeftOut: single.isLeftOut,
  };
}

function buildLoops(outline: Region, { lineWidth, wallCount }: ReferenceSettings): Walls {
  const walls: WallLine[][] = [];
  let edge = outline;
  let inset = lineWidth / 2;
  for (let depth = 0; depth < wallCount; depth += 1) {
    edge = grow(edge, -inset);
    walls.push(
      edge.map((contour) => ({
        points: contour.map(({ x, y }) => ({ x, y, width: lineWidth })),
        isClosed: true,
      })),
    );
    inset = lineWidth;
  }
  return { walls, inside: grow(edge, -inset + INFILL_OVERLAP * lineWidth), isLeftOut: false };
}

/** A body, and no hole, that is hardly wider than a line in any direction. */
function isPin(contour: Contour, lineWidth: number): boolean {
  return Clipper.area(contour) >= 0 && reachOf(contour) < 1.5 * lineWidth * PER_MM;
}

/** How thick a blot is on average at least, as a share of the thinnest line. A comma has less only where most of its text is too thin as well. */
const LEAST_BLOT = 0.8;

/** A body of a few lines' width in which none finds room, though it is nearly thick enough for one, such as the comma of a small text. */
function isBlot(contour: Contour, rules: Omit<LineRules, 'beside'>): boolean {
  const { lineWidth, least } = rules;
  const reach = reachOf(contour);
  const leastArea = LEAST_BLOT * least * PER_MM * reach;
  if (reach > 3 * lineWidth * PER_MM || Clipper.area(contour) < leastArea) return false;
  const { middles, rest } = fillStrips([contour], { ...rules, beside: 0 }, 1);
  return middles.length === 0 && grow(rest, -(0.5 + LOOP_ROOM) * lineWidth).length === 0;
}

function reachOf(contour: Contour): number {
  const { left, right, top, bottom } = Clipper.getBounds(contour);
  return Math.max(right - left, bottom - top);
}

/** A line with the blot's area, and as long unless that would be too thin. */
function strokeOf(blot: Contour, least: number): WallLine {
  const { left, right, top, bottom } = Clipper.getBounds(blot);
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  const reach = reachOf(blot);
  const width = Math.max(Clipper.area(blot) / reach / PER_MM, least);
  const length = Clipper.area(blot) / width / PER_MM;
  const isLevel = right - left === reach;
  const points = [-length / 2, length / 2].map((along) => ({
    x: isLevel ? x + along : x,
    y: isLevel ? y : y + along,
    width,
  }));
  return { points, isClosed: false };
}

/** A line as long as it is wide, with the area of the pin. */
function dotOf(pin: Contour): WallLine {
  const { left, right, top, bottom } = Clipper.getBounds(pin);
  const side = Math.sqrt(Math.abs(Clipper.area(pin)));
  const [x, y, width] = [(left + right) / 2, (top + bottom) / 2, side / PER_MM];
  const points = [-side / 2, side / 2].map((along) => ({ x: x + along, y, width }));
  return { points, isClosed: false };
}
