/*
 * Checks the holes without copper against the edges of the boards and gives back warnings and
 * errors as circuit elements. The boards become straight edges and a hole becomes one or more
 * circles of one radius, so a single measure, the distance from a point to an edge, serves for
 * round and long holes alike. The smallest of these distances less the radius is the rim that is
 * left. Holes that belong to a panel are passed over, and without a board nothing is told.
 */
import {
  elementsOf,
  isPoint,
  numberAt,
  pointsOf,
  type CircuitElement,
  type CircuitJson,
  type Point,
} from './circuit-json.ts';

/** Millimetres between a hole and the board's edge, below which the board may break there. */
const MIN_RIM = 0.3;

/**
 * Tells of holes that reach to the board's edge, where the compiler looks at those with copper only, and of holes
 * without a size, which it takes as they are and leaves out.
 */
export function tellWrongHoles(circuitJson: CircuitJson): CircuitElement[] {
  const edges = elementsOf(circuitJson, 'pcb_board').flatMap(edgesOf);
  const panels = panelsOf(circuitJson);
  return elementsOf(circuitJson, 'pcb_hole').flatMap((hole): CircuitElement[] => {
    // Those of a panel are there to break its boards off.
    if (!isPoint(hole) || edges.length === 0 || panels.has(hole['subcircuit_id'])) return [];
    const center = { x: hole.x, y: hole.y };
    const place = `The hole at ${[hole.x, hole.y].map((value) => Number(value.toFixed(2))).join(', ')}`;
    const { circles, radius } = circlesWithin(hole);
    if (Number.isNaN(radius)) {
      const type = 'pcb_hole_without_size_error';
      const message = `${place} isn't made, since it has no size. A <hole> takes a "diameter" or a "radius".`;
      return [{ type, error_type: type, message, center }];
    }
    const rim =
      Math.min(...circles.flatMap((middle) => edges.map((edge) => distanceTo(edge, middle)))) -
      radius;
    // The thousandth allows for rounding. On a board 10 mm wide, a hole of 2 mm at x = 3.7 leaves
    // 5 - 3.7 - 1, which comes out a hair under 0.3 and still passes.
    if (rim >= MIN_RIM - 0.001) return [];
    const type = 'pcb_hole_at_edge_warning';
    const message =
      rim <= 0
        ? `${place} reaches over the board's edge.`
        : `${place} leaves ${rim.toFixed(2)} mm to the board's edge, which may break there. Leave ${MIN_RIM} mm at least.`;
    return [{ type, warning_type: type, message, center }];
  });
}

/**
 * Gives the subcircuits that boards lie in, by way of the parent of each board's group. A hole in
 * the board itself has another subcircuit and is still checked. Without a panel the set is empty,
 * so the holes are all checked.
 */
function panelsOf(circuitJson: CircuitJson): ReadonlySet<unknown> {
  if (elementsOf(circuitJson, 'pcb_panel').length === 0) return new Set();
  const boards = new Set(
    elementsOf(circuitJson, 'source_board').map((board) => board['source_group_id']),
  );
  return new Set(
    elementsOf(circuitJson, 'source_group')
      .filter((group) => boards.has(group['source_group_id']))
      .map((board) => board['parent_subcircuit_id']),
  );
}

/** A long hole is a row of circles. */
function circlesWithin(hole: CircuitElement & Point): {
  readonly circles: readonly Point[];
  readonly radius: number;
} {
  const round = numberAt(hole, 'hole_diameter') ?? 0;
  const [width, height] = [
    numberAt(hole, 'hole_width') ?? round,
    numberAt(hole, 'hole_height') ?? round,
  ];
  const radius = Math.min(width, height) / 2;
  const length = Math.max(width, height) - 2 * radius;
  const turn =
    ((numberAt(hole, 'ccw_rotation') ?? 0) + (height > width ? 90 : 0)) * (Math.PI / 180);
  // Circles stand at most one radius apart, up to 100 steps. A hole of 4 by 1 mm has the radius
  // 0.5 and the length 3, which gives 6 steps and 7 circles, from -1.5 to 1.5 along its axis.
  const steps = length > 0 ? Math.min(Math.ceil(length / radius), 100) : 0;
  const circles = Array.from({ length: steps + 1 }, (_, index) => {
    const along = steps === 0 ? 0 : (index / steps - 0.5) * length;
    return { x: hole.x + along * Math.cos(turn), y: hole.y + along * Math.sin(turn) };
  });
  return { circles, radius };
}

type Edge = readonly [start: Point, end: Point];

function edgesOf(board: CircuitElement): Edge[] {
  const { x, y } = isPoint(board['center']) ? board['center'] : { x: 0, y: 0 };
  const [width, height] = [numberAt(board, 'width') ?? 0, numberAt(board, 'height') ?? 0];
  const outline = pointsOf(board['outline']);
  const corners =
    outline.length > 0
      ? outline
      : [
          { x: x - width / 2, y: y - height / 2 },
          { x: x + width / 2, y: y - height / 2 },
          { x: x + width / 2, y: y + height / 2 },
          { x: x - width / 2, y: y + height / 2 },
        ];
  // The remainder leads from the last corner back to the first, so the ring is closed without
  // repeating a corner.
  return corners.map((corner, index) => [corner, corners[(index + 1) % corners.length]!]);
}

function distanceTo([start, end]: Edge, { x, y }: Point): number {
  const [dx, dy] = [end.x - start.x, end.y - start.y];
  const length = dx * dx + dy * dy;
  // The length is squared here, so the division gives the place along the edge as a part of it. An
  // edge between two equal corners would divide 0 by 0, and is taken as a point.
  const along = length === 0 ? 0 : ((x - start.x) * dx + (y - start.y) * dy) / length;
  const part = Math.max(0, Math.min(1, along));
  return Math.hypot(x - start.x - part * dx, y - start.y - part * dy);
}
