import { assertRootedPath, joinRootedPath, parentPathOf, spellingsOf } from '@zorlen/core';
import { Tokenizer } from '../language/tokens.ts';

/** What `import` and `surface` read. */
const dataFile = /\.(?:stl|3mf|off|obj|svg|dxf|png|dat|txt|csv)$/i;

/** What `use` takes besides sources. */
export const fontFile = /\.(?:ttf|otf|ttc)$/i;

export interface References {
  /** Of files in the language, by `include` and `use`. */
  readonly sources: readonly string[];
  /** Texts that name a file with data; some may mean something else. */
  readonly data: readonly string[];
}

/** The files that a source names, also where it has a fault further on. */
export function listReferences(source: string): References {
  const sources = new Set<string>();
  const data = new Set<string>();
  const tokens = new Tokenizer(source);
  try {
    for (let token = tokens.next(); token.kind !== 'end'; token = tokens.next()) {
      if (token.kind === 'string' && dataFile.test(token.value)) data.add(token.value);
      if (token.kind !== 'name' || !/^(?:include|use)$/.test(token.text)) continue;
      const path = tokens.nextPath();
      if (path !== undefined) (fontFile.test(path) ? data : sources).add(path);
    }
  } catch {
    // The fault is told when the source is evaluated.
  }
  return { sources: [...sources], data: [...data] };
}

/**
 * Where a file may lie that a source names: beside the source, or, as libraries do, in the project's folder. Data may
 * also lie beside the `model` that uses the source. The first one that exists is meant. All paths are rooted; those that
 * lead out of the project are left out.
 */
export function candidatePaths(source: string, reference: string, model = source): string[] {
  const candidates = [parentPathOf(source), parentPathOf(model), ''].flatMap((folder) => {
    try {
      return spellingsOf(reference).map((name) =>
        assertRootedPath(name.startsWith('/') ? name : joinRootedPath(folder, name)),
      );
    } catch {
      return [];
    }
  });
  return [...new Set(candidates)];
}

/** Files of downloaded models often lie in a folder of the project, which the name has to tell. */
export function describeMissingFile(name: string): string {
  const remedy = name.includes('/') ? '' : ` Is it in another folder? Write "folder/${name}".`;
  return `The file "${name}" isn't in the project.${remedy}`;
}
