// Whether the files of a revision can lie in a folder at all. Revisions come from anywhere, also from people who mean harm.

import { qivPathPolicy } from '@zorlen/filesystem';
import { RevisionPortError } from '../contract/errors.ts';
import { ImmutableRevisionTree, isUnnameable } from '../contract/tree.ts';
import { comparePath } from '../merge/compare.ts';

/** Two paths that some disk takes for the same, or a file that it takes for the folder of another. */
export interface PortableCollision {
  readonly paths: readonly [string, string];
  readonly asDirectory: boolean;
}

export interface FolderRules {
  /** What lies in the folder already is no reason to refuse. */
  readonly present?: ImmutableRevisionTree;
  /** The disk takes "A.txt" and "a.txt" for one file. */
  readonly ignoreCase?: boolean | undefined;
}

/** Fails for files and links that may not be written there. */
export function assertMaterializableRevisionTree(
  tree: ImmutableRevisionTree,
  { present = new ImmutableRevisionTree(), ignoreCase = false }: FolderRules = {},
): void {
  const others = Array.from(tree.others(), ([path]) => path).filter((path) => !isUnnameable(path));
  const paths = [...pathsOf(tree), ...others].toSorted(comparePath);
  const reserved = paths.find(
    (path) => isRepositoryPath(path) || !qivPathPolicy.classify(path).versioned,
  );
  if (reserved !== undefined) throw refused(`Tracked path is reserved by Qiv: ${reserved}`);
  const collision = collisionsOf(paths, ignoreCase ? portableKey : String).find(
    (one) => !one.paths.every((path) => present.item(path) !== undefined),
  );
  if (!collision) return;
  const manner = collision.asDirectory ? 'collide as a file and directory' : 'collide';
  throw refused(`Tracked paths ${manner} on a supported filesystem: ${collision.paths.join(', ')}`);
}

function refused(message: string): RevisionPortError {
  return new RevisionPortError('UNSUPPORTED_OPERATION', message);
}

/**
 * Git runs programs that the settings in a folder ".git" name. Some disks open it also under other names: they pass over
 * certain characters, or the end of a name, or know it by a short one.
 */
function isRepositoryPath(path: string): boolean {
  return path.split('/').some((segment) => repositoryName.test(segment.replaceAll(ignorable, '')));
}

const repositoryName = /^(?:\.git|git~1)[ .]*(?::.*)?$/i;
const ignorable = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g;

export function portableCollisions(tree: ImmutableRevisionTree): PortableCollision[] {
  return collisionsOf(pathsOf(tree).toSorted(comparePath), portableKey);
}

function pathsOf(tree: ImmutableRevisionTree): string[] {
  return Array.from(tree.entries(), ({ path }) => path);
}

function collisionsOf(
  paths: readonly string[],
  keyOf: (path: string) => string,
): PortableCollision[] {
  const files = new Map<string, string>();
  const collisions: PortableCollision[] = [];
  for (const path of paths) {
    const first = files.getOrInsert(keyOf(path), path);
    if (first !== path) collisions.push({ paths: [first, path], asDirectory: false });
  }
  for (const [key, path] of files) {
    for (let end = key.indexOf('/'); end >= 0; end = key.indexOf('/', end + 1)) {
      const file = files.get(key.slice(0, end));
      if (file !== undefined) collisions.push({ paths: [file, path], asDirectory: true });
    }
  }
  return collisions;
}

/**
 * A key that is equal for paths that some disk takes for the same: by their letter case, their accents, or dots at the
 * end of a name.
 */
export function portableKey(path: string): string {
  return path
    .normalize('NFC')
    .toLowerCase()
    .replaceAll(/[. ]+(?=\/|$)/g, '');
}
