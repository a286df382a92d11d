/*
 * Turns what an evaluation leaves into bytes and back. Writing goes through JSON text in UTF-8;
 * reading parses it, checks its form against the schema and then checks that the sheet mappings
 * fit the circuit itself. Both kinds of failure end in an error of their own, so a handle that is
 * returned has passed both checks.
 */
import type { NativeHandleSnapshot } from '@zorlen/runtime';
import { z } from 'zod';
import { elementsOf, isCircuitElement, textAt, type CircuitJson } from './circuit-json.ts';

/** What an evaluation leaves for views and exports. */
export interface TscircuitHandle {
  readonly circuitJson: CircuitJson;
  /** Leads from the id of a sheet's instance to that of the compiler's sheet, in the order of the sheets. */
  readonly sheets: ReadonlyMap<string, string>;
}

export function serializeHandle({
  handle: { circuitJson, sheets },
}: {
  readonly handle: TscircuitHandle;
}): NativeHandleSnapshot {
  // A Map would become an empty object in JSON, so its entries are written as pairs, which also
  // keeps their order.
  return new TextEncoder().encode(JSON.stringify({ circuitJson, sheets: [...sheets] }));
}

const snapshotSchema = z.object({
  circuitJson: z.array(z.custom<CircuitJson[number]>(isCircuitElement)),
  sheets: z.array(z.tuple([z.string(), z.string()])),
});

export function deserializeHandle({
  serialized,
}: {
  readonly serialized: NativeHandleSnapshot;
}): TscircuitHandle {
  const { success, data } = snapshotSchema.safeParse(parse(serialized));
  if (!success) {
    throw new Error(
      'Invalid tscircuit serialized handle: expected circuit JSON and sheet mappings.',
    );
  }
  const { circuitJson, sheets } = data;
  if (!areSheetsOf(circuitJson, sheets)) {
    throw new Error(
      'Invalid tscircuit serialized handle: sheet mappings do not match circuit JSON.',
    );
  }
  return { circuitJson, sheets: new Map(sheets) };
}

function parse(serialized: NativeHandleSnapshot): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(serialized as Uint8Array));
  } catch {
    // The schema takes no undefined, so bytes that aren't JSON end in the same error as a wrong
    // form.
    return undefined;
  }
}

/** Whether each sheet of the circuit has exactly one instance. */
function areSheetsOf(
  circuitJson: CircuitJson,
  sheets: readonly (readonly [instance: string, sheetId: string])[],
): boolean {
  const known = new Set(
    elementsOf(circuitJson, 'schematic_sheet').flatMap(
      (sheet) => textAt(sheet, 'schematic_sheet_id') || [],
    ),
  );
  const instances = new Set(sheets.map(([instance]) => instance));
  const mapped = new Set(sheets.map(([, sheetId]) => sheetId));
  // Equal sizes rule out duplicates on either side. A subset of the same size is then the whole
  // set.
  return (
    [instances.size, mapped.size, sheets.length].every((size) => size === known.size) &&
    !instances.has('') &&
    mapped.isSubsetOf(known)
  );
}
