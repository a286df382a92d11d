import { toldUnit, type ToldUnit } from '@zorlen/units';

export interface UnitsInComments {
  /** By the names of parameters. */
  readonly fields: ReadonlyMap<string, ToldUnit>;
  /** That of all lengths, where a comment above the parameters tells it. */
  readonly all: ToldUnit | undefined;
}

/**
 * The units that comments tell: behind a value, above it, above several values at once, or for the whole file. A name
 * that stands for numbers in different units has none.
 */
export function unitsInComments(
  { code, notes }: NotesApart,
  names: ReadonlySet<string>,
): UnitsInComments {
  const fields = new Map<string, Set<ToldUnit>>();
  const note = (name: string, unit: ToldUnit | undefined) => {
    if (unit) fields.set(name, (fields.get(name) ?? new Set()).add(unit));
  };
  let all: ToldUnit | undefined;
  let hasParameters = false;
  /** The comment that ends right above a line. */
  let above: string[] = [];
  /** What all values are in until the next empty line, or the next heading of JSCAD's. */
  let ofParagraph: ToldUnit | undefined;
  let ofGroup: ToldUnit | undefined;

  for (const [row, line] of code.entries()) {
    const comment = notes[row]!;
    if (line.trim() === '' && comment.trim() !== '') {
      const text = textOf(comment);
      const [, name = '', rest = ''] = aboutParameter.exec(text) ?? [];
      if (names.has(name)) note(name, toldUnit(rest));
      above.push(text);
      continue;
    }
    const values = valuesIn(line, names);
    const [first] = values;
    // What stands within other functions is about these.
    const isOutside = first !== undefined || !/^\s/.test(line);
    const isAboutLine = first !== undefined || !beginsFile.test(line);
    if (!hasParameters && isOutside) all ??= unitOfMany(above, isAboutLine ? everything : several);
    if (groupHeading.test(line)) ofGroup = toldUnit(captionIn.exec(line)?.[1] ?? '');
    if (!first) {
      ofParagraph = undefined;
      const unit = opensParameters.test(line) ? unitBehind(comment) : undefined;
      if (unit?.kind === 'length') all ??= unit;
    } else {
      const headings = above.filter((text) => !isAbout(text, first.name));
      if (above.length > 0) ofParagraph = unitOfMany(headings, several);
      const ofLine =
        unitBehind(comment.slice(values.at(-1)!.index)) ??
        toldUnit(above.findLast(Boolean) ?? '') ??
        ofParagraph ??
        ofGroup;
      for (const [order, { name, index }] of values.entries()) {
        note(name, unitBehind(comment.slice(index, values[order + 1]?.index)) ?? ofLine);
      }
      hasParameters = true;
    }
    above = [];
  }
  const clear = Array.from(fields).filter(([, { size }]) => size === 1);
  return { fields: new Map(clear.map(([name, [unit]]) => [name, unit!])), all };
}

export type NotesApart = Readonly<Record<'code' | 'notes', readonly string[]>>;

/** The lines of a source without its comments, and those of its comments alone, each at its place. */
export function withNotesApart(source: string, isPython: boolean): NotesApart {
  let code = '';
  let notes = '';
  let end = 0;
  const blank = (text: string) => text.replace(/[^\n]/g, ' ');
  for (const { 0: token, 1: comment, index } of source.matchAll(isPython ? pythonTokens : tokens)) {
    if (comment === undefined) continue; // a text, which may look like one
    const before = source.slice(end, index);
    code += before + blank(token);
    notes += blank(before) + token;
    end = index + token.length;
  }
  code += source.slice(end);
  notes += blank(source.slice(end));
  return { code: code.split('\n'), notes: notes.split('\n') };
}

// What has no end goes on to that of its line or of the file: it isn't looked for again and again.
const texts = String.raw`"(?:\\.|[^"\\\n])*"?|'(?:\\.|[^'\\\n])*'?`;
const tokens = new RegExp(String.raw`(\/\*[^]*?(?:\*\/|$)|\/\/.*)|${texts}`, 'g');
const pythonTokens = new RegExp(
  String.raw`("""[^]*?(?:"""|$)|'''[^]*?(?:'''|$)|#.*)|${texts}`,
  'g',
);

/** The code around a note has become spaces, and there may be thousands. */
const textOf = (note: string) => note.replace(/\s+/g, ' ').replace(/^[\s/*#"']+|[\s/*"']+$/g, '');

/** "width: the outer one, in cm", "@param {number} width in cm" */
const aboutParameter = /^(?:[@:]param\s+(?:\{\w+\}\s+)?)?(\w+)\s*(?:\(.*?\))?[\s:–-]+(.+)/;

/** What encloses all parameters of a script */
const opensParameters = /\b(?:defaultParams|main)\b.*[({]\s*$/;

/** What may follow a comment on the whole file. One above a table or a function is about that. */
const beginsFile = new RegExp(
  String.raw`^\s*$|^(?:import|from|use|include)\b|\brequire\(|${opensParameters.source}`,
);

const groupHeading = /\btype:\s*["']group["']/;
const captionIn = /\bcaption:\s*["'](.+?)["']/;

interface Value {
  readonly name: string;
  readonly index: number;
}

/** Where a line gives parameters their values or types, as in "width = 3", "width: 3", "width: number" and "name: 'width'". */
function valuesIn(line: string, names: ReadonlySet<string>): Value[] {
  const found = Array.from(line.matchAll(value), ({ 1: key, 2: text, index }) => ({
    name: key ?? text!,
    index,
  }));
  return found.filter(({ name }) => names.has(name));
}

const value =
  /(?<![.\w$])["']?([a-z_$][\w$]*)["']?\??\s*[:=]\s*(?:(?:float|int|number|double)\b|[-+.\d[])|\bname:\s*["'](\w+)["']/gi;

/** OpenSCAD has the limits of a value in front, as in "[1:20] cm". */
function unitBehind(note: string): ToldUnit | undefined {
  const text = textOf(note.replace(/^[\s/]*\[[^\]:,\d]*[:,\d][^\]]*\]/, ''));
  return toldUnit(text, { isRemark: true });
}

/** "Outer width in cm" is about "outer_width" alone. */
function isAbout(text: string, name: string): boolean {
  const words = name.match(/\p{Lu}?\p{Ll}+|\p{Lu}+/gu) ?? [];
  return words.every((word) => text.toLowerCase().includes(word.toLowerCase()));
}

const everything = /\b(?:all|every\w*|units?)\b/i;
const several =
  /\b(?:all|every\w*|units?|both|sizes?|dimensions|lengths|measure\w*|numbers|values|parameters)\b|^(?:in\s+)?\w+:?$/i;

/** The unit of lengths that a heading tells, as "All lengths in cm, angles in degrees" does. */
function unitOfMany(heading: readonly string[], words: RegExp): ToldUnit | undefined {
  return heading
    .filter((text) => words.test(text))
    .flatMap((text) => [text, ...text.split(/[,;.]/)])
    .map((text) => toldUnit(text))
    .find((unit) => unit?.kind === 'length');
}
