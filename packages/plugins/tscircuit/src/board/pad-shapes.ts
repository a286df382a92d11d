/*
 * Draws the regions of pads, drills, bare holes and copper pours from loosely typed circuit
 * elements. The element's shape field or the sizes it gives choose the outline, and missing
 * numbers count as 0. Circles and rectangles are enlarged before they are drawn, whereas polygons
 * are drawn first and offset afterwards. A returned region belongs to the caller, who has to free
 * it; undefined means that there is nothing to draw.
 */
import { isPoint, numberAt, pointsOf, textAt, type CircuitElement } from '../circuit-json.ts';
import { grow as growRegion, without, type Region, type Shapes, type Size } from './shapes.ts';

// "grow" tells how much larger than the pad or hole its shape shall be on every side, in millimetres.

/** A pad without a hole. */
export function smtPadShape(shapes: Shapes, pad: CircuitElement, grow: number): Region | undefined {
  const center = placeOf(pad);
  const rotation = valueAt(pad, 'ccw_rotation');
  const size = sizeOf(pad, grow, ['width'], ['height']);
  switch (pad['shape']) {
    case 'circle':
      return shapes.circle(center, valueAt(pad, 'radius') + grow);
    case 'pill':
    case 'rotated_pill':
      // The size already includes the growth, so the ends stay round: a pill of 1 by 0.5 grown by
      // 0.05 becomes 1.1 by 0.6 with a radius of 0.3.
      return shapes.rect(center, size, { rotation, radius: halfOfShorterSide(size) });
    case 'polygon':
      return grownPolygon(shapes, pad['points'], grow);
    default:
      // The radius grows with the sides, which keeps the margin even around corners. A
      // sharp-cornered pad grown by 0.05 therefore gets corners of radius 0.05.
      return shapes.rect(center, size, {
        rotation,
        radius: valueAt(pad, 'corner_radius', 'rect_border_radius') + grow,
      });
  }
}

export interface PlatedHoleShapes {
  readonly pad: Region | undefined;
  /** Never grows. */
  readonly drill: Region | undefined;
}

/**
 * Pad and drill come back as two regions to be freed separately. The drill is not cut out of the
 * pad here.
 */
export function platedHoleShapes(
  shapes: Shapes,
  hole: CircuitElement,
  grow: number,
): PlatedHoleShapes {
  const rotation = valueAt(hole, 'ccw_rotation', 'rect_ccw_rotation');
  return {
    pad: padOfHole(shapes, hole, grow, rotation),
    drill: drillOf(shapes, hole, rotation),
  };
}

function padOfHole(
  shapes: Shapes,
  hole: CircuitElement,
  grow: number,
  rotation: number,
): Region | undefined {
  const center = placeOf(hole);
  switch (hole['shape']) {
    case 'circle':
      // Holes give a diameter where round surface pads give a radius: 1.2 grown by 0.05 makes a
      // radius of 0.65.
      return shapes.circle(center, valueAt(hole, 'outer_diameter') / 2 + grow);
    case 'oval':
    case 'pill': {
      const size = sizeOf(hole, grow, ['outer_width'], ['outer_height']);
      return shapes.rect(center, size, { rotation, radius: halfOfShorterSide(size) });
    }
    case 'hole_with_polygon_pad': {
      const outline = pointsOf(hole['pad_outline']);
      // The outline's points are relative to the hole, so they are moved to its place on the board
      // before drawing.
      const moved = outline.map(({ x, y }) => ({ x: x + center.x, y: y + center.y }));
      return grownPolygon(shapes, moved, grow);
    }
    default: {
      const size = sizeOf(
        hole,
        grow,
        ['rect_pad_width', 'outer_diameter'],
        ['rect_pad_height', 'outer_diameter'],
      );
      return shapes.rect(center, size, {
        rotation,
        radius: valueAt(hole, 'rect_border_radius') + grow,
      });
    }
  }
}

