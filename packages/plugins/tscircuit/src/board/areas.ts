/*
 * Turns the elements of a circuit into the flat regions that a board's slabs and thin layers are
 * made from. boardAreas comes first: it cuts the holes out of the outline and sets apart the
 * copper that lines plated ones. Its board region then goes to layerAreas, once for each side,
 * which splits that side into mask, masked copper, bare copper and print. The helpers below them
 * read the elements and give undefined or an empty list where one has no usable shape. Regions are
 * freed by hand, so the order in which they are combined and given up matters.
 */
import type { Alphabet } from '../../libraries/index.js';
import {
  elementsOf,
  isPoint,
  numberAt,
  pointsOf,
  type CircuitElement,
  type CircuitJson,
  type Point,
} from '../circuit-json.ts';
import { brepPourShape, npthShape, platedHoleShapes, smtPadShape } from './pad-shapes.ts';
import { replace, without, type Contour, type Region, type Shapes } from './shapes.ts';
import { addTextContours } from './text.ts';

// What a circuit puts where on its board. Callers free the regions that they get.

export type Side = 'top' | 'bottom';

/** Millimetres that the solder mask keeps away from pads. */
const MASK_MARGIN = 0.05;
/** The thickness of the copper in a plated hole, in millimetres. */
const PLATING = 0.03;

export interface BoardAreas {
  /** The board without its holes. */
  readonly board: Region;
  /** The board without its holes and the copper that lines them. */
  readonly core: Region;
  /**
   * Rings around the plated holes, PLATING wide. For a via with a hole of 0.25 the ring reaches
   * from radius 0.125 to 0.155, and the core starts where it ends.
   */
  readonly plating: Region;
}

export function boardAreas(shapes: Shapes, circuitJson: CircuitJson): BoardAreas {
  // These holes are kept apart from those in cut, because only they get a lining. The union also
  // merges holes that overlap or are listed twice.
  const plated = shapes.union([
    ...elementsOf(circuitJson, 'pcb_plated_hole').flatMap(
      (hole) => drillOnly(platedHoleShapes(shapes, hole, 0)) ?? [],
    ),
    ...viasOf(circuitJson).map(({ place, hole }) => shapes.circle(place, hole / 2)),
  ]);
  // The holes as drilled before their copper went in: the core is cut with this, and the plating
  // is what remains of it without the holes themselves.
  const lined = plated.offset(PLATING, 'Round');
  // Boards hang together in their panel until they are broken off.
  const outlines = ['pcb_board', 'pcb_panel']
    .flatMap((type) => elementsOf(circuitJson, type))
    .flatMap((board) => outlineOf(shapes, board) ?? []);
  // Holes without copper and cutouts go straight through and get no lining.
  const cut = shapes.union([
    ...elementsOf(circuitJson, 'pcb_hole').flatMap((hole) => npthShape(shapes, hole, 0) ?? []),
    ...elementsOf(circuitJson, 'pcb_cutout').flatMap((cutout) => cutoutOf(shapes, cutout) ?? []),
  ]);
  const plate = without(shapes.union(outlines), cut);
  // The order of the fields matters: board needs plate and plated before the two lines after it
  // give them up. It is also the one that isn't simplified, as layerAreas still cuts with it.
  return {
    board: plate.subtract(plated),
    core: withoutDetail(replace(plate, () => plate.subtract(lined))),
    plating: withoutDetail(without(lined, plated)),
  };
}

export interface LayerAreas {
  /**
   * Mask that lies right on the core. It is separate from the mask over copper because the board
   * builder gives the two different heights and materials.
   */
  readonly mask: Region;
  readonly maskOverCopper: Region;
  /** Copper that the mask leaves free. */
  readonly finish: Region;
  /**
   * May overlap both mask areas, but stays out of the openings, so nothing is printed on bare
   * pads.
   */
  readonly silkscreen: Region;
}

