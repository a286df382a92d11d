/** The words that files have for units, as their parts of a metre. */
const metersPerUnit: ReadonlyMap<string | undefined, number> = new Map([
  ['micron', 1e-6],
  ['millimeter', 0.001],
  ['centimeter', 0.01],
  ['inch', 0.0254],
  ['foot', 0.3048],
  ['feet', 0.3048],
  ['meter', 1],
]);

/** Models for printing are in millimetres, unless they say otherwise. */
export function metersPerUnitOf(unit: string | undefined): number {
  return metersPerUnit.get(unit?.toLowerCase()) ?? 0.001;
}
