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

interface Poles {
  readonly anode: Point;
  readonly cathode: Point;
}

/** Where both ends of a diode or an LED lie on the board. */
export function polesOf(circuitJson: CircuitJson, pcbComponentId: unknown): Poles | undefined {
  const ports = elementsOf(circuitJson, 'pcb_port').filter(
    (port) => port['pcb_component_id'] === pcbComponentId,
  );
  const find = (pole: string) => {
    const names = new Set(
      elementsOf(circuitJson, 'source_port')
        .filter(({ port_hints: hints }) => Array.isArray(hints) && hints.includes(pole))
        .map((port) => port['source_port_id']),
    );
    return ports.find((port) => names.has(port['source_port_id']));
  };
  const [anode, cathode] = [find('anode'), find('cathode')];
  return isPoint(anode) && isPoint(cathode) ? { anode, cathode } : undefined;
}

/**
 * In the compiler's own footprints of diodes, the mark for the cathode stands beside pin 1, which is the anode, or there
 * is none. Whoever solders by it turns the diode around.
 */
export function markCathodes(
  circuitJson: CircuitJson,
  components: readonly CircuitComponent[],
): CircuitJson {
  const prints = Map.groupBy(elementsOf(circuitJson, 'pcb_silkscreen_path'), placedPartOf);
  const marked = new Map<CircuitElement, CircuitElement>();
  const bars: CircuitElement[] = [];
  for (const { componentName, pcb_component_id: id, _parsedProps: properties } of components) {
    const footprint = properties?.['footprint'];
    const hasOwnMark = typeof footprint !== 'string' || footprint.startsWith('kicad:');
    if (!['Diode', 'Led'].includes(componentName) || hasOwnMark) continue;
    const poles = polesOf(circuitJson, id);
    if (!poles) continue;
    let isMarked = false;
    for (const print of prints.get(id) ?? []) {
      const { reach, mirrored } = markAtCathode(print, poles);
      marked.set(print, mirrored);
      isMarked ||= reach > MIN_MARK;
    }
    const bar = isMarked ? undefined : barAtCathode(circuitJson, id, poles);
    if (bar) bars.push(bar);
  }
  return [...circuitJson.map((element) => marked.get(element) ?? element), ...bars];
}

/** Millimetres by which a mark reaches further out than the rest of the print. */
const MIN_MARK = 0.15;

function placedPartOf(element: CircuitElement): unknown {
  return element['pcb_component_id'];
}

/** Mirrors a line that reaches further out at the anode than at the cathode, and tells by how much. */
function markAtCathode(
  print: CircuitElement,
  poles: Poles,
): { readonly reach: number; readonly mirrored: CircuitElement } {
  const route = pointsOf(print['route']);
  const along = directionOf(poles);
  if (route.length === 0 || !along) return { reach: 0, mirrored: print };
  const { anode, cathode } = poles;
  const middle = { x: (anode.x + cathode.x) / 2, y: (anode.y + cathode.y) / 2 };
  const towardsCathode = ({ x, y }: Point) => (x - middle.x) * along.x + (y - middle.y) * along.y;
  const reaches = route.map(towardsCathode);
  const reach = Math.max(...reaches) + Math.min(...reaches);
  if (reach > -0.01) return { reach, mirrored: print };
  const mirrored = route.map((point) => {
    const way = 2 * towardsCathode(point);
    return { ...point, x: point.x - way * along.x, y: point.y - way * along.y };
  });
  return { reach: -reach, mirrored: { ...print, route: mirrored } };
}

function directionOf({ anode, cathode }: Poles): Point | undefined {
  const length = Math.hypot(cathode.x - anode.x, cathode.y - anode.y);
  if (length === 0) return undefined;
  return { x: (cathode.x - anode.x) / length, y: (cathode.y - anode.y) / length };
}

/** A line behind the cathode's pad. */
function barAtCathode(
  circuitJson: CircuitJson,
  id: unknown,
  poles: Poles,
): CircuitElement | undefined {
  const along = directionOf(poles);
  const own = circuitJson.filter((element) => placedPartOf(element) === id);
  const pads = own.filter(({ type }) => type === 'pcb_smtpad' || type === 'pcb_plated_hole');
  const part = own.find(({ type }) => type === 'pcb_component');
  if (!along || !part || pads.length !== 2) return undefined;
  const sizes = ['width', 'height', 'outer_diameter', 'rect_pad_width'];
  const half =
    Math.max(...pads.flatMap((pad) => sizes.map((size) => numberAt(pad, size) ?? 0))) / 2;
  const { x, y } = poles.cathode;
  const end = (side: number) => ({
    x: x + along.x * (half + 0.2) - along.y * half * side,
    y: y + along.y * (half + 0.2) + along.x * half * side,
  });
  return {
    type: 'pcb_silkscreen_path',
    pcb_silkscreen_path_id: `cathode_of_${String(id)}`,
    pcb_component_id: id,
    subcircuit_id: part['subcircuit_id'],
    layer: part['layer'],
    route: [end(-1), end(1)],
    stroke_width: 0.15,
  };
}
