import { drawsCircuit, runsAsModel } from '@zorlen/desktop-runtime/model-scripts';

// Texts in quotes are found and kept, since a "//" in them begins no comment. They may hold megabytes of data, for which
// V8 has no room if it takes them letter by letter.
const commentOrText =
  /("(?:\\.|[^"\\\n]+)*"?|'(?:\\.|[^'\\\n]+)*'?|`(?:\\[^]|[^`\\]+)*`?)|(?<!\\)\/\*[^]*?(?:\*\/|$)|\/\/.*/g;
/** A record as the default only helps. In `module.exports`, it may name the function, or take it over from another one. */
const modelExport =
  /\bmain\b|\bdefault\b(?!\s*[:{])|\bmodule\.exports\s*=\s*(?:[^\s{]|\{[^()=;]*(?:\.\.\.|\bdefault\s*:))|\bexport\s*[*=]/;
const pythonComment = /("""|''')[^]*?\1|#.*/g;

/**
 * Tells scripts that only help models from those that may be one: these export their function by the name "main" or
 * as the default, and Python ones may do without one.
 */
export function mayExportModel(script: string, path = ''): boolean {
  if (/\.[jt]sx$/i.test(path)) return drawsCircuit(script);
  if (/\.py$/i.test(path)) {
    const code = script.replaceAll(pythonComment, '');
    return /\bmain\b|^result\s*=/m.test(code) || runsAsModel(script);
  }
  return modelExport.test(script.replaceAll(commentOrText, '$1'));
}
