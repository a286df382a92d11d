// Folders whose files decide what other programs run. Whoever writes there gets out of the sandbox.

import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { qivPathPolicy } from '@zorlen/filesystem';

export const controlDirectoryNames = ['.git'] as const;

/** What a granted folder may hold of another project: its repository, and the person's approvals. */
export const projectControlPaths = ['.git', '.qiv/chats'] as const;

/** Folders that hold very many files, and no repositories that somebody works with. */
const unscannedNames: ReadonlySet<string> = new Set(['node_modules', '.venv', '__pycache__']);
const scanDepth = 6;
const scanLimit = 20_000; // entries; listing them takes about 0.1 s

export interface ControlPaths {
  readonly repositories: readonly string[];
  /** What other programs than Git obey. */
  readonly obeyed: readonly string[];
}

/** What decides below a folder what other programs run, as far as a bounded search finds it. */
export async function nestedControlPaths(root: string): Promise<ControlPaths> {
  const repositories: string[] = [];
  const obeyed: string[] = [];
  let seen = 0;
  let level = [root];
  for (let depth = 0; depth < scanDepth && level.length > 0 && seen < scanLimit; depth += 1) {
    const next: string[] = [];
    for (const folder of level) {
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
      seen += entries.length;
      for (const entry of entries) {
        const name = entry.name.toLowerCase();
        const path = join(folder, entry.name);
        if ((controlDirectoryNames as readonly string[]).includes(name)) {
          repositories.push(path);
          continue;
        }
        if (qivPathPolicy.classify(name).consequence !== undefined) obeyed.push(path);
        if (entry.isDirectory() && !unscannedNames.has(name) && name !== '.qiv') next.push(path);
      }
    }
    level = next;
  }
  return { repositories, obeyed };
}

/** Other spellings that some disks take for the same letters. */
const foldings: readonly (readonly [ascii: string, other: string])[] = [
  ['ss', 'ß'],
  ['ff', 'ﬀ'],
  ['fi', 'ﬁ'],
  ['fl', 'ﬂ'],
  ['st', 'ﬆ'],
  ['k', '\u212A'], // the sign of the unit kelvin
  ['s', 'ſ'],
];

/** Patterns that together match a file name in all spellings that a disk may take for it. */
export function caselessGlobs(name: string): string[] {
  let patterns = [''];
  for (let at = 0; at < name.length;) {
    const rest = name.slice(at);
    const folding = foldings.find(([ascii]) => rest.toLowerCase().startsWith(ascii));
    const run = rest.slice(0, folding ? folding[0].length : 1);
    const options = [Array.from(run, anyCase).join(''), ...(folding ? [folding[1]] : [])];
    patterns = patterns.flatMap((pattern) => options.map((option) => pattern + option));
    at += run.length;
  }
  return patterns;
}

function anyCase(character: string): string {
  const [upper, lower] = [character.toUpperCase(), character.toLowerCase()];
  return upper === lower ? character : `[${upper}${lower}]`;
}
