import type { CircuitComponent } from '../libraries/index.js';
import {
  elementsOf,
  isPoint,
  numberAt,
  pointsOf,
  type CircuitElement,
  type CircuitJson,
  type Point,
} from './circuit-json.ts';

export interface Poles {
  readonly anode: Point;
  readonly cathode: Point;
}

/** Where both ends of each diode and LED lie on the board, by the compiler's id of the part there. */
export function polesOf(circuitJson: CircuitJson): ReadonlyMap<unknown, Poles> {
  const names = new Map(
    elementsOf(circuitJson, 'source_port').map((port) => [
      port['source_port_id'],
      port['port_hints'],
    ]),
  );
  const ports = Map.groupBy(
    elementsOf(circuitJson, 'pcb_port'),
    (port) => port['pcb_component_id'],
  );
  const poles = new Map<unknown, Poles>();
  for (const [part, own] of ports) {
    const [anode, cathode] = ['anode', 'cathode'].map((pole) =>
      own.find((port) => {
        const hints = names.get(port['source_port_id']);
        return Array.isArray(hints) && hints.includes(pole);
      }),
    );
    if (isPoint(anode) && isPoint(cathode)) poles.set(part, { anode, cathode });
  }
  return poles;
}

/**
 * In the compiler's own footprints of diodes, the mark for the cathode stands beside pin 1, which is the anode, or there
 * is none. Whoever solders by it turns the diode around.
 */
export function markCathodes(
  circuitJson: CircuitJson,
  components: readonly CircuitComponent[],
): CircuitJson {
  const allPoles = polesOf(circuitJson);
  const parts = Map.groupBy(circuitJson, (element) => element['pcb_component_id']);
  const turned = new Map<CircuitElement, CircuitElement>();
  const bars: CircuitElement[] = [];
  for (const { componentName, pcb_component_id: id, _parsedProps: properties } of components) {
    const footprint = properties?.['footprint'];
    const hasOwnMark = typeof footprint !== 'string' || footprint.startsWith('kicad:');
    if (!['Diode', 'Led'].includes(componentName) || hasOwnMark) continue;
    const own = parts.get(id) ?? [];
    const pads = own.filter(({ type }) => type === 'pcb_smtpad' || type === 'pcb_plated_hole');
    const poles = pads.length === 2 ? allPoles.get(id) : undefined; // others can't be turned around
    const along = poles && directionOf(poles);
    if (!along) continue;
    const marks = marksOf(own, poles, along);
    for (const { line, reach } of marks) {
      if (reach < 0) turned.set(line, turnedAround(line, poles, along));
    }
    if (marks.length === 0) bars.push(...barsAtCathode(own, pads, poles, along));
  }
  return [...circuitJson.map((element) => turned.get(element) ?? element), ...bars];
}

/** Millimetres by which a mark reaches further out than the rest of the print. */
const MIN_MARK = 0.15;

/** The lines that reach further out at one end of the part, while none does so at the other. */
function marksOf(part: CircuitJson, poles: Poles, along: Point) {
  const lines = elementsOf(part, 'pcb_silkscreen_path').flatMap((line) => {
    const places = pointsOf(line['route']).map((point) => towardsCathode(point, poles, along));
    return places.length > 0 ? [{ line, reach: Math.max(...places) + Math.min(...places) }] : [];
  });
  return lines.filter(
    ({ reach }) =>
      Math.abs(reach) > MIN_MARK && !lines.some((other) => Math.abs(other.reach + reach) < 0.01),
  );
}

/** Millimetres from the middle between both ends. */
function towardsCathode({ x, y }: Point, { anode, cathode }: Poles, along: Point): number {
  return (x - (anode.x + cathode.x) / 2) * along.x + (y - (anode.y + cathode.y) / 2) * along.y;
}

function turnedAround(line: CircuitElement, poles: Poles, along: Point): CircuitElement {
  const route = pointsOf(line['route']).map((point) => {
    const way = 2 * towardsCathode(point, poles, along);
    return { ...point, x: point.x - way * along.x, y: point.y - way * along.y };
  });
  return { ...line, route };
}

function directionOf({ anode, cathode }: Poles): Point | undefined {
  const length = Math.hypot(cathode.x - anode.x, cathode.y - anode.y);
  if (length === 0) return undefined;
  return { x: (cathode.x - anode.x) / length, y: (cathode.y - anode.y) / length };
}

/** A line behind the cathode's pad. */
function barsAtCathode(
  own: CircuitJson,
  pads: CircuitJson,
  { cathode: { x, y } }: Poles,
  along: Point,
): CircuitElement[] {
  const sizes = ['width', 'height', 'outer_diameter', 'rect_pad_width'];
  const half =
    Math.max(...pads.flatMap((pad) => sizes.map((size) => numberAt(pad, size) ?? 0))) / 2;
  const end = (side: number) => ({
    x: x + along.x * (half + 0.2) - along.y * half * side,
    y: y + along.y * (half + 0.2) + along.x * half * side,
  });
  return elementsOf(own, 'pcb_component').map(({ pcb_component_id, subcircuit_id, layer }) => ({
    type: 'pcb_silkscreen_path',
    pcb_silkscreen_path_id: `cathode_of_${String(pcb_component_id)}`,
    pcb_component_id,
    subcircuit_id,
    layer,
    route: [end(-1), end(1)],
    stroke_width: 0.15,
  }));
}
