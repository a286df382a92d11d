import type { JsonObject } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import type { Alphabet } from '../libraries/index.js';
import { elementsOf, textAt, type CircuitElement, type CircuitJson } from './circuit-json.ts';
import { kernelId } from './identity.ts';

/** Where nothing is wrong: a circuit without sheets is drawn as large as it is, traces need no names, and parts may have any. */
const needlessWarnings = new Set([
  'schematic_missing_sheet_warning',
  'source_refdes_convention_warning',
  'source_unnamed_trace_warning',
]);

/** What the compiler doesn't tell of the way out. */
const waysOut: Readonly<Record<string, string>> = {
  pcb_component_outside_board_error:
    'If it has to reach over the edge, as levers and plugs do, give it allowOffBoard.',
};

/** The compiler knows it by name, and Qiv doesn't bring it. */
export const missingSpiceEngine = 'ngspice';

/** What the compiler found wrong with the circuit. It goes on, and leaves a record in the circuit. */
export function collectCircuitIssues(circuitJson: CircuitJson): KernelIssue[] {
  const issues = circuitJson.flatMap((element) => {
    const { type } = element;
    if (needlessWarnings.has(type)) return [];
    if (isNeedlessOrderNumber(element) || isWrongGuessOfSide(element, circuitJson)) return [];
    const isError = type.endsWith('_error') || 'error_type' in element;
    if (!isError && !type.endsWith('_warning') && !('warning_type' in element)) return [];
    const isFatal = type !== 'external_footprint_load_error' && element['is_fatal'] !== false;
    const details = { elementType: type, ...placesOf(element) };
    const message =
      sharedPadMessageOf(element, circuitJson) ?? withoutExtras(textAt(element, 'message') ?? type);
    return createIssue(
      waysOut[type] ? `${message} ${waysOut[type]}` : message,
      isError && isFatal ? 'error' : 'warning',
      details,
    );
  });
  return [...missingFootprintIssues(circuitJson, issues), ...issues];
}

/** Most parts can be ordered by their value and footprint, but not chips and transistors. */
function isNeedlessOrderNumber({ type, message }: CircuitElement): boolean {
  const isMissing = type === 'source_missing_manufacturer_part_number_warning';
  return isMissing && !/^<(?:chip|mosfet|transistor)\b/.test(String(message));
}

/**
 * The compiler guesses by its print from which side a connector takes its cable, and tells to turn the part. Cables of
 * these come from above.
 */
function isWrongGuessOfSide(
  { type, pcb_component_id: id, message }: CircuitElement,
  circuitJson: CircuitJson,
): boolean {
  if (type !== 'pcb_connector_not_in_accessible_orientation_warning') return false;
  const [part] = elementsOf(circuitJson, 'cad_component').filter(
    ({ pcb_component_id }) => pcb_component_id === id,
  );
  const footprint = textAt(part, 'footprinter_string') ?? '';
  return /is inferred/.test(String(message)) && /^\s*jst|^kicad:.*_Vertical/i.test(footprint);
}

/**
 * Plugs such as USB-C have two pins on one pad. The compiler calls these pads too close if the circuit connects only one
 * of the pins, and each trace to it an accidental contact with the other.
 */
function sharedPadMessageOf(
  { type, pcb_pad_ids: ids }: CircuitElement,
  circuitJson: CircuitJson,
): string | undefined {
  if (type !== 'pcb_pad_pad_clearance_error' || !Array.isArray(ids)) return undefined;
  const [pad, other] = elementsOf(circuitJson, 'pcb_smtpad').filter(({ pcb_smtpad_id: id }) =>
    ids.includes(id),
  );
  const fields = ['pcb_component_id', 'x', 'y', 'layer'];
  if (!pad || !other || fields.some((field) => pad[field] !== other[field])) return undefined;
  const pins = [pad, other].flatMap(({ port_hints: names }) => [names].flat()[0] ?? []);
  const part = elementsOf(circuitJson, 'pcb_component').find(
    ({ pcb_component_id: id }) => id === pad['pcb_component_id'],
  );
  const source = elementsOf(circuitJson, 'source_component').find(
    ({ source_component_id: id }) => id === part?.['source_component_id'],
  );
  if (!source || pins.length < 2) return undefined; // pads that belong to no pin can't be connected
  return `${pins.join(' and ')} of ${textAt(source, 'name') ?? 'a part'} lie at the same place. If they share a pad, as in USB-C plugs, connect both to the same net.`;
}

