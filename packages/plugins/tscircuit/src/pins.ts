import type { PlainRecord } from '@zorlen/core';
import type { CircuitComponent } from '../libraries/index.js';
import type { CircuitElement } from './circuit-json.ts';
import { loadKicadPack } from './parts/kicad-pack.ts';

/** What the compiler doesn't know of a footprint's pins, unless the circuit tells it. */
export function pinsOf(type: string, footprint: string): PlainRecord | undefined {
  // The metal in these keys joins the pins of each side. The compiler draws them between pins 1 and 2, and whoever
  // connects these has a key that is always pressed.
  if (type === 'pushbutton' && /^(?:smd)?pushbutton(?:_|$)/.test(footprint)) {
    return {
      internallyConnectedPins: [
        ['pin1', 'pin2'],
        ['pin3', 'pin4'],
      ],
    };
  }
  // KiCad counts from the cathode. Without names for both ends, the schematic lacks the part.
  const diode = /^kicad:((?:LED|Diode)_.+)/.exec(footprint)?.[1]?.replace(':', '/');
  if ((type === 'led' || type === 'diode') && diode && loadKicadPack().entry(diode)) {
    return { pinLabels: { pin1: ['cathode', 'neg'], pin2: ['anode', 'pos'] } };
  }
  if (type === 'transistor' || type === 'mosfet') {
    const name = footprint.replace(/^kicad:\w+[/:]/, '');
    const pins = transistorPins.find(({ packages }) => packages.test(name));
    return pins && { pinLabels: pins[type] };
  }
  return undefined;
}

/**
 * By the data sheets, where these agree. The compiler has another order, the same for all packages. In TO-92 and
 * SOT-89, the order depends on the transistor.
 */
const transistorPins = [
  {
    packages: /^sot-?(?:23w?|323)(?![-_]?[4-9])/i,
    transistor: { pin1: 'base', pin2: 'emitter', pin3: 'collector' },
    mosfet: { pin1: 'gate', pin2: 'source', pin3: 'drain' },
  },
  {
    packages: /^(?:sot-?223|to-?220f?|to-?252|to-?263|d2?pak)(?![-_]?[4-9])/i,
    transistor: { pin1: 'base', pin2: 'collector', pin3: 'emitter' },
    mosfet: { pin1: 'gate', pin2: 'drain', pin3: 'source' },
  },
] as const;

/** Tells of parts that may have other pins than the board, which nobody sees before it is made. */
export function warnOfPins(components: readonly CircuitComponent[]): CircuitElement[] {
  return components.flatMap(({ componentName, props = {}, source_component_id }) => {
    const order = doubtfulOrderOf(componentName, props);
    if (!order) return [];
    const type = 'source_component_pins_underspecified_warning';
    const message = `${String(props['name'] ?? 'A part')} ${order}`;
    return { type, warning_type: type, source_component_id, message };
  });
}

/** The compiler's order, where makers have several and the circuit doesn't tell. */
function doubtfulOrderOf(componentName: string, properties: PlainRecord): string | undefined {
  const { footprint, pinLabels, pinCount, doubleRow, type, spdt, dpdt } = properties;
  if (componentName === 'PinHeader') {
    const isDoubleRow =
      typeof footprint === 'string'
        ? /_rows2(?!.*_pinnumbering)/.test(footprint)
        : footprint === undefined && doubleRow === true;
    return isDoubleRow
      ? `counts its pins around, as chips do. For a cable or a module that counts them from side to side, write footprint="pinrow${Number(pinCount ?? 10)}_rows2_pinnumbering(columnmajor)".`
      : undefined;
  }
  if (typeof footprint !== 'string' || pinLabels) return undefined;
  switch (componentName) {
    case 'Transistor':
      return "has its collector at pin 1, its base at pin 2 and its emitter at pin 3. If its data sheet has another order, write that: pinLabels={{ pin1: 'emitter', pin2: 'base', pin3: 'collector' }}.";
    case 'Mosfet':
      return "has its drain at pin 1, its source at pin 2 and its gate at pin 3. If its data sheet has another order, write that: pinLabels={{ pin1: 'source', pin2: 'gate', pin3: 'drain' }}.";
    case 'OpAmp':
      return 'has its pins in an order that few amplifiers have. Make it a <chip>, with pinLabels from its data sheet.';
    case 'Switch':
      return spdt || dpdt || type === 'spdt' || type === 'dpdt'
        ? 'is drawn with its common contact first. Most switches have it in the middle, so connect the pins by the numbers of its data sheet, whatever the schematic shows.'
        : undefined;
    default:
      return undefined;
  }
}
