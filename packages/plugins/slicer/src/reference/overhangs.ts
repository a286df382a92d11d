import { Clipper64, ClipType, FillRule } from 'clipper2-ts';
import { lengthOf } from './inner-way.ts';
import { areaOf, distance, grow, PER_MM, subtract, type Contour, type Region } from './region.ts';

/** So far out, in millimetres, lines still stick to their neighbours. */
const REACH = 2;
/** Longer lines sag between their ends, in millimetres. */
const LONGEST_BRIDGE = 20;

/** Whether lines of a layer have nothing below them that could hold them. */
export function beginsInAir(outline: Region, below: Region): boolean {
  return (
    edgesBeyond(outline, grow(below, REACH)).some((edge) => !isBridge(edge)) ||
    hasWideCeiling(outline, below)
  );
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
  if (areaOf(outline) - areaOf(below) < least) return false; // spares most layers the work
  return subtract(outline, grow(below, reach)).length > 0;
}
