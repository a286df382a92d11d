import type { ViewInstance } from '@zorlen/runtime';
import { elementsOf, textAt, type CircuitJson } from './circuit-json.ts';

export interface Sheets {
  /** What the schematic view offers. */
  readonly instances: readonly ViewInstance[];
  /** Leads from the id of an instance to that of the compiler's sheet. */
  readonly sheetIds: ReadonlyMap<string, string>;
}

/**
 * Names the sheets so that a page finds the one that it shows again after an edit: by the name that the author gave
 * it, where no other sheet has that. The others are known until the next evaluation.
 *
 * @param authoredNames by the compiler's id of the sheet
 */
export function sheetsOf(
  circuitJson: CircuitJson,
  authoredNames: ReadonlyMap<string, string>,
): Sheets {
  const sheets = elementsOf(circuitJson, 'schematic_sheet').flatMap((sheet) => {
    const id = textAt(sheet, 'schematic_sheet_id');
    if (!id) return [];
    const name = textAt(sheet, 'name') || undefined;
    return { id, name, title: textAt(sheet, 'display_name') ?? name ?? 'Schematic sheet' };
  });
  const counts = Map.groupBy(sheets, ({ name }) => name);
  const evaluationId = crypto.getRandomValues(new Uint32Array(4)).join('-');

  const named = sheets.map(({ id, name, title }) => {
    const isStable =
      name !== undefined && counts.get(name)!.length === 1 && authoredNames.get(id) === name;
    return isStable
      ? { id: `sheet:${encodeURIComponent(name)}`, title, sheetId: id }
      : { id: `local:${evaluationId}:${id}`, title: `${title} (current evaluation)`, sheetId: id };
  });
  return {
    instances: named.map(({ id, title }) => ({ id, title })),
    sheetIds: new Map(named.map(({ id, sheetId }) => [id, sheetId])),
  };
}
