import { createModelWarning } from '@zorlen/opencascade';
import { createModelIssue, type ModelModule } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';

const changes = 'cut|fuse|intersect|fillet|chamfer|shell';
/** Without `clone()`, these use solids up, which is told elsewhere, and a model's own pens are moved by them. */
const moves = 'translate|rotate|mirror|scale';

// Bundles have neither comments nor layout, so what stands before a call tells whether anybody takes its result.
const statementStart = String.raw`[;)}]|(?<!\$)\{|\belse `;
const loopStart = String.raw`\.forEach\((?:[\p{ID_Continue}$]+|\([^()]*\))=>`;
const part = String.raw`(?!return\b)(?<name>[\p{ID_Continue}$]+)(?<path>(?:\.[\p{ID_Continue}$]+|\[[^[\]]*\])*)`;
const call = String.raw`(?<call>\.(?<change>${changes})|\.clone\(\)\.(?:${changes}|${moves}))\(`;
const unusedResults = new RegExp(`(?<=${statementStart}|${loopStart})${part}${call}`, 'gu');
/** As in `return box, lid`, which gives the last one alone. Only texts have a space behind their commas. */
const droppedShapes = /\breturn (?<name>[\p{ID_Continue}$]+),(?! )/gu;
const furtherCall = new RegExp(String.raw`^\.(?:${changes}|${moves})\(`);

/** Warns of `plate.cut(hole);`, which makes no hole here, though it does in many CAD programs. */
export function warnOfUnusedResults(model: ModelModule): readonly KernelIssue[] {
  const { code } = model;
  const unused = code.matchAll(unusedResults).flatMap(({ 0: found, index, groups }) => {
    const { name, path, call, change } = groups as Readonly<Record<string, string>>;
    if (change && definesFunction(code, change)) return [];
    if (isRead(code, index + found.length)) return [];
    return warnAt(model, index, name!, (known) => {
      const part = `${known}${path}`;
      const result = `${part}${call}(…)`;
      return `${result} changes nothing by itself: it gives a new shape. Write "const result = ${result}", and go on with that, or in a loop "${part} = ${result}".`;
    });
  });
  const dropped = code.matchAll(droppedShapes).flatMap(({ index, groups }) => {
    const name = groups!['name']!;
    return warnAt(
      model,
      index + 'return '.length,
      name,
      (known) =>
        `"return ${known}, …" gives only what stands last. To return several shapes, write "return [${known}, …]".`,
    );
  });
  return [...unused, ...dropped];
}

function warnAt(
  { code, sourceMap, entryUrl }: ModelModule,
  index: number,
  name: string,
  describe: (name: string) => string,
): readonly KernelIssue[] {
  const lines = code.slice(0, index).split('\n');
  const place = new Error();
  place.stack = `at ${name} (${entryUrl}:${lines.length}:${lines.at(-1)!.length + 1})`;
  const { location, stackFrames } = createModelIssue(place, { kernelId, sourceMap, entryUrl });
  if (!location) return []; // a package does it
  const message = describe(stackFrames![0]!.functionName!); // the bundler may have renamed it
  return [{ ...createModelWarning(kernelId, message), location }];
}

/** Whether the model reads something of what a call gives, as in `plate.cut(hole).solids.forEach(…)`. */
function isRead(code: string, argumentsStart: number): boolean {
  let end = argumentsStart;
  for (let depth = 1; depth > 0 && end < code.length; end += 1) {
    if (code[end] === '(') depth += 1;
    else if (code[end] === ')') depth -= 1;
  }
  const rest = code.slice(end);
  const further = furtherCall.exec(rest);
  return further ? isRead(code, end + further[0].length) : /^[.[?]/.test(rest);
}

/** A class of the model's own may have a `cut` that changes its object. */
function definesFunction(code: string, name: string): boolean {
  return new RegExp(
    String.raw`(?<!\.)\b${name}\(|\b${name}[:=](?:async\b ?)?(?:function\b|[\w$]+=>|\([^;]*?\)=>)`,
  ).test(code);
}
