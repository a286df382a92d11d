import { otherPathsOfImport } from '@zorlen/runtime/bundling';
import { packageExtensions } from '../packages/resolve-package.ts';
import { firstFile, isFile, type VmFileSystem } from '../vm-file-system.ts';

export interface ProbedPath {
  /** The file found, or the path asked for. */
  readonly path: string;
  /** What was tried in its place, in order. */
  readonly candidates: readonly string[];
}

/** Finds the file that a path without its extension means, or with that of another script language. */
export async function probeProjectPath(
  filesystem: VmFileSystem,
  path: string,
  inPackage = false,
): Promise<ProbedPath> {
  if (await isFile(filesystem, path)) return { path, candidates: [] };
  const candidates = inPackage
    ? packageExtensions.map((suffix) => path + suffix)
    : otherPathsOfImport(path);
  return { path: (await firstFile(filesystem, candidates)) ?? path, candidates };
}