function drillOf(shapes: Shapes, hole: CircuitElement, rotation: number): Region | undefined {
  const { x, y } = placeOf(hole);
  // The offset moves the drill alone. The pad stays at the hole's own place, so a drill can sit
  // away from the middle of its copper.
  const center = {
    x: x + valueAt(hole, 'hole_offset_x'),
    y: y + valueAt(hole, 'hole_offset_y'),
  };
  const diameter = numberAt(hole, 'hole_diameter');
  if (diameter !== undefined) return shapes.circle(center, diameter / 2);
  const size = sizeOf(hole, 0, ['hole_width'], ['hole_height']);
  // Without this check a hole lacking its sizes would still be drawn, since rect raises sides that
  // are too small to a minimum. The negated form also catches NaN.
  if (!(size.width > 0 && size.height > 0)) return undefined;
  return shapes.rect(center, size, { rotation, radius: halfOfShorterSide(size) });
}

/** A hole without copper. */
export function npthShape(shapes: Shapes, hole: CircuitElement, grow: number): Region | undefined {
  const center = placeOf(hole);
  const shape = textAt(hole, 'hole_shape') ?? '';
  // A given diameter makes the hole round, whatever its shape field says.
  if (['circle', 'round'].includes(shape) || numberAt(hole, 'hole_diameter') !== undefined) {
    return shapes.circle(center, valueAt(hole, 'hole_diameter', 'hole_width') / 2 + grow);
  }
  const size = sizeOf(hole, grow, ['hole_width'], ['hole_height', 'hole_width']);
  if (!(size.width > 0)) return undefined;
  // Named rectangles and squares keep sharp corners, even when grown. Another or a missing shape
  // gets round ends: 2 by 1 has a radius of 0.5.
  const radius = ['rect', 'square'].includes(shape) ? 0 : halfOfShorterSide(size);
  return shapes.rect(center, size, { rotation: valueAt(hole, 'ccw_rotation'), radius });
}

/** A copper pour, which may have holes. */
export function brepPourShape(shapes: Shapes, rings: unknown): Region | undefined {
  const { outer_ring: outer, inner_rings: inner } = (rings ?? {}) as {
    readonly outer_ring?: { readonly vertices?: unknown };
    readonly inner_rings?: readonly { readonly vertices?: unknown }[];
  };
  const area = shapes.polygon(pointsOf(outer?.vertices));
  // Inner rings with fewer than three points give no region and are dropped.
  const holes = (inner ?? []).flatMap(({ vertices }) => shapes.polygon(pointsOf(vertices)) ?? []);
  if (!area) {
    // The holes have already been drawn into the library's memory, so they must be freed even
    // though there is no area to cut them from.
    for (const hole of holes) hole.delete();
    return undefined;
  }
  // Both union and without free what they are given, which leaves the caller one region to free.
  // Joining the holes first means a single subtraction.
  return holes.length === 0 ? area : without(area, shapes.union(holes));
}

function grownPolygon(shapes: Shapes, points: unknown, grow: number): Region | undefined {
  const polygon = shapes.polygon(pointsOf(points));
  // growRegion frees the polygon it replaces. With no growth the polygon itself is handed on.
  return polygon && grow > 0 ? growRegion(polygon, grow) : polygon;
}

function placeOf(element: CircuitElement) {
  // An element with a proper point is used as it is; otherwise a missing coordinate becomes 0.
  return isPoint(element) ? element : { x: valueAt(element, 'x'), y: valueAt(element, 'y') };
}

function sizeOf(
  element: CircuitElement,
  grow: number,
  widths: readonly string[],
  heights: readonly string[],
): Size {
  // The growth applies on both sides of the centre, so it counts twice in each dimension.
  return {
    width: valueAt(element, ...widths) + 2 * grow,
    height: valueAt(element, ...heights) + 2 * grow,
  };
}

function halfOfShorterSide({ width, height }: Size): number {
  return Math.min(width, height) / 2;
}

/** What an element leaves out is 0. */
function valueAt(element: CircuitElement, ...fields: readonly string[]): number {
  return numberAt(element, ...fields) ?? 0;
}
