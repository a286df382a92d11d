import type { CircuitComponent } from '../libraries/index.js';
import {
  elementsOf,
  isPoint,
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
 * In the compiler's own footprints of diodes, the mark for the cathode stands beside pin 1, which is the anode. Whoever
 * solders by it turns the diode around.
 */
export function markCathodes(
  circuitJson: CircuitJson,
  components: readonly CircuitComponent[],
): CircuitJson {
  const mirrors = new Map<unknown, (print: CircuitElement) => CircuitElement>();
  for (const { componentName, pcb_component_id: id, _parsedProps: properties } of components) {
    const footprint = properties?.['footprint'];
    const hasOwnMark = typeof footprint !== 'string' || footprint.startsWith('kicad:');
    if (!['Diode', 'Led'].includes(componentName) || hasOwnMark) continue;
    const poles = polesOf(circuitJson, id);
    if (poles) mirrors.set(id, (print) => markAtCathode(print, poles));
  }
  return circuitJson.map((element) =>
    element.type === 'pcb_silkscreen_path'
      ? (mirrors.get(element['pcb_component_id'])?.(element) ?? element)
      : element,
  );
}

/** Mirrors a line that reaches further out at the anode than at the cathode. */
function markAtCathode(print: CircuitElement, { anode, cathode }: Poles): CircuitElement {
  const route = pointsOf(print['route']);
  const length = Math.hypot(cathode.x - anode.x, cathode.y - anode.y);
  if (route.length === 0 || length === 0) return print;
  const along = { x: (cathode.x - anode.x) / length, y: (cathode.y - anode.y) / length };
  const middle = { x: (anode.x + cathode.x) / 2, y: (anode.y + cathode.y) / 2 };
  const towardsCathode = ({ x, y }: Point) => (x - middle.x) * along.x + (y - middle.y) * along.y;
  const reaches = route.map(towardsCathode);
  if (Math.max(...reaches) + Math.min(...reaches) > -0.01) return print;
  return {
    ...print,
    route: route.map((point) => {
      const way = 2 * towardsCathode(point);
      return { ...point, x: point.x - way * along.x, y: point.y - way * along.y };
    }),
  };
}
