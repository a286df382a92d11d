/**
 * Whether a glob matches the whole path. "*" and "?" stay within a segment, "**" doesn't, and "**" followed by
 * a slash stands for any number of whole folders; every other character is itself.
 *
 * Globs come from outside. As regular expressions, some short ones run for minutes; this takes at most one
 * step for each pair of a character of the pattern and one of the path.
 */
export function matchesGlob(path: string, pattern: string): boolean {
  const characters = Array.from(path);
  // Whether the part of the pattern read so far matches the path up to each of its positions.
  const matched = new Uint8Array(characters.length + 1);
  matched[0] = 1;
  for (const [token] of pattern.matchAll(/\*\*\/|\*\*|[^]/gu)) {
    if (isRun(token)) extend(matched, characters, token);
    else advance(matched, characters, token);
    if (!matched.includes(1)) return false;
  }
  return matched[characters.length] === 1;
}

type Run = '*' | '**' | '**/';

function isRun(token: string): token is Run {
  return token.startsWith('*');
}

/** Lets each match go on over what the run stands for; nothing is always a part of that. */
function extend(matched: Uint8Array, characters: readonly string[], run: Run): void {
  let isRunning = false;
  for (const [index, character] of characters.entries()) {
    isRunning ||= matched[index] === 1;
    if (run === '*' && character === '/') isRunning = false;
    if (isRunning && (run !== '**/' || character === '/')) matched[index + 1] = 1;
  }
}

/** Moves each match on by one character, or ends it. */
function advance(matched: Uint8Array, characters: readonly string[], token: string): void {
  for (let index = characters.length; index > 0; index -= 1) {
    const character = characters[index - 1];
    const fits = token === '?' ? character !== '/' : character === token;
    matched[index] = fits ? matched[index - 1]! : 0;
  }
  matched[0] = 0;
}
