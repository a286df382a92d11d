import { packageExtensions } from '../packages/resolve-package.ts';
import { firstFile, isFile, type VmFileSystem } from '../vm-file-system.ts';

const scriptExtensions = ['.ts', '.tsx', '.js', '.jsx'];
const indexNames = scriptExtensions.map((extension) => `index${extension}`);

/** What an import of a project file may leave out, the person's own TypeScript first. */
const sourceExtensions = [
  ...scriptExtensions,
  '.mjs',
  '.cjs',
  '.json',
  ...indexNames.map((name) => `/${name}`),
];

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
    : candidatesFor(path);
  return { path: (await firstFile(filesystem, candidates)) ?? path, candidates };
}

function candidatesFor(path: string): readonly string[] {
  if (path === '') return indexNames; // the project's own folder, which no file can be named after
  const written = scriptExtensions.find((extension) => path.endsWith(extension));
  if (written === undefined) return sourceExtensions.map((suffix) => path + suffix);
  const stem = path.slice(0, -written.length);
  // TypeScript has its imports name the script that will be emitted: "./lid.js" for lid.ts.
  return scriptExtensions.flatMap((extension) => (extension === written ? [] : [stem + extension]));
}
