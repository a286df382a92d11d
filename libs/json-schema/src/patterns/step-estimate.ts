// How long a backtracking search can take, told from the expression alone.
//
// Trouble comes from choices: where a repetition may go on or end, or several branches may match, the
// engine tries one way and comes back for the others when the rest fails. A choice is harmless when the
// next character decides it, as in "[a-z]+(-[a-z]+)*": all ways but one fail at once. Where it doesn't,
// as in "(a+)+", the ways multiply with every character. The estimate counts them.

import { compileExpression } from './expression.ts';

/** At most how many steps a search for the expression takes, for texts of a given length. */
export function createStepEstimate(source: string): (textLength: number) => number {
  const whole = parseExpression(source);
  const isAnchored = source.startsWith('^') && whole.kind !== 'branches';
  const estimates = new Map<number, number>();
  return (textLength) => {
    const length = 2 ** Math.ceil(Math.log2(textLength + 1)); // a few lengths stand for all
    let estimate = estimates.get(length);
    if (estimate === undefined) {
      const { steps } = effortOf(whole, NO_CHARACTERS, length);
      estimate = isAnchored ? steps + length : steps * length; // else it starts anew at every character
      estimates.set(length, estimate);
    }
    return estimate;
  };
}

/** ASCII characters by their bit, and all others together in the last one. */
type CharacterSet = bigint;
const NO_CHARACTERS = 0n;
const OTHER_CHARACTERS = 1n << 128n;
const ALL_CHARACTERS = (OTHER_CHARACTERS << 1n) - 1n;

type Part = {
  /** The characters that it can begin with. */
  readonly first: CharacterSet;
  readonly canBeEmpty: boolean;
} & (
  | { readonly kind: 'character' }
  | { readonly kind: 'sequence'; readonly parts: readonly Part[] }
  | { readonly kind: 'branches'; readonly branches: readonly Part[] }
  | {
      readonly kind: 'repetition';
      readonly part: Part;
      readonly least: number;
      readonly most: number;
    }
  | { readonly kind: 'lookahead'; readonly part: Part }
  | { readonly kind: 'unknown' }
);

interface Effort {
  /** The steps within a part, on all its ways together. */
  readonly steps: number;
  /** In how many ways it can match: what follows is tried after each. */
  readonly ways: number;
}

/** `follow` has the characters that can come after the part. */
function effortOf(part: Part, follow: CharacterSet, length: number): Effort {
  switch (part.kind) {
    case 'character':
      return { steps: 1, ways: 1 };
    case 'sequence':
      return sequenceEffort(part.parts, follow, length);
    case 'branches':
      return branchesEffort(part.branches, follow, length);
    case 'repetition':
      return repetitionEffort(part, follow, length);
    case 'lookahead': // once it has matched, the engine doesn't come back into it
      return { steps: effortOf(part.part, NO_CHARACTERS, length).steps, ways: 1 };
    case 'unknown':
      return { steps: Infinity, ways: Infinity };
  }
}

function sequenceEffort(parts: readonly Part[], follow: CharacterSet, length: number): Effort {
  let rest: Effort = { steps: 1, ways: 1 };
  let next = follow;
  for (const part of parts.toReversed()) {
    const { steps, ways } = effortOf(part, next, length);
    rest = { steps: steps + ways * rest.steps, ways: ways * rest.ways };
    next = part.canBeEmpty ? part.first | next : part.first;
  }
  return rest;
}

function branchesEffort(branches: readonly Part[], follow: CharacterSet, length: number): Effort {
  const efforts = branches.map((branch) => effortOf(branch, follow, length));
  const ways = efforts.map((effort) => effort.ways);
  let met = NO_CHARACTERS;
  let isDecided = true; // by the next character
  for (const branch of branches) {
    const first = branch.canBeEmpty ? branch.first | follow : branch.first;
    isDecided &&= (met & first) === NO_CHARACTERS;
    met |= first;
  }
  return {
    steps: efforts.reduce((sum, effort) => sum + effort.steps, branches.length),
    ways: isDecided ? Math.max(...ways) : ways.reduce((sum, count) => sum + count),
  };
}

function repetitionEffort(
  { part, least, most }: Extract<Part, { kind: 'repetition' }>,
  follow: CharacterSet,
  length: number,
): Effort {
  const { steps, ways } = effortOf(part, part.first | follow, length);
  const rounds = Math.min(most, part.canBeEmpty ? Math.max(length, least) : length);
  const isDecided = !part.canBeEmpty && (part.first & follow) === NO_CHARACTERS;
  const waysOfAllRounds = sumOfPowers(ways, rounds);
  return {
    steps: (steps + 1) * waysOfAllRounds,
    ways: ways === 1 && (isDecided || least === most) ? 1 : waysOfAllRounds,
  };
}

/** 1 + base + base² + ... */
function sumOfPowers(base: number, highest: number): number {
  if (base === 1) return highest + 1;
  return base === Infinity ? Infinity : (base ** (highest + 1) - 1) / (base - 1);
}

