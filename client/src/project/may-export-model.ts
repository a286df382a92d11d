import { drawsCircuit, makesShapes, runsAsModel } from '@zorlen/desktop-runtime/model-scripts';

const commentOrText = /(?<!\\)\/\*|\/\/|["'`]/g;
/** What ends a comment or a text that begins so, or is skipped in it. */
const ends: Readonly<Record<string, RegExp>> = {
  '/*': /\*\//g,
  '//': /(?=[\n\r\u2028\u2029])/g,
  '"': /\\[^]|"|(?=\n)/g,
  "'": /\\[^]|'|(?=\n)/g,
  '`': /\\[^]|`/g,
};
/** A record as the default only helps. In `module.exports`, it may name the function, or take it over from another one. */
const modelExport =
  /\bmain\b|\bdefault\b(?!\s*[:{])|\bmodule\.exports\s*=\s*(?:[^\s{]|\{[^()=;]*(?:\.\.\.|\bdefault\s*:))|\bexport\s*[*=]/;
/** Short texts are left out, too, since Python never exports by them. */
const pythonComment = /("""|''')[^]*?\1|"[^"\n]{0,200}"|'[^'\n]{0,200}'|#.*/g;
/** All solids in KCL begin so, or come from another file. */
const kclSolid = /\b(?:startSketch\w*|startProfile\w*|sketch|import|gear::\w+)\b/;

/**
 * Tells files that only help models from those that may be one: scripts export their function by the name "main" or as the
 * default, and Python ones may do without one. Undefined while an OpenSCAD file has a mistake.
 */
export function mayExportModel(script: string, path = ''): boolean | undefined {
  if (/\.scad$/i.test(path)) return makesShapes(script);
  if (/\.kcl$/i.test(path)) return kclSolid.test(withoutRemarks(script));
  if (/\.[jt]sx$/i.test(path)) return drawsCircuit(script);
  if (/\.py$/i.test(path)) {
    const code = script.replaceAll(pythonComment, '');
    return /\bmain\b|^result\s*=/m.test(code) || runsAsModel(script);
  }
  return modelExport.test(withoutRemarks(script));
}

/**
 * Leaves out comments, and texts for people. Texts in quotes may hold megabytes of data, so each is searched for its end: an
 * expression for a whole text runs out of stack once V8 has too many in memory to optimize further ones.
 */
function withoutRemarks(script: string): string {
  let code = '';
  let begin = 0;
  for (;;) {
    const found = findFrom(commentOrText, script, begin);
    if (!found) return code + script.slice(begin);
    const [mark] = found;
    const end = endOf(mark, script, found.index + mark.length);
    const isRemark = mark.startsWith('/') || isForPeople(script.slice(found.index, end));
    code += script.slice(begin, isRemark ? found.index : end);
    begin = end;
  }
}

/**
 * Such as 'the main plate'. A single word may name an export, as in `exports['main']`, and what looks like code may be some:
 * the quote in `/'/` begins no text.
 */
function isForPeople(text: string): boolean {
  return text.includes(' ') && !/[=;(){}]/.test(text);
}

function endOf(mark: string, script: string, from: number): number {
  for (let end = from; ;) {
    const found = findFrom(ends[mark]!, script, end);
    if (!found) return script.length;
    end = found.index + found[0].length;
    if (!found[0].startsWith('\\')) return end; // what a backslash escapes ends nothing
  }
}

function findFrom(expression: RegExp, text: string, from: number): RegExpExecArray | null {
  expression.lastIndex = from;
  return expression.exec(text);
}
