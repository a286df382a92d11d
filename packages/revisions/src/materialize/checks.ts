// Whether the files of a revision can lie in a folder at all. Revisions come from anywhere, also from people who mean harm.

import { qivPathPolicy } from '@zorlen/filesystem';
import type { PathPolicy } from '@zorlen/types';
import { RevisionPortError } from '../contract/errors.ts';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import { comparePath } from '../merge/compare.ts';

/** Two paths that some disk takes for the same, or a file that it takes for the folder of another. */
export interface PortableCollision {
  readonly paths: readonly [string, string];
  readonly asDirectory: boolean;
}

/** Fails for files that may not be written. Those that lie in the folder already are no reason. */
export function assertMaterializableRevisionTree(
  tree: ImmutableRevisionTree,
  policy: PathPolicy = qivPathPolicy,
  present = new ImmutableRevisionTree(),
): void {
  const paths = Array.from(tree.entries(), ({ path }) => path).toSorted(comparePath);
  const reserved = paths.find((path) => isRepositoryPath(path) || !policy.classify(path).versioned);
  if (reserved !== undefined) throw refused(`Tracked path is reserved by Qiv: ${reserved}`);
  const collision = collisionsOf(paths).find(
    (one) => !one.paths.every((path) => present.has(path)),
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
  return collisionsOf(Array.from(tree.entries(), ({ path }) => path).toSorted(comparePath));
}

function collisionsOf(paths: readonly string[]): PortableCollision[] {
  const files = new Map<string, string>();
  const collisions: PortableCollision[] = [];
  for (const path of paths) {
    const first = files.getOrInsert(portableKey(path), path);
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
function portableKey(path: string): string {
  return path
    .normalize('NFC')
    .toLowerCase()
    .replaceAll(/[. ]+(?=\/|$)/g, '');
}
