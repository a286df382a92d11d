import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { CircuitComponent } from '../libraries/index.js';
import { elementsOf, textAt, type CircuitElement, type CircuitJson } from './circuit-json.ts';

/** Names of pins that belong together wherever a part has several. Two outputs named "Y" don't. */
const supply = /gnd|^[ad]?v|^\+?\d+(?:\.\d+)?v/i;

/** The compiler connects only the first pin of a name, and chips with several for ground wouldn't work. */
export function withAllSupplyPins({
  pinLabels,
  connections,
}: PlainRecord): PlainRecord | undefined {
  if (!isPlainRecord(connections) || typeof pinLabels !== 'object' || !pinLabels) return undefined;
  const labels = Object.entries(pinLabels).map(([key, names]) => {
    const pin = Array.isArray(pinLabels) ? `pin${Number(key) + 1}` : key.replace(/^(?=\d)/, 'pin');
    return { pin, names: [pin, pin.replace('pin', ''), ...[names].flat().map(String)] };
  });
  const pinsNamed = (name: string) => labels.filter(({ names }) => names.includes(name));
  const all = Object.entries(connections).flatMap(([name, target]) => {
    const pins = pinsNamed(name);
    if (pins.length < 2 || !supply.test(name)) return [[name, target]];
    // A pin "AGND" that is also called "GND" may go elsewhere than the others.
    const hasOwnTarget = ({ names }: (typeof labels)[number]) =>
      names.some((other) => other in connections && pinsNamed(other).length < pins.length);
    return pins.filter((pin) => !hasOwnTarget(pin)).map(({ pin }) => [pin, target]);
  });
  return { connections: Object.fromEntries(all) };
}

/** Tells of pins that the circuit connects, and that the compiler leaves out without a word. */
export function tellOpenPins(circuitJson: CircuitJson): CircuitElement[] {
  const connected = new Set(
    elementsOf(circuitJson, 'source_trace').flatMap((trace) => trace['connected_source_port_ids']),
  );
  const placed = new Set(elementsOf(circuitJson, 'pcb_port').map((port) => port['source_port_id']));
  const withPads = partsWithPads(circuitJson);
  const pins = Map.groupBy(
    elementsOf(circuitJson, 'source_port'),
    (port) => port['source_component_id'],
  );
  const joined = elementsOf(circuitJson, 'source_component_internal_connection').map(
    (join) => join['source_port_ids'] as readonly unknown[],
  );
  // The compiler counts pins of one name as joined within the part, and once more where the circuit says so.
  const areJoined = (...both: CircuitElement[]) =>
    joined.filter((ids) => both.every((pin) => ids.includes(pin['source_port_id']))).length > 1;
  return elementsOf(circuitJson, 'source_component').flatMap((part) => {
    const { source_component_id } = part;
    const own = pins.get(source_component_id) ?? [];
    const [inUse, free] = [true, false].map((isInUse) =>
      own.filter((pin) => connected.has(pin['source_port_id']) === isInUse),
    );
    const onBoard = own.filter((pin) => placed.has(pin['source_port_id']));
    // The compiler itself tells of parts without a footprint.
    if (onBoard.length === 0 && !withPads.has(source_component_id)) return [];
    const padless = inUse!
      .filter((pin) => !onBoard.includes(pin))
      .map((pin) => withoutPad(pin, onBoard.length));
    const isKey = part['ftype'] === 'simple_push_button'; // its pins of one name are one piece of metal
    const namesakes = (isKey ? [] : inUse!).flatMap((pin) => {
      const others = free!.filter(
        (other) => other['name'] === pin['name'] && !areJoined(pin, other),
      );
      return others.length > 0 ? [aloneConnected(pin, others)] : [];
    });
    const tell = (type: string, kind: string, message: string) => ({
      type,
      [kind]: type,
      source_component_id,
      message: `${textAt(part, 'name') ?? 'A part'} ${message}`,
    });
    return [
      ...padless.map((message) => tell('pcb_port_not_matched_error', 'error_type', message)),
      ...namesakes.map((message) => tell('pcb_pins_of_one_name_warning', 'warning_type', message)),
    ];
  });
}

function partsWithPads(circuitJson: CircuitJson): ReadonlySet<unknown> {
  const pads = ['pcb_smtpad', 'pcb_plated_hole'].flatMap((type) => elementsOf(circuitJson, type));
  const placed = new Set(pads.map((pad) => pad['pcb_component_id']));
  const parts = elementsOf(circuitJson, 'pcb_component');
  return new Set(
    parts
      .filter((part) => placed.has(part['pcb_component_id']))
      .map((part) => part['source_component_id']),
  );
}

function withoutPad({ name, pin_number: pin }: CircuitElement, padCount: number): string {
  const wayOut =
    padCount > 0 && pin === padCount + 1
      ? ' If it is a pad below the chip, add its size to the footprint, as in "qfn16_thermalpad1.7x1.7mm".'
      : '';
  const place = name === `pin${String(pin)}` ? '' : ` (pin ${String(pin)})`;
  return `has no pad for ${String(name)}${place}, so nothing connects it.${wayOut}`;
}

function aloneConnected(
  { name, pin_number: pin }: CircuitElement,
  others: CircuitElement[],
): string {
  const open = others.map((other) => String(other['pin_number'])).join(', ');
  return `has several pins named ${String(name)}, and only pin ${String(pin)} is connected. Connect the others by their numbers, or give them other names: ${open}.`;
}

