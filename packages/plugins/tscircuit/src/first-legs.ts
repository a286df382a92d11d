import {
  elementsOf,
  isPoint,
  textAt,
  type CircuitElement,
  type CircuitJson,
} from './circuit-json.ts';

/** Parts that people see or reach through a case. */
const reached = /^simple_(?:led|push_button|switch|potentiometer)$/;

/** Millimetres by which a light or a button is seen to be beside its hole. */
const SEEN = 0.5;

/** Tells where the middles of such parts are, since KiCad's footprints with legs are placed by their first leg. */
export function tellMiddles(circuitJson: CircuitJson): CircuitElement[] {
  const parts = new Map(
    elementsOf(circuitJson, 'source_component').map((part) => [part['source_component_id'], part]),
  );
  const middles = elementsOf(circuitJson, 'pcb_component').flatMap((placed) => {
    const { center, footprint_origin: origin, source_component_id: id } = placed;
    const part = parts.get(id);
    if (!reached.test(textAt(part, 'ftype') ?? '') || !isPoint(center) || !isPoint(origin))
      return [];
    if (Math.hypot(center.x - origin.x, center.y - origin.y) < SEEN) return [];
    const [x, y] = [center.x, center.y].map((value) => Number(value.toFixed(2)));
    return `${textAt(part, 'name') ?? 'unnamed part'} at ${x}, ${y}`;
  });
  if (middles.length === 0) return [];
  const type = 'pcb_part_beside_its_place_warning';
  const message = `KiCad has these parts placed by their first leg. A case needs its holes over their middles: ${middles.join('; ')}.`;
  return [{ type, warning_type: type, message }];
}