/** An escape, a class, the opening of a group, a quantifier, or any other character. */
const tokens =
  /\\(?:[pu]\{[^}]*\}|u[\da-f]{4}|x[\da-f]{2}|c[a-z]|k<[^>]*>|[1-9]\d*|[^])|\[(?:\\[^]|[^\]\\])*\]|\(\?(?:<?[=!]|<[^>]*>|[a-z-]*:)|(?:[*+?]|\{\d+(?:,\d*)?\})\??|[^]/giu;

interface Group {
  readonly opening: string;
  readonly outer?: Group;
  readonly branches: Part[][];
}

const MAX_GROUP_DEPTH = 100;
const unknown: Part = { kind: 'unknown', first: ALL_CHARACTERS, canBeEmpty: true };
const nothing: Part = { kind: 'sequence', parts: [], first: NO_CHARACTERS, canBeEmpty: true };

/** Reads an expression that is known to be sound. */
function parseExpression(source: string): Part {
  const sets = new Map<string, CharacterSet>();
  let group: Group = { opening: '(', branches: [[]] };
  let depth = 0;
  for (const [token] of source.matchAll(tokens)) {
    const parts = group.branches.at(-1) ?? [];
    const last = parts.at(-1);
    if (token.startsWith('(')) {
      group = { opening: token, outer: group, branches: [[]] };
      depth += 1;
      if (depth > MAX_GROUP_DEPTH) return unknown;
    } else if (token === ')' && group.outer !== undefined) {
      const part = partOfGroup(group);
      group = group.outer;
      group.branches.at(-1)?.push(part);
      depth -= 1;
    } else if (token === '|') {
      group.branches.push([]);
    } else if (last !== undefined && /^(?:[*+?]|\{\d)/.test(token)) {
      parts[parts.length - 1] = repetitionOf(last, token);
    } else {
      parts.push(partOfToken(token, sets));
    }
  }
  return partOfGroup(group);
}

function partOfGroup({ opening, branches }: Group): Part {
  // Looking back, ignoring case and the like are rare enough to be guarded always.
  if (/^\(\?(?:<[=!]|[a-z-]+:)/.test(opening)) return unknown;
  const sequences = branches.map(sequenceOf);
  const [only = nothing] = sequences;
  const part: Part =
    sequences.length === 1
      ? only
      : {
          kind: 'branches',
          branches: sequences,
          first: sequences.reduce((union, { first }) => union | first, NO_CHARACTERS),
          canBeEmpty: sequences.some((sequence) => sequence.canBeEmpty),
        };
  const isLookahead = opening === '(?=' || opening === '(?!';
  // It takes nothing, but what it looks at may keep the engine busy before it fails.
  return isLookahead ? { kind: 'lookahead', part, first: part.first, canBeEmpty: true } : part;
}

function sequenceOf(parts: readonly Part[]): Part {
  const end = parts.findIndex((part) => !part.canBeEmpty);
  const openers = end === -1 ? parts : parts.slice(0, end + 1);
  const first = openers.reduce((union, part) => union | part.first, NO_CHARACTERS);
  return { kind: 'sequence', parts, first, canBeEmpty: end === -1 };
}

function repetitionOf(part: Part, quantifier: string): Part {
  const [least, most] = boundsOf(quantifier);
  const canBeEmpty = part.canBeEmpty || least === 0;
  return { kind: 'repetition', part, least, most, first: part.first, canBeEmpty };
}

function boundsOf(quantifier: string): [least: number, most: number] {
  if (quantifier.startsWith('*')) return [0, Infinity];
  if (quantifier.startsWith('+')) return [1, Infinity];
  if (quantifier.startsWith('?')) return [0, 1];
  const [, least = '', comma, most = ''] = /^\{(\d+)(,?)(\d*)/.exec(quantifier) ?? [];
  if (comma === '') return [Number(least), Number(least)];
  return [Number(least), most === '' ? Infinity : Number(most)];
}

function partOfToken(token: string, sets: Map<string, CharacterSet>): Part {
  if (['^', '$', String.raw`\b`, String.raw`\B`].includes(token)) return nothing;
  if (/^\\(?:k<|[1-9])/.test(token)) return unknown; // what a group has matched, again
  let first = sets.get(token);
  if (first === undefined) {
    first = charactersOf(token);
    sets.set(token, first);
  }
  return { kind: 'character', first, canBeEmpty: false };
}

/** A character or a class written in ASCII, without escapes that stand for more than that. */
const asciiOnly = /^(?:\\[dwtnr\W]|[ -~]|\[(?!\^)(?:\\[dwtnr\W]|[ -[\]-~])*\])$/;

function charactersOf(token: string): CharacterSet {
  const character = compileExpression(`^${token}$`);
  if (character === undefined) return ALL_CHARACTERS;
  const isAsciiOnly = token !== '.' && asciiOnly.test(token);
  let set = isAsciiOnly ? NO_CHARACTERS : OTHER_CHARACTERS;
  for (let code = 0; code < 128; code += 1) {
    if (character.test(String.fromCharCode(code))) set |= 1n << BigInt(code);
  }
  return set;
}
