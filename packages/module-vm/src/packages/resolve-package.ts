/*
 * Resolves package imports and private "#" imports to files of the project. A package import
 * climbs from the importer to the nearest node_modules folder that has the package, then follows
 * its `exports` or, without them, its main fields and index files. A private import follows the
 * `imports` of the nearest manifest. Targets from either map pass through `containedFile`, which
 * keeps them inside their package. Nothing is remembered between calls, and an answer of kind
 * "import" has to be resolved again by the caller, from the importer it names.
 */
import {
  assertRootedPath,
  isPlainRecord,
  joinRootedPath,
  parentPathOf,
  type PlainRecord,
} from '@zorlen/core';
import { firstFile, isFile, readJsonRecord, type VmFileSystem } from '../vm-file-system.ts';
import { resolveMapped, type Conditions } from './mapped-targets.ts';
import type { PackageIssue } from './package-issue.ts';
import {
  invalidSpecifier,
  isInPackage,
  packageNameAt,
  parsePackageSpecifier,
} from './package-names.ts';

export interface PackageResolveRequest {
  readonly filesystem: VmFileSystem;
  readonly specifier: string;
  /** The rooted path of the importing module. */
  readonly importer: string;
  /**
   * Left out, it means `importConditions`; a `require` call has to pass `requireConditions`.
   */
  readonly conditions?: Conditions;
}

export type PackageResolution =
  | {
      readonly kind: 'file';
      readonly path: string;
      /**
       * Absent for a project whose manifest has no name.
       */
      readonly packageName?: string;
      readonly packageVersion?: string;
    }
  | { readonly kind: 'issue'; readonly issue: Required<PackageIssue> }
  /** A private import that stands for another one. */
  | { readonly kind: 'import'; readonly specifier: string; readonly importer: string };

/** A package map names a file that isn't there. */
export class MissingFileError extends Error {
  readonly path: string;

  constructor(path: string, manifest: string) {
    super(`Cannot find '${path}', mapped from '${manifest}'.`);
    this.path = path;
  }
}

/** Packages are found as Node.js finds them, which runs the model code. */
export const importConditions: Conditions = new Set(['import', 'node', 'default']);
/**
 * Neither set has "browser", so a target offered only under that condition counts as not exported.
 */
export const requireConditions: Conditions = new Set(['require', 'node', 'default']);

/**
 * Tried in this order, so `module` matters only if `main` is absent or leads to no file.
 */
const mainFields = ['main', 'module'];
/**
 * The empty suffix lets a path that already has its extension match as it stands.
 */
const fileSuffixes = ['', '.js', '.mjs', '.cjs', '.json'];
const indexNames = ['index.js', 'index.mjs', 'index.cjs', 'index.json'];

/** What relative imports inside a package may leave out. */
export const packageExtensions = [
  ...fileSuffixes.slice(1),
  ...indexNames.map((name) => `/${name}`),
];

/**
 * Finds the file that a package import names. A package that isn't installed is answered as an issue;
 * whatever else is wrong is thrown.
 */
export function resolve(request: PackageResolveRequest): Promise<PackageResolution> {
  return request.specifier.startsWith('#') ? resolvePrivate(request) : resolvePackage(request);
}

async function resolvePackage(request: PackageResolveRequest): Promise<PackageResolution> {
  const { filesystem, specifier, importer, conditions = importConditions } = request;
  const { name, version: requested, subpath } = parsePackageSpecifier(specifier);
  if (requested !== undefined) throw invalidSpecifier(specifier); // the lock file decides the version

  const folder = await findPackageDirectory(filesystem, importer, name);
  if (folder === undefined) return { kind: 'issue', issue: notInstalled(name) };

  const { exports, version } = await readManifest(filesystem, folder);
  const found = {
    kind: 'file',
    packageName: name,
    ...(typeof version === 'string' && { packageVersion: version }),
  } as const;
  // For messages only; "?" stands for a version that the manifest doesn't give.
  const label = `${name}@${found.packageVersion ?? '?'}`;

  // With an `exports` map nothing else is reachable: there is no way back to `main` or to files by
  // their path. Null counts as no map.
  if (exports !== undefined && exports !== null) {
    const target = resolveMapped(subpathMapOf(exports), subpath, conditions);
    if (target === undefined) {
      throw new Error(`'${specifier}' is not exported by ${label} (exports map).`);
    }
    return { ...found, path: await containedFile(filesystem, folder, target) };
  }
  // The package itself is loaded only as a folder. Trying it as a file first could pick up
  // "node_modules/three.js" for "three".
  const path =
    subpath === '.'
      ? await loadAsDirectory(filesystem, folder)
      : await loadAsFileOrDirectory(filesystem, assertRootedPath(`${folder}/${subpath}`));
  if (path === undefined) throw new Error(`Cannot find '${specifier}' in ${label}.`);
  return { ...found, path };
}

function notInstalled(name: string): Required<PackageIssue> {
  return {
    code: 'package-not-installed',
    message: `Package '${name}' is not installed in node_modules. Run Install (or \`npm ci\`) to install package-lock.json.`,
    name,
    path: `node_modules/${name}`,
  };
}

/** Anything but a map of subpaths is the target of the package itself. */
function subpathMapOf(exports: unknown): PlainRecord {
  // `{ "import": "./list.js" }` has conditions for keys, so it becomes the target of ".". A single
  // key with a leading dot makes it a map of subpaths.
  const isMap =
    isPlainRecord(exports) && Object.keys(exports).some((subpath) => subpath.startsWith('.'));
  return isMap ? exports : { '.': exports };
}