/** Divides one side of the board, whose area stays the caller's, among what is seen there. The print lies on top. */
export function layerAreas(
  shapes: Shapes,
  circuitJson: CircuitJson,
  { side, board, alphabet }: { readonly side: Side; readonly board: Region; alphabet: Alphabet },
): LayerAreas {
  // The cut with the board also takes the holes out of the copper, which is why vias and pads can
  // be drawn as full shapes before.
  const copper = replace(copperOn(shapes, circuitJson, side), (one) => one.intersect(board));
  const openings = openingsOn(shapes, circuitJson, side);
  const print = replace(printOn(shapes, circuitJson, { side, alphabet }), (one) =>
    one.intersect(board),
  );
  // This and masked need the openings whole, so both come before the finish, which gives them up.
  const silkscreen = replace(print, () => print.subtract(openings));
  const masked = board.subtract(openings);
  // An opening is wider than its pad: a pad of 2 by 1 gets one of 2.1 by 1.1. The cut with the
  // copper brings that back to the pad, and the rim shows the core unless other copper runs there.
  const finish = replace(openings, () => copper.intersect(openings));
  // Has to come before the mask below, for which masked and copper are given up.
  const maskOverCopper = masked.intersect(copper);
  return {
    mask: withoutDetail(without(masked, copper)),
    maskOverCopper: withoutDetail(maskOverCopper),
    finish: withoutDetail(finish),
    silkscreen: withoutDetail(silkscreen),
  };
}

/** Millimetres. Printed letters are drawn with round ends that nobody sees, and most of the board's faces were theirs. */
const DETAIL = 0.008;

/**
 * Takes over the region that it gets, so callers go on with the result only.
 */
function withoutDetail(region: Region): Region {
  return replace(region, () => region.simplify(DETAIL));
}

function copperOn(shapes: Shapes, circuitJson: CircuitJson, side: Side): Region {
  const { fill } = shapes;
  // Strokes are gathered as plain contours and filled together once, instead of making a region
  // for each piece of wire.
  const traces: Contour[] = [];
  for (const trace of elementsOf(circuitJson, 'pcb_trace')) {
    for (const { from, to, width } of wiresOn(trace, side)) {
      shapes.strokeContours(traces, [from, to], width);
    }
  }
  const wires = fill(traces);
  // Vias and plated holes have copper on both sides, so they aren't filtered by layer as surface
  // pads, wires and pours are.
  return shapes.union([
    ...(wires ? [wires] : []),
    ...padsOn(shapes, circuitJson, { side, margin: 0 }),
    ...viasOf(circuitJson).map(({ place, outer }) => shapes.circle(place, outer / 2)),
    ...elementsOf(circuitJson, 'pcb_copper_pour')
      .filter(({ layer }) => layer === side)
      .flatMap((pour) => pourOf(shapes, pour) ?? []),
  ]);
}

/** Where there is no solder mask. Vias are covered. */
function openingsOn(shapes: Shapes, circuitJson: CircuitJson, side: Side): Region {
  // Only an explicit true keeps a pad covered. One that says nothing about its mask is open.
  const open = circuitJson.filter((pad) => pad['is_covered_with_solder_mask'] !== true);
  return shapes.union(padsOn(shapes, open, { side, margin: MASK_MARGIN }));
}

/**
 * Serves the copper with margin 0 and the openings with MASK_MARGIN, so both follow the same pad
 * shapes.
 */
function padsOn(
  shapes: Shapes,
  circuitJson: CircuitJson,
  { side, margin }: { readonly side: Side; readonly margin: number },
): Region[] {
  const pads = elementsOf(circuitJson, 'pcb_smtpad').filter(({ layer }) => layer === side);
  return [
    ...pads.flatMap((pad) => smtPadShape(shapes, pad, margin) ?? []),
    ...elementsOf(circuitJson, 'pcb_plated_hole').flatMap(
      (hole) => padOnly(platedHoleShapes(shapes, hole, margin)) ?? [],
    ),
  ];
}

function printOn(
  shapes: Shapes,
  circuitJson: CircuitJson,
  { side, alphabet }: { readonly side: Side; readonly alphabet: Alphabet },
): Region {
  const { fill } = shapes;
  const contours: Contour[] = [];
  for (const element of circuitJson.filter(({ layer }) => layer === side)) {
    const width = numberAt(element, 'stroke_width') ?? 0.1;
    if (element.type === 'pcb_silkscreen_path') {
      shapes.strokeContours(contours, pointsOf(element['route']), width);
    } else if (element.type === 'pcb_silkscreen_line') {
      const { x1, y1, x2, y2 } = element as unknown as Record<string, number>;
      shapes.strokeContours(
        contours,
        [
          { x: x1!, y: y1! },
          { x: x2!, y: y2! },
        ],
        width,
      );
    } else if (element.type === 'pcb_silkscreen_text') {
      addTextContours(contours, element, shapes, alphabet);
    }
  }
  // The caller cuts the print with the board, so a side without print needs an empty region, not
  // undefined.
  return fill(contours) ?? shapes.empty();
}

