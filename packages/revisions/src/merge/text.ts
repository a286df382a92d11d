import { seemsBinary } from '@zorlen/filesystem/client';
import {
  applyHunks,
  changesBeside,
  diffHunks,
  hunksOverlap,
  splitLines,
  type LineHunk,
} from './lines.ts';

/** The side whose change counts where both sides changed the same. Without one, that is a conflict. */
export type Preference = 'ours' | 'theirs';

export type TextMerge =
  | { readonly status: 'merged'; readonly text: string }
  | {
      readonly status: 'conflicted';
      /** "analysis-limit": the texts are too long to be compared. */
      readonly reason: 'overlap' | 'analysis-limit';
    };

const strictText = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** The text of a file, which gives the same bytes again. Nothing for any other encoding than UTF-8. */
export function decodeText(content: Uint8Array): string | undefined {
  if (seemsBinary(content)) return undefined;
  try {
    return strictText.decode(content);
  } catch {
    return undefined;
  }
}

export interface TextSides {
  readonly base: string;
  readonly ours: string;
  readonly theirs: string;
}

/** For longer ones, the lists of their lines would take gigabytes. */
const longestText = 4 * 1024 * 1024; // UTF-16 code units

export function mergeText(texts: TextSides, prefer?: Preference): TextMerge {
  if (Object.values(texts).some((text: string) => text.length > longestText)) {
    return { status: 'conflicted', reason: 'analysis-limit' };
  }
  const base = splitLines(texts.base);
  const ours = diffHunks(base, splitLines(texts.ours));
  const theirs = ours && diffHunks(base, splitLines(texts.theirs));
  if (!ours || !theirs) return { status: 'conflicted', reason: 'analysis-limit' };
  const [kept, others] = prefer === 'theirs' ? [theirs, ours] : [ours, theirs];
  const { free, colliding } = changesBeside(
    base,
    kept,
    prefer ? lineByLine(base, kept, others) : others,
  );
  if (!prefer && colliding.length > 0) return { status: 'conflicted', reason: 'overlap' };
  return { status: 'merged', text: applyHunks(base, [...kept, ...free]).join('') };
}

/**
 * Sizes mostly stand line below line, and whoever decides about one hasn't decided about the next. So the lines of a block
 * in which only values differ become changes of their own, also where some are gone. A new line goes with the one above it.
 */
export function lineByLine(
  base: readonly string[],
  kept: readonly LineHunk[],
  others: readonly LineHunk[],
): LineHunk[] {
  const keptText = kept.flatMap(({ replacement }) => replacement).join('');
  return others.flatMap((hunk) => {
    const { start, replacement } = hunk;
    const before = valuesIn(base.slice(start, hunk.end));
    const after = valuesIn(replacement);
    if (!before || !after || before.length < 2) return [hunk];
    const names = new Set(before.map(({ name }) => name));
    if (new Set(after.map(({ name }) => name)).size < after.length) return [hunk]; // as a list of holes, each for an “M3”
    if (after.some(({ name }) => !names.has(name) && keptText.includes(name))) return [hunk]; // it would stand there twice
    const places = placesIn(after, before);
    const found = places.filter((place) => place !== undefined);
    if (found.length < before.length) {
      const isReplaced = found.length === 0 || found.length < after.length; // a new line may be there for one that is gone
      const hasOtherEnds = places.some(
        (place, index) => place && place.endsInComma !== before[index]!.endsInComma,
      );
      // What collides elsewhere stays as it was. It may use what is gone here, or have taken it there.
      const staying = others
        .filter((one) => one !== hunk && kept.some((own) => hunksOverlap(own, one)))
        .flatMap((one) => [...base.slice(one.start, one.end), ...one.replacement]);
      const used = new Set(wordsOf(keptText + staying.join('')));
      const isMissed = before.some(({ name, end }, index) => {
        const line = start + end - 1;
        const isOurs = kept.some((one) => one.start <= line && line < one.end);
        return !places[index] && !isOurs && used.has(wordsOf(name).at(-1)!);
      });
      if (isReplaced || hasOtherEnds || isMissed) return [hunk];
    }
    return before.map((value, index) => {
      const from = index === 0 ? 0 : places[index]?.start;
      const next = places.slice(index + 1).find((place) => place !== undefined);
      return {
        start: start + value.start,
        end: start + value.end,
        replacement: places[index] ? replacement.slice(from, next?.start) : [],
      };
    });
  });
}

interface ValueLines {
  readonly name: string;
  readonly start: number;
  readonly end: number;
  readonly endsInComma: boolean;
}

/** The lines of each value with the comments above it, which say what it is. Nothing where there is code. */
function valuesIn(lines: readonly string[]): ValueLines[] | undefined {
  const values: ValueLines[] = [];
  let start = 0;
  for (const [index, line] of lines.entries()) {
    const isLast = index === lines.length - 1;
    const isComment = isRemark.test(line);
    if (isComment && !isLast) continue;
    const name = isComment ? '\0' : nameOfValue(line);
    if (name === undefined) return undefined;
    values.push({ name, start, end: index + 1, endsInComma: endsInComma(line) });
    start = index + 1;
  }
  return values;
}

/** Where each value stands in the list, in the same order. */
function placesIn(
  list: readonly ValueLines[],
  values: readonly ValueLines[],
): (ValueLines | undefined)[] {
  const names = list.map(({ name }) => name);
  let next = 0;
  return values.map(({ name }) => {
    const place = names.indexOf(name, next);
    if (place === -1) return undefined;
    next = place + 1;
    return list[place];
  });
}

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}_$]+/gu) ?? [];

const endsInComma = (line: string) => /,\s*(?:(?:\/\/|#)[^]*)?$/.test(line);

const isRemark = /^\s*(?:(?:\/\/|#\s)[^]*)?$/; // "#cube(5)" is a line of code

/**
 * That of a line such as `wall = 2; // mm`, `wall: 2,` or `slider('wall', 2, 1, 4),`. Lines of code have none: they make sense
 * only together.
 */
function nameOfValue(line: string): string | undefined {
  return (valueLine.exec(line)?.[1] ?? definitionLine.exec(line)?.[1])?.trim();
}

const value = /[-+]?\.?\d[\w.]*|true|false|"[^"]*"|'[^']*'|\[[-+\d.,\s]*\]/.source;
const valueLine = new RegExp(
  `^([\\p{L}\\p{N}\\s_$"'.-]+)(?::\\s*\\w+\\s*(?==))?[=:]\\s*(?:${value})[\\s;,]*(?:(?://|#)[^]*)?$`,
  'iu',
);
/**
 * One of a list, such as the parameters of a script. The last one may stand without a comma, but a call without one is a line
 * of code.
 */
const definitionLine =
  /^\s*(?:\{\s*name:\s*(?=.*\},?\s*(?:\/\/|$))|\w+\((?=[^()[\]{}]*\),\s*(?:\/\/|$)))("[^"]+"|'[^']+')/;
