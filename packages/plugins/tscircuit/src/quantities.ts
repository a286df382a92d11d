import type { PlainRecord } from '@zorlen/core';
import type { CircuitComponent } from '../libraries/index.js';
import {
  elementsOf,
  numberAt,
  textAt,
  type CircuitElement,
  type CircuitJson,
} from './circuit-json.ts';

const quantities = [
  'resistance',
  'maxResistance',
  'capacitance',
  'loadCapacitance',
  'inductance',
  'frequency',
  'voltage',
  'maxVoltageRating',
  'voltageRating',
  'current',
  'currentRating',
  'maxCurrentRating',
];

/** The compiler takes "4k7" and "4,7k" for 4k, and the sign for ohms that many data sheets have for no unit. */
export function readableQuantities(properties: PlainRecord): PlainRecord {
  const texts = Object.fromEntries(
    textsIn(properties).map(([name, text]) => [name, withPoint(text.normalize())]),
  );
  const own = withOwnVoltage(texts['capacitance']);
  if (!own) return texts;
  const { maxVoltageRating = own.voltage } = { ...properties, ...texts };
  return { ...texts, maxVoltageRating, capacitance: own.capacitance };
}

/** Capacitors are often written with their voltage, as in "100nF 50V". */
function withOwnVoltage(text: string | undefined) {
  const [, capacitance, volts] = /^(.+?)\s*[\s/]\s*(\d+(?:[.,]\d+)?)\s*V$/i.exec(text ?? '') ?? [];
  if (capacitance === undefined || volts === undefined) return undefined;
  return { capacitance: withPoint(capacitance), voltage: `${withPoint(volts)}V` };
}

/** In "1,000", the comma may part thousands, but not in "0,047". */
function withPoint(quantity: string): string {
  return quantity
    .replace(/^(\s*(?:0|\d+(?=,\d{1,2}(?!\d)))),(?=\d)/, '$1.')
    .replace(
      /^\s*(\d*)([RGMKkmuµμnpVA])(\d+)((?:Ω|[Oo]hm|F|Hz?)?)\s*$/,
      (_, whole: string, prefix: string, part: string, unit: string) =>
        `${whole || '0'}.${part}${prefix === 'R' ? '' : prefix}${unit}`,
    );
}

/** What the compiler reads as it is meant. It ignores other units, also their prefixes: "100nf" would be 100 F. */
const readable =
  /^\s*[-+]?(?:\d+\.?\d*|\.\d+)\s*(?:[TGMKkmuµμnpf]?(?:Ω|[Oo]hm|F|H|Hz)?|[Mm]egohm|milliohm|R|[Oo]hms|OHMS?)\s*$/;

/** Of volts and amperes, it reads the first number, also in "2A 250V". */
const isReadable = (name: string, text: string) =>
  (/voltage|current/i.test(name) ? /^\s*[-+]?\.?\d/ : readable).test(text);

/** The compiler takes "1k 5%" for 1 Ω and "104" for 104 F, and says nothing. */
export function warnOfQuantities(components: readonly CircuitComponent[]): CircuitElement[] {
  return components.flatMap((component) =>
    quantities.flatMap((name) => {
      const value = component.props?.[name];
      const doubt =
        typeof value === 'string' && !isReadable(name, value)
          ? `a ${name} that can't be read: "${value}". Write only a number and its unit, such as "4.7k" or "100nF".`
          : doubtfulNumber(component, name, value);
      return doubt === undefined ? [] : warningOf(component, name, doubt);
    }),
  );
}

/** What the compiler itself says of properties that it can't read. */
export function warningOf(
  { props = {}, source_component_id }: CircuitComponent,
  property: string,
  doubt: string,
): CircuitElement {
  const type = 'source_invalid_component_property_error';
  return {
    type,
    error_type: type,
    is_fatal: false,
    source_component_id,
    property_name: property,
    property_value: props[property],
    message: `${String(props['name'] ?? 'A part')} has ${doubt}`,
  };
}

/** What a number without a unit counts as, where hardly any part has that. */
function doubtfulNumber(
  { componentName }: CircuitComponent,
  name: string,
  value: unknown,
): string | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  if (typeof number !== 'number' || Number.isNaN(number)) return undefined;
  const doubt = (unit: string, example: string) =>
    `a ${name} of ${number} ${unit}, since no unit stands there. Write one, such as "${example}".`;
  if (name === 'frequency') {
    const isMains = componentName.endsWith('Source');
    return number < 1000 && !isMains ? doubt('Hz', '16MHz') : undefined;
  }
  if (name === 'inductance') return number >= 0.1 ? doubt('H', '10uH') : undefined;
  return /capacitance/i.test(name) && number >= 0.01 ? doubt('F', '100nF') : undefined;
}

const prefixes = [
  [1e9, 'G'],
  [1e6, 'M'],
  [1e3, 'k'],
  [1, ''],
  [1e-3, 'm'],
  [1e-6, 'µ'],
  [1e-9, 'n'],
  [1e-12, 'p'],
] as const;

export function formatQuantity(value: number, unit: string): string {
  const [scale, prefix] =
    prefixes.find(([scale]) => value >= scale * (1 - 1e-9)) ??
    (value > 0 ? prefixes.at(-1)! : [1, '']);
  return `${Number((value / scale).toPrecision(8))}${prefix}${unit}`;
}

const shownQuantities = [
  ['resistance', 'Ω'],
  ['max_resistance', 'Ω'],
  ['inductance', 'H'],
  ['frequency', 'Hz'],
] as const;

/** In schematics, the compiler rounds values to three digits: crystals of 11.0592 MHz would be ordered with 11.1 MHz. */
export function withAllDigits(circuitJson: CircuitJson): CircuitJson {
  const exact = new Map(
    elementsOf(circuitJson, 'source_component').flatMap((part) =>
      shownQuantities.flatMap(([field, unit]) => {
        const value = numberAt(part, field);
        const id = part['source_component_id'];
        return value === undefined ? [] : [[id, formatQuantity(value, unit)] as const];
      }),
    ),
  );
  return circuitJson.map((element) => {
    const value = exact.get(element['source_component_id']);
    const shown = textAt(element, 'symbol_display_value');
    if (element.type !== 'schematic_component' || value === undefined || !shown) return element;
    const isRounded = Number.parseFloat(shown) !== Number.parseFloat(value);
    return isRounded
      ? { ...element, symbol_display_value: shown.replace(/^[\d.]+[a-zµ]?(?:Ω|Hz?)/i, value) }
      : element;
  });
}

function textsIn(properties: PlainRecord): [name: string, text: string][] {
  return quantities.flatMap((name) => {
    const value = properties[name];
    return typeof value === 'string' ? [[name, value]] : [];
  });
}
