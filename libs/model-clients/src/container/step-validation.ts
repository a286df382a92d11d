export interface StepValidation {
  /** The length unit that the file declares. */
  readonly units?: string;
  readonly solids: number;
}

/** Units by the names that programs write for them. */
const conversionUnits: Readonly<Record<string, string>> = {
  INCH: 'in',
  INCHES: 'in',
  FOOT: 'ft',
  FEET: 'ft',
  YARD: 'yd',
  MILE: 'mi',
  MIL: 'mil',
};

const prefixedMetres: Readonly<Record<string, string>> = {
  $: 'm',
  '.KILO.': 'km',
  '.DECI.': 'dm',
  '.CENTI.': 'cm',
  '.MILLI.': 'mm',
  '.MICRO.': 'µm',
  '.NANO.': 'nm',
};

/** Reads what a STEP file says of itself, without reading its geometry. */
export function stepValidation(bytes: Uint8Array): StepValidation {
  const text = new TextDecoder().decode(bytes);
  const units = conversionUnitOf(text) ?? metreUnitOf(text);
  const solids = text.matchAll(/=\s*(?:MANIFOLD_SOLID_BREP|BREP_WITH_VOIDS)\s*\(/g);
  return { ...(units !== undefined && { units }), solids: Array.from(solids).length };
}

/** Angles have conversion units too, and often stand before the lengths. */
function conversionUnitOf(text: string): string | undefined {
  for (const [, name] of text.matchAll(/CONVERSION_BASED_UNIT\s*\(\s*'([A-Z]+)'/g)) {
    if (Object.hasOwn(conversionUnits, name!)) return conversionUnits[name!];
  }
  return undefined;
}

function metreUnitOf(text: string): string | undefined {
  const unit =
    /LENGTH_UNIT\s*\(\s*\)[^;]*?SI_UNIT\s*\(\s*(\$|\.[A-Z]+\.)\s*,\s*\.METRE\.\s*\)/.exec(text);
  return unit ? prefixedMetres[unit[1]!] : undefined;
}
