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
  const constants = Array.from(source.matchAll(inchConstant), ([, name]) => name!);
  const inches = new Set(constants.filter((name) => conversions.test(name)));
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
/** "mms", "in2mm" and "scale" convert. Other constants, such as a pitch, may be an inch long as well. */
const conversions =
  /^(?:inch|in_?(?:2|to|mm)|mm|units?|scale|factor)|(?:factor|ratio|scale|(?:2|to)_?mm)$/i;
const factor = String.raw`25\.4(?!\d)|[a-z_]\w*`;
// Neither in "1 / threads_per_inch * 25.4" nor in "points * 25.4 / 72"
const factorBehind = new RegExp(
  String.raw`(?:(?<![\w.]|\/\s?)([\w.]+)(?:\[\w+\])?|\[([\w\s.,]+)\])\s*\*\s*(${factor})(?!\s*\/\s*(?:\d\d|\w*[dp]pi\b))`,
  'gi',
);
// Neither in "width / 25.4 * dpi" nor in "for side in (width, depth)"
const factorBefore = new RegExp(
  String.raw`(?<![\w.]|\/\s?)(?!in\s*\()(${factor})\s*[*(]\s*([\w.]+)`,
  'gi',
);

/** The text ends there: "${holes} in each row" tells something else. */
const unitBehind = /(?<![\w.])([\w.]+)\s*(?:\}|\+\s*["'`])\s*(in|cm|mil)\s*["'`]/g;

/** "holes * inch" are some holes at an inch from each other. */
const counts = /(?:count|number|(?<![su])s)$/i;

/** "inch", "MM_PER_INCH" and "inchToMm" are as clear as 25.4. */
function unitOfFactor(written: string): ToldUnit | undefined {
  if (written === '25.4') return toldUnit('inches');
  const [, unit] =
    /^(?:mm_?per_?)?(in|inch|inches|cm|ft|feet|thou|mil)(?:_?(?:to|2)_?mm)?$/i.exec(written) ?? [];
  return unit ? toldUnit(unit, { isRemark: true }) : undefined;
}
