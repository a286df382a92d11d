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

/** Tells of holes that reach to the board's edge. The compiler looks at those with copper only. */
export function warnOfHolesAtEdge(circuitJson: CircuitJson): CircuitElement[] {
  const edges = elementsOf(circuitJson, 'pcb_board').flatMap(edgesOf);
  const type = 'pcb_hole_at_edge_warning';
  return elementsOf(circuitJson, 'pcb_hole').flatMap((hole) => {
    if (!isPoint(hole) || edges.length === 0) return [];
    const radius = Math.max(
      ...['hole_diameter', 'hole_width', 'hole_height'].map(
        (size) => (numberAt(hole, size) ?? 0) / 2,
      ),
    );
    const rim = Math.min(...edges.map((edge) => distanceTo(edge, hole))) - radius;
    if (rim >= MIN_RIM - 0.001) return [];
    const place = `The hole at ${[hole.x, hole.y].map((value) => Number(value.toFixed(2))).join(', ')}`;
    const message =
      rim <= 0
        ? `${place} reaches over the board's edge.`
        : `${place} leaves ${rim.toFixed(2)} mm to the board's edge, which may break there. Leave ${MIN_RIM} mm at least.`;
    return [{ type, warning_type: type, message, center: { x: hole.x, y: hole.y } }];
  });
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
  return corners.map((corner, index) => [corner, corners[(index + 1) % corners.length]!]);
}

function distanceTo([start, end]: Edge, { x, y }: Point): number {
  const [dx, dy] = [end.x - start.x, end.y - start.y];
  const length = dx * dx + dy * dy;
  const along = length === 0 ? 0 : ((x - start.x) * dx + (y - start.y) * dy) / length;
  const part = Math.max(0, Math.min(1, along));
  return Math.hypot(x - start.x - part * dx, y - start.y - part * dy);
}
