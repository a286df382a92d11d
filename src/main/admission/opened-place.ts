import { mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codeOf } from '@zorlen/core';
import { pathWithin, realPathOf } from '@zorlen/filesystem/location';

export interface OpenedPlace {
  readonly root: string;
  /** The path of the first file in the project. Nothing when the files have yet to be copied there. */
  readonly entry?: string;
}

export interface OpenedPlaceOptions {
  /** The projects that the person works on. */
  readonly projects: readonly string[];
  /** Where new projects are made. */
  readonly parent: string;
  /** Whether the folder is a project already. */
  isProject(folder: string): boolean;
}

/**
 * Returns where files are shown that a person opened by themselves. They may be anybody's, and a model can change all of
 * its project. So they get a new one, unless they lie in a project that the person works on.
 */
export async function placeOfOpened(
  paths: readonly string[],
  { projects, parent, isProject }: OpenedPlaceOptions,
): Promise<OpenedPlace> {
  for (const root of projects) {
    const inside = paths.map((path) => pathWithin(realPathOf(root), path));
    if (inside.every((path) => path !== undefined)) return { root, entry: inside[0]! };
  }
  const [name] = basename(paths[0]!).split('.') as [string];
  for (let count = 1; ; count += 1) {
    const root = join(parent, [name || 'Model', ...(count > 1 ? [count] : [])].join(' '));
    if (await isNew(root)) return { root };
    // Whoever opens the same file again finds the same project.
    if (isProject(root) && (await holdsCopies(root, paths))) return { root };
  }
}

async function isNew(folder: string): Promise<boolean> {
  try {
    await mkdir(folder);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

async function holdsCopies(folder: string, paths: readonly string[]): Promise<boolean> {
  const { NodeFsProvider } = await import('@zorlen/filesystem');
  const digestIn = async (place: string, name: string) =>
    (await new NodeFsProvider(place).hashFiles([name]))[name];
  for (const path of paths) {
    const name = basename(path);
    if ((await digestIn(folder, name)) !== (await digestIn(dirname(path), name))) return false;
  }
  return true;
}
