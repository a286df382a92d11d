import { Clipper64, ClipType, FillRule } from 'clipper2-ts';
import { lengthOf } from './inner-way.ts';
import { areaOf, distance, grow, PER_MM, subtract, type Contour, type Region } from './region.ts';

/** So far out, in millimetres, lines still stick to their neighbours. */
const REACH = 2;
/** Longer lines sag between their ends, in millimetres. */
const LONGEST_BRIDGE = 20;

/** Shorter edges, in millimetres, are held by what is beside them. */
const SHORTEST_WALL = 2;

export interface Overhang {
  /** Lines of the layer have nothing below them that could hold them. */
  readonly beginsInAir: boolean;
  /** A wall lies further out than the one below by more than a line. One such layer prints well, and several don't. */
  readonly leansOut: boolean;
}

export function overhangOf(outline: Region, below: Region, lineWidth: number): Overhang {
  const leaning = edgesBeyond(outline, grow(below, lineWidth));
  const beginsInAir =
    (leaning.length > 0 &&
      edgesBeyond(outline, grow(below, REACH)).some((edge) => !isBridge(edge))) ||
    hasWideCeiling(outline, below);
  return {
    beginsInAir,
    leansOut: leaning.some((edge) => lengthOf(edge) > SHORTEST_WALL * PER_MM),
  };
}

/** The parts of the contours that are outside of the region. */
function edgesBeyond(contours: Region, region: Region): Region {
  const clipper = new Clipper64();
  clipper.addOpenSubject(contours.map((contour) => [...contour, contour[0]!]));
  clipper.addClip(region);
  const edges: Region = [];
  clipper.execute(ClipType.Difference, FillRule.NonZero, [], edges);
  return edges;
}

/** Whether the edge leads straight from one place that holds it to another. */
function isBridge(edge: Contour): boolean {
  const length = lengthOf(edge);
  const isStraight = length < 1.1 * distance(edge[0]!, edge.at(-1)!);
  return isStraight && length < LONGEST_BRIDGE * PER_MM;
}

/** Whether the layer closes something that is open below, far from its walls. */
function hasWideCeiling(outline: Region, below: Region): boolean {
  const reach = LONGEST_BRIDGE / 2;
  const least = Math.PI * (reach * PER_MM) ** 2;
  // A layer needn't get larger for that: it may be smaller outside. Most layers are spared the work after it.
  if (areaOf(subtract(outline, below)) < least) return false;
  return subtract(outline, grow(below, reach)).length > 0;
}
