import type { CircuitComponent } from '../libraries/index.js';
import {
  elementsOf,
  isPoint,
  pointsOf,
  textAt,
  type CircuitElement,
  type CircuitJson,
  type Point,
} from './circuit-json.ts';
import { outlineOf } from './parts/generic-bodies.ts';

/** Parts that people see or reach through a case, and whose legs stand around their middle. */
const reached = /^simple_(?:led|push_button|switch)$/;

/** Millimetres by which a light or a button is seen to be beside its hole. */
const SEEN = 0.5;

/** Tells where the middles of such parts are, since KiCad's footprints with legs are placed by their first leg. */
export function tellMiddles(
  circuitJson: CircuitJson,
  components: readonly CircuitComponent[],
): CircuitElement[] {
  const anchored = new Set(
    components
      .filter(({ _parsedProps: properties }) => properties?.['pcbPositionAnchor'])
      .map(({ pcb_component_id: id }) => id),
  );
  const elements = Map.groupBy(circuitJson, (element) => element['pcb_component_id']);
  const legs = pointsOf(elementsOf(circuitJson, 'pcb_plated_hole'));
  const parts = new Map(
    elementsOf(circuitJson, 'source_component').map((part) => [part['source_component_id'], part]),
  );
  let isAnchorMiddle = true;
  const middles = elementsOf(circuitJson, 'pcb_component').flatMap((placed) => {
    const { center, footprint_origin: origin, source_component_id: id, pcb_component_id } = placed;
    const part = parts.get(id);
    if (!reached.test(textAt(part, 'ftype') ?? '') || !isPoint(center) || !isPoint(origin))
      return [];
    if (anchored.has(pcb_component_id) || distance(center, origin) < SEEN) return [];
    if (!legs.some((leg) => distance(leg, origin) < 0.01)) return []; // it's placed by something else
    const middle = middleOf(elements.get(pcb_component_id) ?? [], center);
    if (!middle) return [];
    const isLying = middle !== center && textAt(part, 'ftype') === 'simple_led';
    if (isLying) return []; // it shines along the board
    isAnchorMiddle &&= middle === center;
    const [x, y] = [middle.x, middle.y].map((value) => Number(value.toFixed(2)));
    return `${textAt(part, 'name') ?? 'unnamed part'} at ${x}, ${y}`;
  });
  if (middles.length === 0) return [];
  const type = 'pcb_part_beside_its_place_warning';
  const message = `These parts are placed by their first leg. A case needs its holes over their middles: ${middles.join('; ')}.`;
  const wayOut = ' With pcbPositionAnchor="center", pcbX and pcbY place the middle.';
  return [{ type, warning_type: type, message: isAnchorMiddle ? message + wayOut : message }];
}

/**
 * The compiler's centre is that of all legs and holes. Keys of keyboards have theirs at one side, and only the room that
 * the footprint keeps free tells their middle.
 */
function middleOf(part: CircuitJson, center: Point): Point | undefined {
  const room = part.filter(({ type }) => type.startsWith('pcb_courtyard')).flatMap(outlineOf);
  if (room.length === 0) return elementsOf(part, 'pcb_hole').length > 0 ? undefined : center;
  const [x, y] = [room.map((corner) => corner.x), room.map((corner) => corner.y)].map(
    (values) => (Math.min(...values) + Math.max(...values)) / 2,
  ) as [number, number];
  return distance({ x, y }, center) < SEEN ? center : { x, y };
}

function distance(one: Point, other: Point): number {
  return Math.hypot(one.x - other.x, one.y - other.y);
}