async function resolvePrivate(request: PackageResolveRequest): Promise<PackageResolution> {
  const { filesystem, specifier, importer, conditions = importConditions } = request;
  const scope = await findScope(filesystem, importer);
  // Without a manifest there are no imports, so both cases end in the same error below.
  const manifest = scope === undefined ? {} : await readManifest(filesystem, scope);
  const { imports, name, version } = manifest;
  const target = isPlainRecord(imports) ? resolveMapped(imports, specifier, conditions) : undefined;
  if (scope === undefined || target === undefined) {
    throw new Error(
      `'${specifier}' is not defined by the "imports" of the package that contains '${importer}'.`,
    );
  }
  // A target without "./" names another package, as "#lib" may stand for "a". What starts with
  // "#", "." or "/" is neither that nor a file of this package.
  if (!target.startsWith('./')) {
    if (/^[#./]/.test(target)) throw invalidSpecifier(target);
    // The search for the other package has to start at the folder of this manifest, not at the
    // module that used the private import.
    return { kind: 'import', specifier: target, importer: joinRootedPath(scope, 'package.json') };
  }
  // For an installed package the folder's name counts, not the manifest's, so that its files carry
  // the same name as in `resolvePackage`.
  const packageName = isInPackage(scope) ? packageNameAt(scope) : name;
  return {
    kind: 'file',
    path: await containedFile(filesystem, scope, target),
    ...(typeof packageName === 'string' && { packageName }),
    ...(typeof version === 'string' && { packageVersion: version }),
  };
}

async function findPackageDirectory(
  filesystem: VmFileSystem,
  importer: string,
  name: string,
): Promise<string | undefined> {
  for (const folder of foldersAbove(importer)) {
    const candidate = joinRootedPath(folder, `node_modules/${name}`);
    if (await filesystem.exists(candidate)) return candidate;
  }
  return undefined;
}

/** The nearest folder with a manifest. */
export async function findScope(
  filesystem: VmFileSystem,
  importer: string,
): Promise<string | undefined> {
  for (const folder of foldersAbove(importer)) {
    // A folder that happens to be called package.json doesn't end the search.
    if (await isFile(filesystem, joinRootedPath(folder, 'package.json'))) return folder;
  }
  return undefined;
}

/** The folders from that of the file up to the project's root. */
function* foldersAbove(path: string): Generator<string> {
  // The root "" is yielded last, and also for a file that lies directly in it.
  // "node_modules/a/x.js" gives "node_modules/a", "node_modules" and "".
  do {
    path = parentPathOf(path);
    yield path;
  } while (path !== '');
}

async function readManifest(filesystem: VmFileSystem, folder: string): Promise<PlainRecord> {
  try {
    return await readJsonRecord(filesystem, joinRootedPath(folder, 'package.json'));
  } catch {
    return {}; // a package without a manifest still has its index file
  }
}

/** The file of a mapped target, which has to lie inside the package's folder. */
async function containedFile(
  filesystem: VmFileSystem,
  folder: string,
  target: string,
): Promise<string> {
  const manifest = joinRootedPath(folder, 'package.json');
  const path = target.startsWith('./') ? pathInside(folder, target) : undefined;
  if (path === undefined) throw new Error(`Invalid package target '${target}' in '${manifest}'.`);
  // A mapped target is taken literally; no suffix or index file is tried for it.
  if (!(await isFile(filesystem, path))) throw new MissingFileError(path, manifest);
  return path;
}

function pathInside(folder: string, target: string): string | undefined {
  try {
    const path = assertRootedPath(joinRootedPath(folder, target));
    // The slash matters: without it "node_modules/part-two/x.js" would pass as a file inside
    // "node_modules/part".
    return folder === '' || path.startsWith(`${folder}/`) ? path : undefined;
  } catch {
    return undefined; // it leaves the project
  }
}

async function loadAsDirectory(
  filesystem: VmFileSystem,
  folder: string,
): Promise<string | undefined> {
  // The folder may also be one inside a package, which can have a manifest of its own with main
  // fields.
  const manifest = await readManifest(filesystem, folder);
  for (const field of mainFields) {
    const main = manifest[field];
    if (typeof main !== 'string') continue;
    const path = assertRootedPath(`${folder}/${main}`);
    // A `main` of "lib" may thus mean "lib.js" or "lib/index.js". If neither exists, the next
    // field is tried and finally the folder's own index.
    const found = (await loadAsFile(filesystem, path)) ?? (await loadIndex(filesystem, path));
    if (found !== undefined) return found;
  }
  return loadIndex(filesystem, folder);
}

async function loadAsFileOrDirectory(
  filesystem: VmFileSystem,
  path: string,
): Promise<string | undefined> {
  // A file goes before a folder of the same name, so "part.js" hides "part/index.js".
  return (await loadAsFile(filesystem, path)) ?? loadAsDirectory(filesystem, path);
}

function loadAsFile(filesystem: VmFileSystem, path: string): Promise<string | undefined> {
  return firstFile(
    filesystem,
    fileSuffixes.map((suffix) => path + suffix),
  );
}

function loadIndex(filesystem: VmFileSystem, folder: string): Promise<string | undefined> {
  return firstFile(
    filesystem,
    indexNames.map((name) => `${folder}/${name}`),
  );
}
