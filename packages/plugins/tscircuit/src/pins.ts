import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { CircuitComponent } from '../libraries/index.js';
import type { CircuitElement } from './circuit-json.ts';
import { doubtfulSizeOf } from './parts/compiler-footprints.ts';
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
  const diode = /^kicad:((?:LED|Diode)_(?!.*WS2812).+)/.exec(footprint)?.[1]?.replace(':', '/');
  if ((type === 'led' || type === 'diode') && diode && loadKicadPack().entry(diode)) {
    return { pinLabels: cathodeFirst };
  }
  // Pins 2 and 4 of these crystals are their case, and the compiler counts on two pins.
  if (type === 'crystal' && /^(?:kicad:Crystal[/:].*-4Pin|crystal(?:_|$))/.test(footprint)) {
    return { pinVariant: 'four_pin' };
  }
  if (type === 'diode' && /^to-?220[-_]2/i.test(footprint)) return { pinLabels: cathodeFirst };
  if (type === 'transistor' || type === 'mosfet') {
    const name = footprint.replace(/^kicad:\w+[/:]/, '');
    const pins = transistorPins.find(({ packages }) => packages.test(name));
    return pins && { pinLabels: pins[type] };
  }
  return undefined;
}

/** Without being told, the compiler draws two legs, and nothing of what the third is connected to. */
export function potentiometerPins({ connections, footprint }: PlainRecord): PlainRecord {
  const hasThird =
    (isPlainRecord(connections) && 'pin3' in connections) ||
    (typeof footprint === 'string'
      ? /^(?:potentiometer|pinrow3)(?:_|$)|^kicad:Potentiometer/.test(footprint)
      : footprint !== undefined); // traces that name the third leg stand elsewhere
  return hasThird ? { pinVariant: 'three_pin' } : {};
}

/** On a footprint of its own, the compiler looks for the joined pins of a key before it has read the pads. */
export function joinedKeyPins({ internallyConnectedPins }: PlainRecord): PlainRecord | undefined {
  if (!Array.isArray(internallyConnectedPins)) return undefined;
  const joined = internallyConnectedPins.flat().map((pin) => String(pin).replace(/^(?=\d)/, 'pin'));
  const pins = ['pin1', 'pin2', ...joined.filter((pin) => /^pin\d+$/.test(pin))];
  return { pinLabels: Object.fromEntries(pins.map((pin) => [pin, pin])) };
}

const cathodeFirst = { pin1: ['cathode', 'neg'], pin2: ['anode', 'pos'] };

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
  return components.flatMap((component) => {
    const { componentName, props = {}, source_component_id } = component;
    const { name = 'A part', footprint, layer } = props;
    const isGroup = componentName === 'Group' || componentName === 'Subcircuit';
    const doubts = [
      isGroup &&
        layer === 'bottom' &&
        'stays above the board, since groups have no side. Write layer="bottom" at each of its parts.',
      doubtfulOrderOf(component),
      typeof footprint === 'string' && doubtfulSizeOf(footprint),
    ];
    // Those of a "source" pass for advice, which stands last.
    const type = `pcb_doubtful_${componentName.toLowerCase()}_warning`;
    return doubts
      .filter((doubt) => typeof doubt === 'string')
      .map((doubt) => {
        const message = `${String(name)} ${doubt}`;
        return { type, warning_type: type, source_component_id, message };
      });
  });
}

