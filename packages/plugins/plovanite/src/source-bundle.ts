/*
 * Reads a model's entry and follows its references through the file system. Paths that were tried
 * in vain are collected beside the files found, so a caller can tell when a new file would change
 * the result.
 */
import { candidatePaths, listReferences } from '@zorlen/openscad';
import type { KernelRuntime, ResolvedSources } from '@zorlen/runtime';

/** A model with all that it is made from, by rooted path. */
export interface SourceBundle {
  readonly source: string;
  readonly files: ReadonlyMap<string, string>;
  readonly binaryFiles: ReadonlyMap<string, Uint8Array>;
}

type Files = Pick<KernelRuntime, 'filesystem'>;

/** Reads the entry, what it includes or uses, and whatever data files these name. */
export async function collectSourceBundle(
  entryPath: string,
  runtime: Files,
): Promise<SourceBundle & ResolvedSources> {
  const { filesystem } = runtime;
  const source = await filesystem.readFile(entryPath, 'utf8');
  const files = new Map<string, string>();
  const binaryFiles = new Map<string, Uint8Array>();
  const unresolved = new Set<string>();

  // The first candidate that exists wins, and each one before it is noted as unresolved. If
  // lib/b.stl is absent and parts/b.stl exists, the latter is returned and the former noted.
  const find = async (...named: Parameters<typeof candidatePaths>): Promise<string | undefined> => {
    for (const path of candidatePaths(...named)) {
      if (await filesystem.exists(path)) return path;
      unresolved.add(path);
    }
    return undefined;
  };
  const follow = async (path: string, text: string): Promise<void> => {
    const { sources, data } = listReferences(text);
    for (const reference of data) {
      // Data files may also lie beside the entry, so its path is passed too; sources are looked
      // for without it.
      const found = await find(path, reference, entryPath);
      if (found === undefined || binaryFiles.has(found)) continue;
      binaryFiles.set(found, await filesystem.readFile(found));
    }
    for (const reference of sources) {
      const found = await find(path, reference);
      if (found === undefined || files.has(found)) continue;
      const included = await filesystem.readFile(found, 'utf8');
      // The file is recorded before its own references are followed, which ends the recursion when
      // two files include each other.
      files.set(found, included);
      await follow(found, included);
    }
  };
  await follow(entryPath, source);
  return {
    source,
    files,
    binaryFiles,
    resolved: [entryPath, ...files.keys(), ...binaryFiles.keys()],
    unresolved: [...unresolved],
  };
}
