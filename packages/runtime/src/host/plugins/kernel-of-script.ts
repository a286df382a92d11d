import {
  assertRootedPath,
  joinRootedPath,
  parentPathOf,
  spellingsOf,
  VirtualPathError,
} from '@zorlen/core';
import { otherPathsOfImport } from '../../kernel-services/script-paths.ts';
import type { LoadedKernel } from './kernel-binding.ts';

/** Gives nothing where there is no such file. */
export type ReadScript = (path: string) => Promise<string | undefined>;

interface Script {
  readonly path: string;
  readonly source: string;
}

/**
 * The kernel that a script is written for: the one whose library it imports, else the one whose library the nearest of
 * its own files import, else the one that recognises it. Of several, it is the one that its name stands for.
 */
export async function kernelOfScript(
  entryPath: string,
  readScript: ReadScript,
  kernels: readonly LoadedKernel[],
  named: LoadedKernel,
): Promise<LoadedKernel | undefined> {
  const entry = await readScript(entryPath);
  if (entry === undefined) return undefined;
  const met = new Set([entryPath]);
  let scripts: Script[] = [{ path: entryPath, source: entry }];
  while (scripts.length > 0) {
    const imports = scripts.flatMap(({ path, source }) =>
      importedNames(source).map((name) => ({ name, folder: parentPathOf(path) })),
    );
    const importing = kernels.filter(({ entry: { scripts: facts } }) =>
      imports.some(({ name }) => facts && `${name}/`.startsWith(`${facts.library}/`)),
    );
    if (importing.length > 0) return importing.includes(named) ? named : importing[0];
    const found = imports.map(({ name, folder }) => findScript(name, folder, readScript));
    scripts = (await Promise.all(found)).filter(
      (script): script is Script => script !== undefined && met.size < met.add(script.path).size,
    );
  }
  return kernels.find(({ entry: { scripts: facts } }) => facts?.recognise?.(entry));
}

/** Finds the project's own script that an import names. */
async function findScript(
  name: string,
  folder: string,
  readScript: ReadScript,
): Promise<Script | undefined> {
  if (!/^\.{1,2}(?:\/|$)/.test(name)) return undefined;
  const spellings = spellingsOf(name).map((spelling) => joinRootedPath(folder, spelling));
  for (const path of spellings.flatMap(pathsOfImport)) {
    const source = scriptName.test(path) ? await readScript(path) : undefined;
    if (source !== undefined) return { path, source };
  }
  return undefined;
}

/** Other files, such as pictures and fonts, may be large, and import nothing. */
const scriptName = /\.(?:[cm]?[jt]s|[jt]sx|jscad)$/i;

function pathsOfImport(written: string): readonly string[] {
  try {
    const path = assertRootedPath(written);
    return [path, ...otherPathsOfImport(path)];
  } catch (error) {
    if (error instanceof VirtualPathError) return []; // bundling tells
    throw error;
  }
}

/** Comments and texts are taken as a whole, since they may speak of imports; one without an end takes the rest. */
const tokens =
  /\/\/.*|\/\*[^]*?(?:\*\/|$)|\b(?:from|import|require)\s*\(?\s*(["'`])(?<name>[^"'`\n]+)\1|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|`(?:\\[^]|[^`\\])*(?:`|$)/g;

export function importedNames(source: string): string[] {
  return Array.from(source.matchAll(tokens), ({ groups }) => groups?.['name'] ?? '');
}
