import type { PlainRecord } from '@zorlen/core';
import type { CircuitComponent } from '../libraries/index.js';
import type { CircuitElement } from './circuit-json.ts';

const quantities = [
  'resistance',
  'maxResistance',
  'capacitance',
  'loadCapacitance',
  'inductance',
  'frequency',
];

/** The compiler takes "4k7" and "4,7k" for 4k, and the sign for ohms that many data sheets have for no unit. */
export function readableQuantities(properties: PlainRecord): PlainRecord {
  return Object.fromEntries(
    textsIn(properties).map(([name, text]) => [name, withPoint(text.normalize())]),
  );
}

/** In "1,000", the comma may part thousands. */
function withPoint(quantity: string): string {
  return quantity
    .replace(/^(\s*\d+),(?=\d{1,2}(?!\d))/, '$1.')
    .replace(
      /^\s*(\d*)([RGMKkmuµμnp])(\d+)((?:Ω|[Oo]hm|F|Hz?)?)\s*$/,
      (_, whole: string, prefix: string, part: string, unit: string) =>
        `${whole || '0'}.${part}${prefix === 'R' ? '' : prefix}${unit}`,
    );
}

/** What the compiler reads as it is meant. It ignores other units, also their prefixes: "100nf" would be 100 F. */
const readable =
  /^\s*[-+]?(?:\d+\.?\d*|\.\d+)\s*(?:[TGMKkmuµμnpf]?(?:Ω|[Oo]hm|F|H|Hz)?|[Mm]egohm|milliohm|R|[Oo]hms|OHMS?)\s*$/;

/** The compiler takes "1k 5%" for 1 Ω, and says nothing. */
export function warnOfQuantities(components: readonly CircuitComponent[]): CircuitElement[] {
  return components.flatMap(({ props, source_component_id }) =>
    textsIn(props ?? {})
      .filter(([, text]) => !readable.test(text))
      .map(([name, text]) => ({
        type: 'source_invalid_component_property_error',
        error_type: 'source_invalid_component_property_error',
        is_fatal: false,
        source_component_id,
        property_name: name,
        property_value: text,
        message: `${String(props!['name'] ?? 'A part')} has a ${name} that can't be read: "${text}". Write only a number and its unit, such as "4.7k" or "100nF".`,
      })),
  );
}

function textsIn(properties: PlainRecord): [name: string, text: string][] {
  return quantities.flatMap((name) => {
    const value = properties[name];
    return typeof value === 'string' ? [[name, value]] : [];
  });
}