interface Wire {
  readonly from: Point;
  readonly to: Point;
  readonly width: number;
}

/**
 * A wire belongs to the point where it starts. With a top wire point at x 0, a via at 3 and bottom
 * wire points at 3 and 5, the top gets 0 to 3 and the bottom 3 to 5; the via itself starts
 * nothing.
 */
function wiresOn({ route }: CircuitElement, side: Side): Wire[] {
  const points = Array.isArray(route) ? (route as CircuitElement[]) : [];
  return points.slice(0, -1).flatMap((point, index) => {
    const next = points[index + 1]!;
    const to = isPoint(next) ? next : next['start']; // a pad in the wire's way
    if (point['route_type'] !== 'wire' || point['layer'] !== side) return [];
    if (!isPoint(point) || !isPoint(to)) return [];
    return { from: point, to, width: numberAt(point, 'width') ?? 0.15 };
  });
}

interface Via {
  readonly place: Point;
  readonly hole: number;
  readonly outer: number;
}

/** The compiler lists most vias, but some stand only in their trace. */
function viasOf(circuitJson: CircuitJson): Via[] {
  const inTraces = elementsOf(circuitJson, 'pcb_trace').flatMap(({ route }) =>
    Array.isArray(route)
      ? (route as CircuitElement[]).filter((point) => point['route_type'] === 'via')
      : [],
  );
  // A via that is listed and also stands in its trace comes out twice, which does no harm because
  // callers unite the circles.
  return [...elementsOf(circuitJson, 'pcb_via'), ...inTraces].flatMap((via) => {
    const hole = numberAt(via, 'hole_diameter') ?? 0.25;
    const outer = numberAt(via, 'outer_diameter') ?? 0.6;
    return isPoint(via) ? { place: via, hole, outer } : [];
  });
}

function outlineOf(shapes: Shapes, board: CircuitElement): Region | undefined {
  const outline = pointsOf(board['outline']);
  // An outline with points wins over the width and height of the board.
  return outline.length > 0 ? shapes.polygon(outline) : rectangleOf(shapes, board);
}

function cutoutOf(shapes: Shapes, cutout: CircuitElement): Region | undefined {
  const { shape, center, points, route } = cutout;
  if (shape === 'polygon') return shapes.polygon(pointsOf(points));
  if (shape === 'circle' && isPoint(center)) {
    return shapes.circle(center, numberAt(cutout, 'radius') ?? 0);
  }
  // A circle without a centre also ends up here and gives undefined, as a rectangle needs a centre
  // too.
  if (shape !== 'path') return rectangleOf(shapes, cutout);
  const { fill } = shapes;
  const contours: Contour[] = [];
  shapes.strokeContours(contours, pointsOf(route), numberAt(cutout, 'slot_width') ?? 0);
  return fill(contours);
}

function pourOf(shapes: Shapes, pour: CircuitElement): Region | undefined {
  if (pour['shape'] === 'brep') return brepPourShape(shapes, pour['brep_shape']);
  if (pour['shape'] === 'polygon') return shapes.polygon(pointsOf(pour['points']));
  return rectangleOf(shapes, pour);
}

function rectangleOf(shapes: Shapes, element: CircuitElement): Region | undefined {
  const { center } = element;
  const width = numberAt(element, 'width') ?? 0;
  const height = numberAt(element, 'height') ?? 0;
  // Written so that NaN fails as well as zero and negative sizes.
  if (!isPoint(center) || !(width > 0 && height > 0)) return undefined;
  return shapes.rect(
    center,
    { width, height },
    {
      rotation: numberAt(element, 'rotation') ?? 0,
      radius: numberAt(element, 'corner_radius') ?? 0,
    },
  );
}

/**
 * A plated hole always comes as a pair of shapes. This one and drillOnly free the half that their
 * caller doesn't use.
 */
function padOnly({ pad, drill }: ReturnType<typeof platedHoleShapes>): Region | undefined {
  drill?.delete();
  return pad;
}

function drillOnly({ pad, drill }: ReturnType<typeof platedHoleShapes>): Region | undefined {
  pad?.delete();
  return drill;
}
