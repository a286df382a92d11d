import { seemsBinary } from '@zorlen/filesystem/client';
import { applyHunks, changesBeside, diffHunks, splitLines, type LineHunk } from './lines.ts';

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
 * in which only values differ become changes of their own. A new line goes with the one above it.
 */
function lineByLine(
  base: readonly string[],
  kept: readonly LineHunk[],
  others: readonly LineHunk[],
): LineHunk[] {
  const keptText = kept.flatMap(({ replacement }) => replacement).join('');
  return others.flatMap((hunk) => {
    const { start, end, replacement } = hunk;
    const before = base.slice(start, end).map(nameOfValue);
    const after = replacement.map(nameOfValue);
    if (before.length < 2 || [...before, ...after].includes(undefined)) return [hunk];
    if (new Set(after).size < after.length) return [hunk]; // as a list of holes, each for an “M3”
    const isInBoth = (name = '') => !before.includes(name) && keptText.includes(name);
    if (after.some(isInBoth)) return [hunk]; // it would stand there twice
    let last = -1;
    const places = before.map((name) => (last = after.indexOf(name, last + 1)));
    if (places.includes(-1)) return [hunk];
    return places.map((place, index) => ({
      start: start + index,
      end: start + index + 1,
      replacement: replacement.slice(index === 0 ? 0 : place, places[index + 1]),
    }));
  });
}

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
