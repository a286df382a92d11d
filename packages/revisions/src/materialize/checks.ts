// Whether the files of a revision can lie in a folder at all. Revisions come from anywhere, also from people who mean harm.

import {
  isLookingHook,
  isNameOnWindows,
  isRepositoryWith,
  qivPathPolicy,
  reservedQivDirectory,
  versionedQivFolders,
} from '@zorlen/filesystem';
import { RevisionPortError } from '../contract/errors.ts';
import { ImmutableRevisionTree, isUnnameable } from '../contract/tree.ts';
import { comparePath, isSameItem } from '../merge/compare.ts';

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
  const unfit =
    process.platform === 'win32' &&
    paths.find((path) => !path.split('/').every((name) => isNameOnWindows(name)));
  if (unfit)
    throw refused(`Windows can’t have a file named “${unfit}”. Rename it elsewhere first.`);
  const inWay = paths.find(
    (path) => isInWayOfRecords(path, tree) && !isSameItem(present.item(path), tree.item(path)),
  );
  if (inWay !== undefined) {
    throw refused(`${inWay} must be a folder: a link or a file would be in the way of Qiv’s own.`);
  }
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

/** Qiv writes its records there, and would write them wherever a link leads. */
function isInWayOfRecords(path: string, tree: ImmutableRevisionTree): boolean {
  if (!qivLike.test(path)) return false; // as nearly all
  const known = path.replaceAll(ignorable, '').replace(/^qiv~1/i, reservedQivDirectory);
  const key = portableKey(known.toUpperCase());
  if (key === reservedQivDirectory || versionedQivFolders.includes(key)) return true;
  return key.startsWith(`${reservedQivDirectory}/`) && tree.file(path) === undefined;
}

const qivLike = /^[^/]*q/i;

/**
 * Fails for files that have Git run something when somebody merely looks: those that make a repository of a folder, and a
 * hook. What lies in the project already may come, since it would run anyway, and so may what has lain there.
 */
export async function assertNothingRuns(
  tree: ImmutableRevisionTree,
  /** Lists a folder of the project as it is now. */
  namesIn: (folder: string) => Promise<readonly { readonly name: string }[]>,
  /** Whether the folder or the hook has lain in the project as it is in the tree. */
  hasLain: (tree: ImmutableRevisionTree, path: string) => Promise<boolean>,
): Promise<void> {
  const found = new Map<string, Set<string>>();
  for (const path of [...pathsOf(tree), ...Array.from(tree.others(), ([other]) => other)]) {
    for (const { index, 0: name } of path.matchAll(nameForGit)) {
      const names = found.getOrInsertComputed(path.slice(0, index), () => new Set());
      names.add(name.toUpperCase().toLowerCase()); // as disks compare them
    }
  }
  for (const [prefix, names] of found) {
    const folder = prefix.slice(0, -1);
    const arriving = Array.from(names, (name) => ({ name }));
    const lying = await namesIn(folder);
    const hook = arriving.find(({ name }) => isLookingHook(name))?.name;
    const isNewHook = hook !== undefined && !lying.some(({ name }) => isLookingHook(name));
    if (isNewHook && !(await hasLain(tree, `${prefix}${hook}`))) {
      throw refused(
        `Git would run ${prefix}${hook} whenever somebody looks at the project. ${wayOut}`,
      );
    }
    // In the project's own folder, Git finds ".git" first.
    if (folder === '' || isRepositoryWith(lying)) continue;
    if (isRepositoryWith([...lying, ...arriving]) && !(await hasLain(tree, folder))) {
      throw refused(
        `${folder} would be a repository, and Git runs what its settings name. ${wayOut}`,
      );
    }
  }
}

const wayOut = 'If you know these files, get them with your own Git.';

/** What makes a folder a repository, and the hook. With "u", since some disks take "ſ" for "s". */
const nameForGit =
  /(?<=^|\/)(?:head|commondir|objects|refs|post-index-change(?:\.exe)?)(?=\/|$)/giu;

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
