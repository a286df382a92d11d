/**
 * Tells which paths a pattern of a ".gitattributes" file matches; they are relative to the folder of that file.
 *
 * Patterns come from any repository that somebody opens. As regular expressions, some short ones run for minutes; this
 * takes at most one step for each pair of a token of the pattern and a character of the path.
 */
export function attributeMatcher(pattern: string, ignoreCase = false): (path: string) => boolean {
  const isAnchored = pattern.includes('/');
  const body = pattern.replace(/^\//, '');
  const found = Array.from(body.matchAll(tokenForm));
  const tokens = found.map((match) => tokenOf(match, ignoreCase));
  const mayMatch = plainEndsMatcher(found, ignoreCase);
  return (path) => {
    const subject = isAnchored ? path : path.slice(path.lastIndexOf('/') + 1);
    if (!mayMatch(subject)) return false;
    const text = Array.from(subject);
    // Whether the tokens read so far match the text up to each of its positions.
    let matched = new Uint8Array(text.length + 1);
    matched[0] = 1;
    for (const token of tokens) {
      matched =
        typeof token === 'string' ? extend(matched, text, token) : advance(matched, text, token);
      if (!matched.includes(1)) return false;
    }
    return matched[text.length] === 1;
  };
}

/** Two stars are special as a whole segment only. A set ends at the first bracket that isn't its first member. */
const tokenForm =
  /(?<rest>(?<![^/])\*\*$)|(?<folders>(?<![^/])\*\*\/)|(?<run>\*)|(?<any>\?)|\\(?<escaped>[^])|\[(?<set>[^][^\]]*)\]|[^]/gu;

/**
 * Compares the plain characters that a pattern begins and ends with. A project can have hundreds of patterns and thousands of
 * files, and nearly no pair of them needs more than this.
 */
function plainEndsMatcher(
  tokens: readonly RegExpExecArray[],
  ignoreCase: boolean,
): (text: string) => boolean {
  const characters = tokens.map(plainCharacterOf);
  const isSpecial = (character: string | undefined) => character === undefined;
  const first = characters.findIndex(isSpecial);
  const begin = (first < 0 ? characters : characters.slice(0, first)).join('');
  const end = characters.slice(characters.findLastIndex(isSpecial) + 1).join('');
  if (!ignoreCase) return (text) => text.startsWith(begin) && text.endsWith(end);
  // "toLowerCase" would change a Greek "Σ" by its place in the word.
  const beginForm = new RegExp(`^${RegExp.escape(begin)}`, 'iu');
  const endForm = new RegExp(`${RegExp.escape(end)}$`, 'iu');
  return (text) => beginForm.test(text) && endForm.test(text);
}

/** The character that the token stands for, if it is a single one. */
function plainCharacterOf([token, ...groups]: RegExpExecArray): string | undefined {
  const [, , , , escaped] = groups;
  return escaped ?? (groups.every((group) => group === undefined) ? token : undefined);
}

/** "run" stays within a folder, "rest" doesn't, and "folders" stands for any number of whole ones. */
type Run = 'run' | 'rest' | 'folders';

/** Whether a token that stands for one character matches this one. */
type Single = (character: string) => boolean;

function tokenOf([token, ...groups]: RegExpExecArray, ignoreCase: boolean): Run | Single {
  const [rest, folders, run, any, escaped, set] = groups;
  if (rest) return 'rest';
  if (folders) return 'folders';
  if (run) return 'run';
  if (any) return (character) => character !== '/';
  const isNegated = set !== undefined && /^[!^]/.test(set);
  const ranges =
    set === undefined ? [[escaped ?? token]] : rangesOf(isNegated ? set.slice(1) : set);
  const holds = (character: string) =>
    ranges.some(([first, last = first]) => isBetween(character, first!, last!));
  const fits: Single = ignoreCase
    ? (character) => holds(character.toLowerCase()) || holds(character.toUpperCase())
    : holds;
  return isNegated ? (character) => character !== '/' && !fits(character) : fits;
}

function rangesOf(members: string): string[][] {
  return Array.from(members.matchAll(/([^])-([^])|[^]/gu), ([one, first, last]) =>
    first === undefined ? [one] : [first, last!],
  );
}

function isBetween(character: string, first: string, last: string): boolean {
  const code = character.codePointAt(0)!;
  return code >= first.codePointAt(0)! && code <= last.codePointAt(0)!;
}

function advance(matched: Uint8Array, text: readonly string[], fits: Single) {
  const next = new Uint8Array(matched.length);
  for (const [index, character] of text.entries()) {
    if (matched[index] === 1 && fits(character)) next[index + 1] = 1;
  }
  return next;
}

/** Lets each match go on over what the token stands for; nothing is always a part of that. */
function extend(matched: Uint8Array, text: readonly string[], run: Run) {
  const next = new Uint8Array(matched);
  let isRunning = false;
  for (const [index, character] of text.entries()) {
    isRunning ||= matched[index] === 1;
    if (run === 'run' && character === '/') isRunning = false;
    if (isRunning && (run !== 'folders' || character === '/')) next[index + 1] = 1;
  }
  return next;
}
