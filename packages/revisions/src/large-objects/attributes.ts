// What a project's ".gitattributes" files say of its files, read as Git reads them.

import { KeptLast } from '@zorlen/core';
import { attributeMatcher } from './attribute-pattern.ts';

export const attributesFileName = '.gitattributes';

/** The text of each attributes file by its path. */
export type AttributesFiles = ReadonlyMap<string, string>;

export interface AttributesReading {
  readonly ignoreCase?: boolean;
}

export interface AttributeRule {
  readonly matches: (path: string) => boolean;
  readonly tokens: readonly string[];
}

type Macros = ReadonlyMap<string, readonly string[]>;

type Verdict = (path: string) => boolean | undefined;

/** Each save asks several times for every file, and the attributes are mostly those of the last one. */
const knownVerdicts = new KeptLast<string, Verdict>(8);

const fewLines = 30;

/** A simulation may go on naming new files for days. */
const maximumKnownPaths = 200_000;

/** True for files that go through Git LFS, false for those that are kept from it, nothing where no line says. */
export function largeObjectVerdict(
  files: AttributesFiles,
  reading: AttributesReading = {},
): Verdict {
  const asked = JSON.stringify([reading.ignoreCase === true, ...files]);
  const verdict = knownVerdicts.get(asked) ?? readVerdict(files, reading);
  knownVerdicts.set(asked, verdict);
  return verdict;
}

function readVerdict(files: AttributesFiles, reading: AttributesReading): Verdict {
  const stateOf = filterStateOf(files, reading);
  const verdict: Verdict = (path) => {
    const state = stateOf(path);
    return state === undefined ? undefined : state === '=lfs';
  };
  // Where there are few lines, looking a path up takes longer than comparing it with them.
  const lines = Array.from(files.values(), linesOf).flat();
  if (lines.length < fewLines) return verdict;
  const known = new KeptLast<string, boolean | undefined>(maximumKnownPaths);
  return (path) => {
    if (!known.has(path)) known.set(path, verdict(path));
    return known.get(path);
  };
}

/** How the attributes set `filter` for a path: "=" and its value, "set", "unset" or "unspecified". */
export function filterStateOf(
  files: AttributesFiles,
  reading?: AttributesReading,
): (path: string) => string | undefined {
  const statesOf = attributeStatesOf(['filter'], files, reading);
  return (path) => statesOf(path).get('filter');
}

/** How the attributes set some of them for a path, in the same words. Those that no line speaks of are left out. */
export function attributeStatesOf(
  names: readonly string[],
  files: AttributesFiles,
  { ignoreCase = false }: AttributesReading = {},
): (path: string) => ReadonlyMap<string, string> {
  const fold = (path: string) => (ignoreCase ? path.toLowerCase() : path);
  const macros = macrosOf(files.get(attributesFileName) ?? '');
  // The deepest file decides, and in it the last line.
  const levels = Array.from(files, ([path, text]) => ({
    folder: path.slice(0, -attributesFileName.length),
    rules: filterRules(text, macros, { ignoreCase }, names).toReversed(),
  }))
    .filter(({ rules }) => rules.length > 0)
    .toReversed()
    .toSorted((one, other) => depthOf(other.folder) - depthOf(one.folder));
  if (levels.length === 0) return () => new Map();

  return (path) => {
    const states = new Map<string, string>();
    for (const { folder, rules } of levels) {
      if (!fold(path).startsWith(fold(folder))) continue;
      const inFolder = path.slice(folder.length);
      for (const { matches, tokens } of rules) {
        if (!matches(inFolder)) continue;
        fillAttributes(states, tokens, macros);
        if (names.every((name) => states.has(name))) return states;
      }
    }
    return states;
  };
}

function depthOf(folder: string): number {
  return folder.split('/').length;
}

/** The macros that "[attr]" lines define. Git knows only those of the root's file. */
function macrosOf(text: string): Macros {
  const macros = new Map<string, readonly string[]>([['binary', ['-diff', '-merge', '-text']]]);
  for (const line of linesOf(text)) {
    if (!line.startsWith('[attr]')) continue;
    const [name, ...tokens] = line.slice('[attr]'.length).split(/\s+/).filter(Boolean);
    if (name) macros.set(name, tokens);
  }
  return macros;
}

/** The lines of one file that can say something of `filter` or other attributes, in their order. */
export function filterRules(
  text: string,
  macros: Macros,
  { ignoreCase = false }: AttributesReading = {},
  names: readonly string[] = ['filter'],
): AttributeRule[] {
  const reaching = macrosAbout(names, macros);
  const rules: AttributeRule[] = [];
  for (const line of linesOf(text)) {
    if (/^(?:$|#|!|\[attr\])/.test(line)) continue;
    const [pattern, rest] = splitPattern(line);
    const tokens = rest.split(/\s+/).filter(Boolean);
    const isWanted = tokens.some((token) => reaching.has(tokenState(token).name));
    // A pattern for a folder says nothing of the files in it.
    if (isWanted && pattern !== '' && !pattern.endsWith('/')) {
      rules.push({ matches: attributeMatcher(pattern, ignoreCase), tokens });
    }
  }
  return rules;
}

function linesOf(text: string): string[] {
  return text.split(/\r?\n/).map((line) => line.trim());
}

function splitPattern(line: string): [string, string] {
  const quoted = /^"((?:[^"\\]|\\.)*)"(.*)$/.exec(line);
  if (quoted) return [quoted[1]!.replaceAll(/\\(.)/g, '$1'), quoted[2]!];
  const [pattern] = line.split(/\s/, 1) as [string];
  return [pattern, line.slice(pattern.length)];
}

/** The attributes, and the macros that say something of them, by themselves or through others. */
function macrosAbout(names: readonly string[], macros: Macros): Set<string> {
  const reaching = new Set(names);
  let before: number;
  do {
    before = reaching.size;
    for (const [name, tokens] of macros) {
      if (tokens.some((token) => reaching.has(tokenState(token).name))) reaching.add(name);
    }
  } while (reaching.size > before);
  return reaching;
}

export function tokenState(token: string): { readonly name: string; readonly state: string } {
  if (token.startsWith('-')) return { name: token.slice(1), state: 'unset' };
  if (token.startsWith('!')) return { name: token.slice(1), state: 'unspecified' };
  const equals = token.indexOf('=');
  return equals < 0
    ? { name: token, state: 'set' }
    : { name: token.slice(0, equals), state: token.slice(equals) };
}

/** Notes what a line says where nothing before has said it. Within the line, the last word counts. */
function fillAttributes(
  states: Map<string, string>,
  tokens: readonly string[],
  macros: Macros,
): void {
  for (const token of tokens.toReversed()) {
    const { name, state } = tokenState(token);
    if (states.has(name)) continue;
    states.set(name, state);
    if (state === 'set') fillAttributes(states, macros.get(name) ?? [], macros);
  }
}
