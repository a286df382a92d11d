import { loadLists } from '../libraries/index.js';
import {
  elementsOf,
  numberAt,
  textAt,
  type CircuitElement,
  type CircuitJson,
} from './circuit-json.ts';
import { isSolderJumper } from './parts/generic-bodies.ts';
import { formatQuantity } from './quantities.ts';

/** The parts to order, as a table with a line for each. */
export async function writePartsList(circuitJson: CircuitJson): Promise<string> {
  const { convertBomRowsToCsv } = await loadLists();
  return convertBomRowsToCsv(await listParts(circuitJson));
}

/**
 * By themselves, the library's rows tell no footprint, and of parts other than resistors and capacitors nothing but their
 * names on the board.
 */
async function listParts(circuitJson: CircuitJson) {
  const { convertCircuitJsonToBomRows } = await loadLists();
  const bodies = Map.groupBy(elementsOf(circuitJson, 'cad_component'), (body) =>
    textAt(body, 'pcb_component_id'),
  );
  const parts: CircuitElement[] = []; // in the order of the rows
  const rows = await convertCircuitJsonToBomRows({
    circuitJson,
    async resolvePart({ pcb_component: placed, source_component: part }) {
      parts.push(part);
      const [body] = bodies.get(textAt(placed, 'pcb_component_id')) ?? [];
      return { footprint: (body && textAt(body, 'footprinter_string')) ?? '' };
    },
  });
  return rows.flatMap((row, at) => {
    if (row.value === 'DNP') return row;
    const part = parts[at];
    if (isCopper(part, row.footprint)) return [];
    const value = valueOf(part);
    const order = textAt(part, 'manufacturer_part_number');
    const details = [value, toleranceOf(part), voltageOf(part), currentOf(part)];
    return {
      ...row,
      value,
      comment: order || details.filter(Boolean).join(' '),
      supplier_part_number_columns: {
        ...row.supplier_part_number_columns,
        ...otherSuppliersOf(part),
      },
    };
  });
}

/** Whether the board itself is the part, so that there is nothing to order. */
function isCopper(part: CircuitElement | undefined, footprint: string): boolean {
  const isPad = textAt(part, 'footprint_variant') === 'pad'; // of test points
  return (isPad || isSolderJumper(footprint)) && !textAt(part, 'manufacturer_part_number');
}

/** The library knows the numbers of two suppliers only. */
function otherSuppliersOf(part: CircuitElement | undefined): Record<string, unknown> {
  const numbers = Object.entries((part?.['supplier_part_numbers'] ?? {}) as object);
  return Object.fromEntries(
    numbers
      .filter(([supplier]) => supplier !== 'jlcpcb' && supplier !== 'lcsc')
      .map(([supplier, [first]]) => [`${supplier} Part #`, first]),
  );
}

const valueFields = [
  ['resistance', ''],
  ['capacitance', ''],
  ['inductance', 'H'],
  ['frequency', 'Hz'],
  ['max_resistance', 'Ω'],
  ['current_rating_amps', 'A'],
] as const;

export function valueOf(part: CircuitElement | undefined): string {
  for (const [field, unit] of valueFields) {
    const value = numberAt(part, field);
    if (value !== undefined) return formatQuantity(value, unit);
  }
  return textAt(part, 'color') ?? '';
}

function toleranceOf(part: CircuitElement | undefined): string | undefined {
  const tolerance = numberAt(part, 'tolerance');
  return tolerance === undefined ? undefined : `${Number((tolerance * 100).toPrecision(6))}%`;
}

function voltageOf(part: CircuitElement | undefined): string | undefined {
  const volts = numberAt(part, 'max_voltage_rating', 'voltage_rating_volts');
  return volts === undefined ? undefined : `${volts}V`;
}

/** What an inductor has to bear. */
function currentOf(part: CircuitElement | undefined): string | undefined {
  const amperes = numberAt(part, 'max_current_rating');
  return amperes === undefined ? undefined : formatQuantity(amperes, 'A');
}