/** The compiler's order, where makers have several and the circuit doesn't tell. */
function doubtfulOrderOf(component: CircuitComponent): string | undefined {
  const { componentName, children, props: properties = {} } = component;
  const { footprint, pinLabels, pinVariant, type, spdt, dpdt } = properties;
  if (componentName === 'PinHeader') return doubtfulRowsOf(properties);
  if (componentName === 'PushButton') return doubtfulSidesOf(component);
  const hasFootprint = footprint || children.some((child) => child.componentName === 'Footprint');
  if (pinLabels || !hasFootprint) return undefined;
  const footprintName = typeof footprint === 'string' ? footprint : '';
  switch (componentName) {
    case 'Transistor':
      return "has its collector at pin 1, its base at pin 2 and its emitter at pin 3. If its data sheet has another order, write that: pinLabels={{ pin1: 'emitter', pin2: 'base', pin3: 'collector' }}.";
    case 'Mosfet':
      return "has its drain at pin 1, its source at pin 2 and its gate at pin 3. If its data sheet has another order, write that: pinLabels={{ pin1: 'source', pin2: 'gate', pin3: 'drain' }}.";
    case 'Diode':
    case 'Led':
      if (/^(?:led5050|(?:kicad:.*)?(?:sot|sc)-?\d)/i.test(footprintName)) {
        return "has its cathode at pin 2, where few parts with more than two legs have it. Make it a <chip>, with pinLabels from its data sheet, such as { pin1: 'anode', pin3: 'cathode' }.";
      }
      if (!footprintName) return doubtfulPolesOf(component);
      return footprintName.startsWith('led2835')
        ? "has its anode at the larger pad. If its data sheet has the cathode there, write pinLabels={{ pin1: 'cathode', pin2: 'anode' }}."
        : undefined;
    case 'OpAmp':
      return 'has its pins in an order that few amplifiers have. Make it a <chip>, with pinLabels from its data sheet.';
    case 'Resonator':
      return pinVariant === 'ground_pin'
        ? 'is drawn with its ground at pin 1. Most resonators have it in the middle, so connect the pins by the numbers of its data sheet, whatever the schematic shows.'
        : undefined;
    case 'Switch':
      return spdt || dpdt || type === 'spdt' || type === 'dpdt'
        ? 'is drawn with its common contact first. Most switches have it in the middle, so connect the pins by the numbers of its data sheet, whatever the schematic shows.'
        : undefined;
    default:
      return undefined;
  }
}

/** On pads of one's own, the schematic knows the ends of a diode by four names only, and takes pin 1 for the anode. */
function doubtfulPolesOf(component: CircuitComponent): string | undefined {
  const pins = portsOf(component).map((port) => port.getNameAndAliases());
  const names = pins.flat();
  if (names.every((name) => /^(?:pin)?\d+$/.test(name))) {
    return "is missing in the schematic, since its pads have only numbers. Write what its data sheet says: pinLabels={{ pin1: 'cathode', pin2: 'anode' }}.";
  }
  if (names.some((name) => /^(?:cathode|anode|neg|pos)$/.test(name))) return undefined;
  const first = pins.find((pin) => pin.includes('pin1')) ?? [];
  return first.some((name) => /^(?:k|c|-|cathode)$/i.test(name))
    ? `is drawn the wrong way around, since its pads aren't named "cathode" and "anode".`
    : undefined;
}

/** Without being told, the compiler draws a key between pins that are one piece of metal in most keys. */
function doubtfulSidesOf(component: CircuitComponent): string | undefined {
  const pins = portsOf(component).map(({ _parsedProps: pin }) => pin);
  const contacts = new Set(pins.flatMap((pin) => (pin?.['pinNumber'] ? [pin['name']] : [])));
  return component.props?.['internallyConnectedPins'] || contacts.size < 4
    ? undefined
    : "is drawn between its pins 1 and 2, which are one piece of metal in most keys with four legs. Write which ones its data sheet joins, such as internallyConnectedPins={[['pin1', 'pin2'], ['pin3', 'pin4']]}, and connect a pin of each side.";
}

function portsOf({ children }: CircuitComponent): readonly CircuitComponent[] {
  return children.filter(({ componentName }) => componentName === 'Port');
}

/** Headers count 1 and 2 in their first row of two, from above, and sockets the other way around. */
function doubtfulRowsOf({
  footprint,
  pinCount,
  doubleRow,
  gender,
}: PlainRecord): string | undefined {
  const name =
    typeof footprint === 'string'
      ? footprint
      : footprint === undefined && doubleRow === true
        ? `pinrow${Number(pinCount ?? 10)}_rows2`
        : '';
  const [, pins, details = ''] = /^pin(?:row|header)(\d+)_(.*)$/.exec(name) ?? [];
  if (!/(?:^|_)rows2(?:_|$)/.test(details)) return undefined;
  const numbering = /pinnumbering\(?(\w+)/.exec(details)?.[1];
  const isSocket = gender === 'female' || details.includes('female');
  if (numbering === 'rowmajor' || (numbering && isSocket)) return undefined;
  const usual = isSocket
    ? 'rows2_pinnumbering(columnmajor)'
    : `rows${Math.ceil(Number(pins) / 2)}_pinnumbering(rowmajor)`;
  const others = details.replace(/_?pinnumbering\(?\w+\)?/, '').replace(/rows2/, usual);
  const way = numbering ? 'as sockets do, with 1 and 2 exchanged' : 'around, as chips do';
  return `counts its pins ${way}. For a cable or a module that counts them from side to side, write footprint="pinrow${pins}_${others}".`;
}