/**
 * The compiler only warns of footprints that it can't load. Errors would come before that, though most are about pins
 * that such parts lack.
 */
function missingFootprintIssues(
  circuitJson: CircuitJson,
  others: readonly KernelIssue[],
): KernelIssue[] {
  const parts = elementsOf(circuitJson, 'external_footprint_load_error').map(
    ({ source_component_id: id }) => id,
  );
  if (parts.length === 0 || !others.some(({ severity }) => severity === 'error')) return [];
  const components = elementsOf(circuitJson, 'source_component')
    .filter(({ source_component_id: id }) => parts.includes(id))
    .map((part) => textAt(part, 'name') ?? 'unnamed part');
  const message = `Parts whose footprint can't be loaded: ${components.join(', ')}. Other problems may come from that.`;
  return [createIssue(message, 'error', { components })];
}

/**
 * The compiler counts "<trace#12 …>" on from one build to the next, and nobody else knows these numbers. Of a part that it
 * refuses, it lists all attributes twice, which only helps to find those without a name.
 */
function withoutExtras(message: string): string {
  return message
    .replaceAll(/(?<=<\w+)#\d+/g, '')
    .replace(/^(Could not create \w+ "[^]*?) Details: [^]*/, '$1');
}

/** Where the fault is, as the circuit names it. */
function placesOf(element: CircuitElement): JsonObject {
  const places = ['components', 'ports', 'center'].filter((field) => element[field] !== undefined);
  return Object.fromEntries(places.map((field) => [field, element[field]])) as JsonObject;
}

/** Tells of parts that no sheet shows, once a circuit has any sheets. */
export function orphanPartIssues(circuitJson: CircuitJson): KernelIssue[] {
  if (elementsOf(circuitJson, 'schematic_sheet').length === 0) return [];
  const orphans = elementsOf(circuitJson, 'schematic_component').filter(
    (part) => !part['schematic_sheet_id'],
  );
  if (orphans.length === 0) return [];
  const components = orphans.map(
    (part) => textAt(part, 'name') ?? textAt(part, 'source_component_id') ?? 'unnamed part',
  );
  const message = `Parts outside every schematic sheet: ${components.join(', ')}.`;
  return [createIssue(message, 'warning', { components })];
}

/** Drawings of the board show these letters, but what makes its files for a board house leaves them out without a word. */
export function unprintedLetterIssues(
  circuitJson: CircuitJson,
  { glyphLineAlphabet: glyphs }: Alphabet,
): KernelIssue[] {
  const isPrinted = (letter: string) => /\s/.test(letter) || Object.hasOwn(glyphs, letter);
  const texts = elementsOf(circuitJson, 'pcb_silkscreen_text').map(({ text }) => String(text));
  return Array.from(new Set(texts)).flatMap((text) => {
    const unprinted = Array.from(new Set(text)).filter((letter) => !isPrinted(letter));
    if (unprinted.length === 0) return [];
    const list = unprinted.map((letter) => `"${letter}"`).join(', ');
    const message = `"${text}" is printed on the board without ${list}. Write it with English letters, digits and signs such as "-" and "/".`;
    return [createIssue(message, 'warning', { text })];
  });
}

/** Tells of simulations that can't be run. */
export function leftOutSimulationIssues(circuitJson: CircuitJson): KernelIssue[] {
  return elementsOf(circuitJson, 'simulation_experiment')
    .filter((simulation) => simulation['spice_engine'] === missingSpiceEngine)
    .map(({ type, name }) =>
      createIssue(
        `The simulation "${String(name)}" is left out: Qiv has no SPICE engine "${missingSpiceEngine}".`,
        'warning',
        { elementType: type },
      ),
    );
}

export function createIssue(
  message: string,
  severity: KernelIssue['severity'],
  details: JsonObject,
): KernelIssue {
  return {
    message,
    code: 'RUNTIME',
    type: 'runtime',
    severity,
    details: { producer: kernelId, ...details },
  };
}
