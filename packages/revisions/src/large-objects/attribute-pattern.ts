/**
 * Tells which paths a pattern of a ".gitattributes" file matches; they are relative to the folder of that file.
 *
 * Patterns come from any repository that somebody opens. As regular expressions, some short ones run for minutes; this
 * takes at most one step for each pair of a token of the pattern and a character of the path.
 */
export function attributeMatcher(pattern: string, ignoreCase = false): (path: string) => boolean {
  const tokens = tokensOf(pattern.replace(/^\//, ''));
  const isAnchored = pattern.includes('/');
  return (path) => {
    const text = isAnchored ? path : path.slice(path.lastIndexOf('/') + 1);
    return matches(tokens, Array.from(text), ignoreCase);
  };
}

type Token =
  | { readonly type: 'one'; readonly fits: (character: string) => boolean }
  /** "*" stays within a folder; "**" doesn't; and "**" with a slash stands for any number of whole folders. */
  | { readonly type: 'run' | 'rest' | 'folders' };

function tokensOf(body: string): Token[] {
  const tokens: Token[] = [];
  let rest = body;
  while (rest !== '') {
    const [token, length] = nextToken(
      rest,
      rest.length === body.length || isAfterSlash(body, rest),
    );
    tokens.push(token);
    rest = rest.slice(length);
  }
  return tokens;
}

function isAfterSlash(body: string, rest: string): boolean {
  return body.at(-rest.length - 1) === '/';
}

function nextToken(rest: string, beginsSegment: boolean): [Token, number] {
  if (beginsSegment && rest === '**') return [{ type: 'rest' }, 2];
  if (beginsSegment && rest.startsWith('**/')) return [{ type: 'folders' }, 3];
  const character = rest[0];
  if (character === '*') return [{ type: 'run' }, 1];
  if (character === '?') return [one((given) => given !== '/'), 1];
  if (character === '\\' && rest.length > 1) return literal(rest.slice(1), 1);
  const setEnd = character === '[' ? rest.indexOf(']', 2) : -1;
  if (setEnd > 0) return [one(setOf(rest.slice(1, setEnd))), setEnd + 1];
  return literal(rest, 0);
}

function literal(rest: string, skipped: number): [Token, number] {
  const character = String.fromCodePoint(rest.codePointAt(0)!);
  return [one((given) => given === character), skipped + character.length];
}

function one(fits: (character: string) => boolean): Token {
  return { type: 'one', fits };
}

/** "a-z_" or, for all others but the slash, "!a-z_". */
function setOf(members: string): (character: string) => boolean {
  const isNegated = /^[!^]/.test(members);
  const characters = Array.from(isNegated ? members.slice(1) : members);
  const ranges: (readonly [string, string])[] = [];
  while (characters.length > 0) {
    const first = characters.shift()!;
    const isRange = characters[0] === '-' && characters.length > 1;
    ranges.push([first, isRange ? characters.splice(0, 2)[1]! : first]);
  }
  const holds = (given: string) => ranges.some(([first, last]) => isBetween(given, first, last));
  return isNegated ? (given) => given !== '/' && !holds(given) : holds;
}

function isBetween(character: string, first: string, last: string): boolean {
  const code = character.codePointAt(0)!;
  return code >= first.codePointAt(0)! && code <= last.codePointAt(0)!;
}

function matches(tokens: readonly Token[], text: readonly string[], ignoreCase: boolean): boolean {
  // Whether the tokens read so far match the text up to each of its positions.
  let matched = new Uint8Array(text.length + 1);
  matched[0] = 1;
  for (const token of tokens) {
    matched =
      token.type === 'one'
        ? advance(matched, text, token.fits, ignoreCase)
        : extend(matched, text, token.type);
    if (!matched.includes(1)) return false;
  }
  return matched[text.length] === 1;
}

function advance(
  matched: Uint8Array,
  text: readonly string[],
  fits: (character: string) => boolean,
  ignoreCase: boolean,
): Uint8Array<ArrayBuffer> {
  const next = new Uint8Array(matched.length);
  for (const [index, character] of text.entries()) {
    if (matched[index] === 0) continue;
    const isFit =
      fits(character) ||
      (ignoreCase && (fits(character.toLowerCase()) || fits(character.toUpperCase())));
    if (isFit) next[index + 1] = 1;
  }
  return next;
}

/** Lets each match go on over what the token stands for; nothing is always a part of that. */
function extend(
  matched: Uint8Array,
  text: readonly string[],
  type: 'run' | 'rest' | 'folders',
): Uint8Array<ArrayBuffer> {
  const next = new Uint8Array(matched);
  let isRunning = false;
  for (const [index, character] of text.entries()) {
    isRunning ||= matched[index] === 1;
    if (type === 'run' && character === '/') isRunning = false;
    if (isRunning && (type !== 'folders' || character === '/')) next[index + 1] = 1;
  }
  return next;
}
