import { assertRootedPath, isNotFoundError, joinRootedPath, parentPathOf } from '@zorlen/core';
import type { ResolvedSources } from '@zorlen/runtime';
import type { ImportStatement, KclProgram } from './program.ts';

/** Deeper imports are left out, as a guard against generated projects without an end. */
const MAX_DEPTH = 50;

export interface DependencyReader {
  readText(path: string): Promise<string>;
  /** Gives no program for a text that has none. */
  parse(source: string): Promise<{ readonly program: KclProgram | null }>;
  exists(path: string): Promise<boolean>;
}

/** The files that a program is made from: itself, what it imports, and what these import. */
export async function discoverKclDependencies(
  entryPath: string,
  { readText, parse, exists }: DependencyReader,
): Promise<ResolvedSources> {
  const visited = new Set<string>();
  const resolved: string[] = [];
  const unresolved: string[] = [];
  let isReadWhole = true;

  async function visit(path: string, depth: number): Promise<void> {
    const file = assertRootedPath(path);
    if (depth >= MAX_DEPTH || visited.has(file)) return;
    visited.add(file);
    const source = await readIfAny(file);
    if (source === undefined) {
      unresolved.push(file);
      return;
    }
    resolved.push(file);
    for (const imported of await importsOf(source)) {
      const target = resolveKclImportPath(file, imported.path);
      if (target === undefined) continue;
      if (imported.isKcl) await visit(target, depth + 1);
      else await noteModel(target);
    }
  }

  /** A model of another program can change like any source, but has no imports to follow. */
  async function noteModel(file: string): Promise<void> {
    if (visited.has(file)) return;
    visited.add(file);
    ((await exists(file)) ? resolved : unresolved).push(file);
  }

  async function readIfAny(file: string): Promise<string | undefined> {
    try {
      return await readText(file);
    } catch (error) {
      if (isNotFoundError(error)) return undefined;
      throw error;
    }
  }

  async function importsOf(source: string): Promise<LocalImport[]> {
    try {
      const { program } = await parse(source);
      return program ? extractLocalImportPaths(program) : [];
    } catch {
      isReadWhole = false; // the parser itself may work next time
      return []; // whoever runs the program tells what is wrong with it
    }
  }

  await visit(entryPath, 0);
  return { resolved, unresolved, ...(isReadWhole && { holdsWhileUnchanged: true }) };
}

interface LocalImport {
  readonly path: string;
  readonly isKcl: boolean;
}

/** The files of the project that a program imports. Modules of the language are no files. */
export function extractLocalImportPaths({ body }: KclProgram): LocalImport[] {
  return body.flatMap((item): LocalImport[] => {
    if (item.type !== 'ImportStatement') return [];
    const { path } = item as ImportStatement;
    if (path.type === 'Kcl') return [{ path: path.filename, isKcl: true }];
    return path.type === 'Foreign' ? [{ path: path.path, isKcl: false }] : [];
  });
}

/** Gives nothing for a path that leaves the project, which the library refuses as well. */
export function resolveKclImportPath(importer: string, path: string): string | undefined {
  try {
    return assertRootedPath(joinRootedPath(parentPathOf(importer), path));
  } catch {
    return undefined;
  }
}
