/** What a text says that its numbers are in. */
export interface ToldUnit {
  /** As people say it, such as "inches". */
  readonly name: string;
  /** The UCUM code, which grid units and layers haven't. */
  readonly code?: string;
  readonly kind: 'length' | 'angle' | 'other';
}

const length = 'length';
const angle = 'angle';
const other = 'other';
const units: readonly (ToldUnit & { readonly spellings: string })[] = [
  {
    name: 'mm',
    code: 'mm',
    kind: length,
    spellings: 'mm millimeter millimeters millimetre millimetres',
  },
  {
    name: 'cm',
    code: 'cm',
    kind: length,
    spellings: 'cm centimeter centimeters centimetre centimetres',
  },
  { name: 'metres', code: 'm', kind: length, spellings: 'm meter meters metre metres' },
  {
    name: 'µm',
    code: 'um',
    kind: length,
    spellings: 'μm um micron microns micrometers micrometres',
  },
  { name: 'inches', code: '[in_i]', kind: length, spellings: 'in inch inches' },
  { name: 'feet', code: '[ft_i]', kind: length, spellings: 'ft feet' },
  { name: 'thou', code: '[mil_i]', kind: length, spellings: 'thou mil mils' },
  { name: 'degrees', code: 'deg', kind: angle, spellings: '° deg degrees' },
  { name: 'radians', code: 'rad', kind: angle, spellings: 'rad radian radians' },
  { name: 'percent', code: '%', kind: other, spellings: '% percent' },
  { name: 'units', kind: other, spellings: 'units' },
  { name: 'layers', kind: other, spellings: 'layers' },
  { name: 'pixels', kind: other, spellings: 'px pixel pixels' },
];

const unitBySpelling: ReadonlyMap<string, ToldUnit> = new Map(
  units.flatMap(({ spellings, ...unit }) =>
    spellings.split(' ').map((spelling) => [spelling, unit] as const),
  ),
);

/** The unit that a word stands for, however it is written: "Inches", "MM". */
export function unitSpelled(word: string): ToldUnit | undefined {
  return word === 'M' ? undefined : unitBySpelling.get(word.normalize('NFKC').toLowerCase());
}

/** Words that mean something else as often, such as the feet of a table and the way in. */
const ambiguous: ReadonlySet<string> = new Set(['m', 'in', 'feet', 'mil', 'units', 'layers']);

const spellings = [...unitBySpelling.keys()].toSorted((one, other) => other.length - one.length);
const clearSpellings = spellings.filter((spelling) => !ambiguous.has(spelling));
/** Neither "cm³" nor "m/s" nor "inch-size". */
const end = '(?![\\p{L}\\d²³/^-])';
/** Neither "half an inch" nor "threads per inch" nor "not in inches". */
const start =
  '(?<!(?<!\\p{L})(?:an?|one|two|three|four|five|six|half|quarter|square|cubic|per|from|to|not|was)\\s(?:in\\s)?)';
const anySpelling = `(${spellings.join('|')})${end}`;
const clearSpelling = `(${clearSpellings.join('|')})${end}`;
const any = start + anySpelling;
const clear = start + clearSpelling;
const measures = 'length|width|height|depth|size|sizes|dimensions|distance|measured';

const phrases = [
  `[([]\\s*(?:in\\s+)?(?:grid\\s+)?(?!m\\s*,)${any}\\s*[)\\],;:]`, // "Width (cm)", but not "Points (m, 3)"
  `(?<![\\p{L}\\d])(?:in|en)\\s+(?:grid\\s+)?(?!in\\b|feet\\b)${any}`, // "From the left, in inches"
  `(?:^|\\b(?:${measures})\\s+)in\\s+(feet)${end}`, // but "Holes in feet"
  `\\bunits?\\s*(?:[:=]|are|is)\\s*(?:in\\s+)?["']?${any}`, // "Units: cm"
  `(?:[,:]|\\s[–—/-])\\s*${clear}[\\s.:]*$`, // "Width, cm", but not "Steps/mm"
  `^\\p{L}+\\s+${clear}[\\s.:]*$`, // "Width cm"
  `^\\s*${clear}\\s*(?:$|[.,;:(])`, // "cm"
].map((phrase) => new RegExp(phrase, 'iu'));

/** "Millimetres in an inch" */
const factor = new RegExp(
  `(?<!\\p{L})${clearSpelling}\\s*(?:in|per|to|=)\\s*(?:an?\\s|1\\s*)?${anySpelling}`,
  'iu',
);

/** Behind a number, as in "depth = 3; // inches from the left", one word is clear enough. */
const remarks = [
  ...phrases,
  new RegExp(`^\\s*(?:grid\\s+)?${any}\\s*(?:$|[.,;:(])`, 'iu'),
  new RegExp(`^\\s*${clear}\\s+(?!to|in|per|=|[-→])`, 'iu'),
  new RegExp(`^[\\p{L}\\s]+\\s${clear}[\\s.:]*$`, 'iu'),
];

/**
 * The unit that a text tells of the numbers that it describes, as "Width (cm)" and "From the left, in inches" do. A
 * text that only names a length, such as "For a screw of 1/4 inch", tells none. Of several, the first one counts.
 */
export function toldUnit(
  text: string,
  { isRemark = false }: { readonly isRemark?: boolean } = {},
): ToldUnit | undefined {
  // Chinese brackets are wide.
  const plain = text.normalize('NFKC').replace(/\s+/g, ' ').replace(factor, '');
  const [first] = (isRemark ? remarks : phrases)
    .flatMap((phrase) => [phrase.exec(plain)].filter((match) => match !== null))
    .filter(([, spelling]) => unitSpelled(spelling!)) // "M" is a size
    .toSorted((one, other) => one.index - other.index);
  return first && unitSpelled(first[1]!);
}

/**
 * The unit that a name such as "depthCm" or "inches_wide" tells. A name that ends in a word that may mean something
 * else, as "wall_in" and "leadIn" do, leaves open which unit it is.
 */
export function unitInName(name: string): ToldUnit | 'some' | undefined {
  const words = Array.from(name.matchAll(/\p{Lu}+(?!\p{Ll})|\p{Lu}?\p{Ll}+/gu), ([word]) =>
    word.toLowerCase(),
  );
  if (words.length < 2) return undefined; // "cm = 10" is a length in mm
  if (words.some((word) => makesOther.has(word))) {
    return words.some((word) => lengthWords.has(word)) ? 'some' : undefined;
  }
  const clearWord = words.findLast((word) => lengthWords.has(word) && !ambiguous.has(word));
  if (clearWord !== undefined) return unitBySpelling.get(clearWord);
  return lengthWords.has(words.at(-1)!) ? 'some' : undefined;
}

/** Words that make something else of a length, as in "mm_per_inch" and "areaCm2". */
const makesOther: ReadonlySet<string> = new Set(['per', 'area', 'volume', 'speed']);

const lengthWords: ReadonlySet<string> = new Set(
  units.filter(({ kind }) => kind === length).flatMap(({ spellings }) => spellings.split(' ')),
);
