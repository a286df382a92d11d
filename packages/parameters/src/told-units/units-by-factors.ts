import { toldUnit, type ToldUnit } from '@zorlen/units';

/**
 * The units of parameters that the code multiplies into millimetres, as in "width * 25.4", "[width, depth] * inch" and
 * "inch(width)", or writes with their unit, as circuits do in `${width}in`. A factor of 10 tells nothing: it may as well
 * be ten of them.
 */
export function unitsByFactors(
  source: string,
  names: ReadonlySet<string>,
): ReadonlyMap<string, ToldUnit> {
  const told = new Map<string, ToldUnit>();
  const inches = new Set(Array.from(source.matchAll(inchConstant), ([, name]) => name));
  const note = (text = '', factor = '') => {
    const unit = inches.has(factor) ? toldUnit('inches') : unitOfFactor(factor);
    if (!unit) return;
    for (const item of text.split(',')) {
      const [name = ''] = /\w+$/.exec(item.trim()) ?? [];
      if (names.has(name) && !counts.test(name)) told.set(name, unit);
    }
  };
  for (const [, name, list, factor] of source.matchAll(factorBehind)) note(name ?? list, factor);
  for (const [, factor, name] of source.matchAll(factorBefore)) note(name, factor);
  for (const [, name, unit] of source.matchAll(unitBehind)) note(name, unit);
  return told;
}

// A long word, such as a picture in base64, is gone through only once.
const inchConstant = /(?<!\w)([a-z_]\w*)\s*=\s*25\.4(?!\d)/gi;
const factor = String.raw`25\.4(?!\d)|[a-z_]\w*`;
// Not in "1 / threads_per_inch * 25.4"
const factorBehind = new RegExp(
  String.raw`(?:(?<![\w.]|\/\s*)([\w.]+)(?:\[\w+\])?|\[([\w\s.,]+)\])\s*\*\s*(${factor})`,
  'gi',
);
const factorBefore = new RegExp(String.raw`(?<![\w.])(${factor})\s*[*(]\s*([\w.]+)`, 'gi');

const unitBehind = /(?<![\w.])([\w.]+)\s*(?:\}|\+\s*["'`])\s*(in|cm|mil)(?!\w)/g;

/** "holes * inch" are some holes at an inch from each other. */
const counts = /(?:count|number|(?<![su])s)$/i;

/** "inch", "MM_PER_INCH" and "inchToMm" are as clear as 25.4. */
function unitOfFactor(written: string): ToldUnit | undefined {
  if (written === '25.4') return toldUnit('inches');
  const [, unit] =
    /^(?:mm_?per_?)?(in|inch|inches|cm|ft|feet|thou|mil)(?:_?(?:to|2)_?mm)?$/i.exec(written) ?? [];
  return unit ? toldUnit(unit, { isRemark: true }) : undefined;
}