/** Tells of nets such as "GND" and "Gnd", which aren't connected. */
export function tellNetsOfOneWord(circuitJson: CircuitJson): CircuitElement[] {
  const words = Map.groupBy(
    elementsOf(circuitJson, 'source_net'),
    (net) => `${String(net['subcircuit_id'])} ${String(net['name']).toLowerCase()}`,
  );
  const type = 'pcb_nets_of_one_word_warning';
  const connection = 'subcircuit_connectivity_map_key'; // the same where a trace leads from one net to another
  return Array.from(words.values(), (nets) => [
    ...new Map(nets.map((net) => [net[connection] ?? net['name'], String(net['name'])])).values(),
  ])
    .filter((names) => names.length > 1)
    .map((names) => {
      const message = `The nets ${names.join(' and ')} aren't connected, since one has capital letters where the other has small ones.`;
      return { type, warning_type: type, message };
    });
}

/**
 * Leaves out the compiler's error where a net has the name of a part, a group or a copper pour, such as a keypad's row
 * and a resistor "R1". It never takes one for the other.
 */
export function allowNetsNamedAsOthers(
  circuitJson: CircuitJson,
  components: readonly CircuitComponent[],
): CircuitJson {
  const allowed = components.flatMap(({ name: owner, children }) =>
    [...Map.groupBy(children, ({ _parsedProps: properties }) => properties?.['name'])]
      .filter(([, namesakes]) => areNetAndOther(namesakes))
      .map(([name]) => `"${String(name)}" in subcircuit "${owner}". Names must be unique.`),
  );
  return circuitJson.filter(
    ({ type, message }) =>
      type !== 'pcb_trace_error' || !allowed.some((end) => String(message).endsWith(end)),
  );
}

/** Whoever names a trace or a pad as a net may think that this connects them, so these are told. */
function areNetAndOther(namesakes: readonly CircuitComponent[]): boolean {
  return (
    namesakes.length === 2 &&
    namesakes.some(({ componentName }) => componentName === 'Net') &&
    namesakes.some(
      ({ componentName, source_component_id: id }) =>
        typeof id === 'string' || componentName === 'Group' || componentName === 'CopperPour',
    )
  );
}

/** Tells of keys that join what they are to part, since the metal in them joins the pins of each side. */
export function tellPressedKeys(circuitJson: CircuitJson): CircuitElement[] {
  const parts = new Map(
    elementsOf(circuitJson, 'source_component').map((part) => [part['source_component_id'], part]),
  );
  const pins = new Map(
    elementsOf(circuitJson, 'source_port').map((pin) => [pin['source_port_id'], pin]),
  );
  const nets = new Map(
    elementsOf(circuitJson, 'source_net').map((net) => [net['source_net_id'], String(net['name'])]),
  );
  const traces = elementsOf(circuitJson, 'source_trace').map((trace) => ({
    pins: trace['connected_source_port_ids'] as readonly unknown[],
    nets: trace['connected_source_net_ids'] as readonly unknown[],
  }));
  const isInUse = (id: unknown) => traces.some((trace) => trace.pins.includes(id));
  const ownName = (id: unknown) => String(pins.get(id)?.['name']);
  const fullName = (id: unknown) =>
    `${textAt(parts.get(pins.get(id)?.['source_component_id']), 'name')}.${ownName(id)}`;
  const type = 'pcb_pressed_key_warning';
  const joins = elementsOf(circuitJson, 'source_component_internal_connection');
  const metalOf = (join: CircuitElement) => join['source_port_ids'] as readonly unknown[];
  const allMetal = new Set(joins.flatMap(metalOf));
  return joins.flatMap((join) => {
    const { source_component_id } = join;
    const key = parts.get(source_component_id);
    const metal = metalOf(join);
    if (key?.['ftype'] !== 'simple_push_button' || metal.filter(isInUse).length < 2) return [];
    const leading = traces.filter((trace) => trace.pins.some((pin) => metal.includes(pin)));
    const joinedNets = new Set(leading.flatMap((trace) => trace.nets.map((net) => nets.get(net))));
    const joinedPins = new Set(leading.flatMap((trace) => trace.pins)).difference(new Set(metal));
    const joined = [...[...joinedPins].map(fullName), ...joinedNets];
    const others = [...pins.keys()].filter(
      (id) => pins.get(id)?.['source_component_id'] === source_component_id && !metal.includes(id),
    );
    // Besides its two sides, a key may have pins for a light or for its case.
    const otherMetal = others.filter((id) => allMetal.has(id));
    const otherSide = otherMetal.length > 0 ? otherMetal : others;
    const beyond = traces.filter((trace) => trace.pins.some((pin) => otherSide.includes(pin)));
    const isBypassed = beyond.some(
      (trace) =>
        trace.pins.some((pin) => joinedPins.has(pin)) ||
        trace.nets.some((net) => joinedNets.has(nets.get(net))),
    );
    // A key in use at its other side may lead from one part to the next by its metal.
    const mayLeadOn = beyond.length > 0 && !isBypassed;
    if ((mayLeadOn ? joinedNets.size : joined.length) < 2) return [];
    const message = `${textAt(key, 'name') ?? 'A key'} joins ${joined.join(' and ')} also when nobody presses it, since ${metal.map(ownName).join(' and ')} are one piece of metal. Connect one of them, and one of the other side.`;
    return [{ type, warning_type: type, source_component_id, message }];
  });
}
