/*
 * Works a request to add, remove or update packages into package.json, package-lock.json and
 * node_modules. The request is first entered into the parsed manifest in memory, then the tree is
 * resolved from it and compared with what lies on disk, and a problem found by then ends in a
 * refusal. After that the manifest is written, outdated folders and the lock follow, and missing
 * packages are downloaded last. The parsed manifest is one shared object: `declare` edits it in
 * place, and the resolver, the lock and the rewritten package.json all use it as edited.
 */
import {
  getOwn,
  isAtOrBelow,
  isPlainRecord,
  mapInLanes,
  messageOf,
  parentPathOf,
  type PlainRecord,
} from '@zorlen/core';
import type { ChangesetEntry } from '@zorlen/types';
import type {
  InstallAnswer,
  InstallIssue,
  InstallRequest,
  ToolProgress,
} from '../contract/index.ts';
import { choose, lockedVersionsOf } from './choose-version.ts';
import { withPackage } from './download.ts';
import { editDependencies } from './edit-dependencies.ts';
import { toIssues } from './install-issues.ts';
import { installStatePath, readState, stateText } from './install-state.ts';
import type { LockEntry } from './lock-entry.ts';
import { lockText, readLockedPackages } from './lock-file.ts';
import { applyAll, isFolderLink, type PackageFiles } from './package-files.ts';
import { isInstallPath, packageNameAt } from './package-names.ts';
import { nonNpmManifest } from './project-kind.ts';
import type { PackageRegistry } from './registry.ts';
import { resolveDependencyTree, type DependencyTree } from './resolve-tree.ts';
import { deletionOf, stagingFolder, writePackage } from './write-package.ts';

export interface InstallContext {
  readonly files: PackageFiles;
  readonly registry: PackageRegistry;
  /**
   * Checked before the first write and again before each download. An abort makes
   * `installPackages` reject instead of returning an answer.
   */
  readonly signal: AbortSignal;
  /** A script of the project imports the packages, so it needn't be guessed whether the project has any. */
  readonly isForScript?: boolean;
  readonly onProgress?: ((progress: ToolProgress) => void) | undefined;
}

const manifestPath = 'package.json';
const lockPath = 'package-lock.json';
const DOWNLOAD_LANES = 12;

/**
 * Installs what package.json declares, after the changes that are asked for. The lock keeps the versions that it has.
 * As long as anything is missing for it, nothing changes.
 */
export async function installPackages(
  request: InstallRequest,
  context: InstallContext,
): Promise<InstallAnswer> {
  const { files, registry, signal, isForScript = false } = context;
  const other = isForScript ? undefined : await nonNpmManifest(files);
  if (other) {
    const { language, manifest } = other;
    return refused(`This is a ${language} project, whose packages are declared in ${manifest}.`);
  }
  const manifest = await readManifest(files);
  if ('refusal' in manifest) return refused(manifest.refusal);
  const previous = await readLockedPackages(files, lockPath);
  const declared = await declare(request, manifest.record, previous, context);
  if (declared.refusal !== undefined) return refused(declared.refusal, declared.issues);

  const { update: upgrade = [] } = request;
  const tree = await resolveDependencyTree({
    registry,
    signal,
    previous,
    upgrade,
    manifest: manifest.record,
  });
  // A peer conflict doesn't stop the installation; it is passed on with the final answer. An issue
  // with another code refuses it while the manifest is still changed in memory alone.
  if (tree.issues.some(({ code }) => code !== 'peer-conflict')) {
    return refused('Nothing was installed: some packages can’t be had.', tree.issues);
  }
  const plan = await planInstallation(tree, previous, files);
  if ('refusal' in plan) return refused(plan.refusal);

  signal.throwIfAborted();
  // The manifest goes first because it can still be refused: on a conflict the lock and
  // node_modules haven't been touched yet.
  if (declared.isChanged && !(await replaceManifest(files, manifest))) {
    return refused('package.json was changed meanwhile. Nothing was installed; run Install again.');
  }
  // What lies there must be what the lock tells, so other versions go before the lock names the new ones.
  const text = lockText(manifest.record, tree, previous);
  // The state lists just the kept packages for now. If the run breaks off during the downloads,
  // those that are missing aren't taken for installed next time.
  await applyAll(files, [
    { op: 'write', path: 'node_modules/.gitignore', data: '*\n' },
    { op: 'write', path: installStatePath, data: stateText(plan.kept) },
    ...plan.outdated.map((path): ChangesetEntry => ({ ...deletionOf(path), phase: 1 })),
    { op: 'write', path: lockPath, data: text, phase: 2 },
  ]);
  const issues = await fetchAll(plan, context);
  const failed = issues.length;
  // Each failed package gives one issue. With 40 kept, 5 missing and 2 failed, `packages` is 43
  // and the message says 2 of 45.
  const packages = plan.kept.size + plan.missing.length - failed;
  const told = toIssues([...issues, ...tree.issues]);
  if (failed > 0) {
    const message = `${failed} of ${packages + failed} packages could not be installed. Run Install again.`;
    return { success: false, errorCode: 'ioError', message, issues: told };
  }
  return {
    success: true,
    packages,
    installed: plan.missing.length,
    ...(told.length > 0 && { issues: told }),
  };
}

interface ReadManifest {
  readonly record: PlainRecord;
  /** The manifest's bytes, or null when there is no manifest yet. */
  readonly bytes: Uint8Array | null;
}

async function readManifest(
  files: PackageFiles,
): Promise<ReadManifest | { readonly refusal: string }> {
  if (!(await files.exists(manifestPath))) return { record: {}, bytes: null };
  const bytes = await files.readFile(manifestPath);
  try {
    // TextDecoder drops a byte order mark, which JSON.parse would reject.
    const record: unknown = JSON.parse(new TextDecoder().decode(bytes));
    if (isPlainRecord(record)) return { record, bytes };
    return { refusal: 'package.json must be an object. Fix it, then run Install.' };
  } catch (error) {
    const reason = messageOf(error);
    return { refusal: `package.json is not valid JSON (${reason}). Fix it, then run Install.` };
  }
}

/** Enters into the manifest what is to be added and removed. */
async function declare(
  { add = [], remove = [] }: InstallRequest,
  manifest: PlainRecord,
  previous: Readonly<Record<string, LockEntry>>,
  { registry, signal }: InstallContext,
): Promise<{
  readonly isChanged?: boolean;
  readonly refusal?: string;
  readonly issues?: readonly InstallIssue[];
}> {
  const wanted = add.map(nameAndVersion);
  const fields = ['dependencies', 'devDependencies', 'optionalDependencies'].map(
    (field) => manifest[field],
  );
  const isDeclared = (name: string) =>
    fields.some((field) => isPlainRecord(field) && Object.hasOwn(field, name));
  // A name without a version that is declared already is left out, so its present range stays.
  // With a version it goes on and can replace that range.
  const added = wanted.filter(({ name, version }) => version !== '' || !isDeclared(name));
  if (added.length === 0 && remove.length === 0) return { isChanged: false };

  const specs = new Map(added.map(({ name, version }) => [name, version]));
  const edited = editDependencies(manifest, specs, remove);
  if (edited) return { refusal: edited.conflict };
  // When packages are only removed, this may be undefined; the loop below then has no names and
  // doesn't touch it.
  const dependencies = manifest['dependencies'] as Record<string, string>;
  const locked = lockedVersionsOf(previous, registry);
  for (const name of specs.keys()) {
    // An empty range marks a package that was asked for without a version. It must be replaced by
    // a real one, such as '^4.2.1' when 4.2.1 is chosen, before the tree is resolved.
    if (getOwn(dependencies, name) !== '') continue;
    const edge = { name, raw: 'latest', kind: 'prod' } as const;
    const spec = { name, alias: false, range: '*' };
    const options = { registry, signal, locked, upgrade: new Set<string>() };
    const choice = await choose(edge, spec, `node_modules/${name}`, options);
    if (choice === 'skip' || 'issue' in choice) {
      const issues = choice === 'skip' ? [] : [choice.issue];
      return { refusal: `Nothing was installed: '${name}' can’t be had.`, issues };
    }
    dependencies[name] = `^${choice.version}`;
  }
  return { isChanged: true };
}

function nameAndVersion(text: string): { readonly name: string; readonly version: string } {
  const at = text.indexOf('@', 1);
  return at === -1
    ? { name: text, version: '' }
    : { name: text.slice(0, at), version: text.slice(at + 1) };
}

interface InstallPlan {
  /** The digests of packages that lie there already, by install path. */
  readonly kept: Map<string, string>;
  readonly missing: readonly {
    readonly path: string;
    readonly entry: LockEntry;
  }[];
  /** The folders of other versions, and of packages that nobody needs any more. */
  readonly outdated: readonly string[];
}

async function planInstallation(
  { nodes }: DependencyTree,
  previous: Readonly<Record<string, LockEntry>>,
  files: PackageFiles,
): Promise<InstallPlan | { readonly refusal: string }> {
  const state = await readState(files);
  const links = new Set(
    nodes.flatMap((node) => (node.linkedFolder === undefined ? [] : node.path)),
  );
  // Linked folders and packages for other systems are not downloaded, but they stay in `nodes`, so
  // the lock still lists them.
  const wanted = nodes.filter(({ path, entry }) => !links.has(path) && isForThisComputer(entry));
  for (const folder of new Set(['node_modules', ...wanted.map(({ path }) => parentPathOf(path))])) {
    if (!(await isFolderLink(files, folder))) continue;
    return {
      refusal: `${folder} is a link, and Install writes only into the project's own folders.`,
    };
  }
  const kept = new Map<string, string>();
  // A package is kept when the state has the digest that the tree wants and its package.json still
  // exists. The second check catches folders deleted by hand, which the state doesn't notice.
  await mapInLanes(wanted, DOWNLOAD_LANES, async ({ path, entry: { integrity = '' } }) => {
    if (state.get(path) !== integrity) return;
    if (await files.exists(`${path}/package.json`)) kept.set(path, integrity);
  });
  const known = [...state.keys(), ...Object.keys(previous).filter(isInstallPath)];
  // Wanted packages that aren't kept are included, so that a folder with another or unknown
  // content is removed before the new one is written. Links are taken out, as they must not be
  // deleted.
  const others = new Set([...known, ...wanted.map(({ path }) => path)])
    .difference(kept)
    .difference(links);
  const outdated: string[] = (await files.exists(stagingFolder)) ? [stagingFolder] : [];
  // Sorting puts a folder before what lies in it: 'node_modules/a' comes before
  // 'node_modules/a/node_modules/b', which is then skipped.
  for (const path of [...others].toSorted()) {
    if (outdated.some((folder) => isAtOrBelow(path, folder))) continue; // it goes with that one
    if (await files.exists(path)) outdated.push(path);
  }
  // A kept package inside an outdated folder is deleted along with it. It has to leave `kept`, so
  // that it counts as missing and is fetched again.
  for (const path of kept.keys()) {
    if (outdated.some((folder) => isAtOrBelow(path, folder))) kept.delete(path);
  }
  return { kept, outdated, missing: wanted.filter(({ path }) => !kept.has(path)) };
}

/** Packages with native code come as one for each system, of which the others are options. */
function isForThisComputer({ os, cpu }: LockEntry): boolean {
  // An absent or empty list admits every system, since `every` holds for an empty one. On linux,
  // ['!win32'] is admitted, ['darwin'] is not, and '!linux' excludes even when other names match.
  const admits = (list: readonly string[] = [], own: string) =>
    !list.includes(`!${own}`) &&
    (list.includes(own) || list.includes('any') || list.every((name) => name.startsWith('!')));
  return admits(os, process.platform) && admits(cpu, process.arch);
}

async function replaceManifest(
  files: PackageFiles,
  { record, bytes }: ReadManifest,
): Promise<boolean> {
  const before = bytes ? new TextDecoder().decode(bytes) : '';
  // Takes the indent of the first indented line after the brace, so a file with tabs keeps them. A
  // manifest on one line, or a new one, gets two spaces.
  const [, indent = '  '] = /^\{\s*?\n([ \t]+)/.exec(before) ?? [];
  const { status } = await files.writeFileChecked({
    path: manifestPath,
    data: new TextEncoder().encode(`${JSON.stringify(record, null, indent)}\n`),
    preconditions: [{ path: manifestPath, expected: bytes }],
  });
  return status !== 'conflict';
}

/** Fetches what is missing. Packages that lie in others come after those. */
async function fetchAll(
  { kept, missing }: InstallPlan,
  { files, registry, signal, onProgress }: InstallContext,
): Promise<InstallIssue[]> {
  const issues: InstallIssue[] = [];
  // A copy, because the size of `kept` is still needed for the progress and for the count in the
  // answer.
  const installed = new Map(kept);
  // Whoever hears that the installation has ended may start another, so nothing of it may still be written then.
  let failure: { readonly error: unknown } | undefined;
  // Never rejects: the first error is stored, tasks not yet begun return at once, and running ones
  // finish. The error is thrown again after the lanes have ended.
  const unlessFailed = async (task: () => Promise<void>): Promise<void> => {
    if (failure) return;
    try {
      await task();
    } catch (error) {
      failure ??= { error };
    }
  };
  // 'node_modules/a' gives 2 and 'node_modules/a/node_modules/b' gives 3. Each depth is finished
  // before the next begins.
  const depths = Map.groupBy(missing, ({ path }) => path.split('node_modules/').length);
  try {
    for (const [, packages] of [...depths].toSorted(([first], [second]) => first - second)) {
      const fetchOne = async ({ path, entry }: (typeof packages)[number]): Promise<void> => {
        signal.throwIfAborted();
        const { resolved = '', integrity = '' } = entry;
        const request = { url: registry.downloadAddressOf(resolved), integrity, signal };
        const name = packageNameAt(path);
        const issue = await withPackage(request, async (outcome) => {
          if ('code' in outcome) return outcome;
          await writePackage(files, path, outcome.files);
          return undefined;
        });
        // An issue affects this package alone and the others go on, whereas a thrown error stops
        // the rest.
        if (issue) {
          const { code, reason } = issue;
          issues.push({ code, name, message: `'${name}' was not installed: ${reason}.` });
          return;
        }
        installed.set(path, integrity);
        const progress = installed.size - kept.size;
        onProgress?.({ progress, total: missing.length, message: `Installed ${name}` });
      };
      await mapInLanes(packages, DOWNLOAD_LANES, (one) => unlessFailed(() => fetchOne(one)));
      if (failure) throw failure.error;
    }
  } finally {
    // Runs after an error or abort too, so packages finished by then are recorded and needn't be
    // downloaded again.
    await applyAll(files, [
      { op: 'write', path: installStatePath, data: stateText(installed) },
      ...((await files.exists(stagingFolder)) ? [deletionOf(stagingFolder)] : []),
    ]);
  }
  return issues;
}

function refused(message: string, issues: readonly InstallIssue[] = []): InstallAnswer {
  const told = toIssues(issues);
  return {
    success: false,
    errorCode: 'validationError',
    message,
    ...(told.length > 0 && { issues: told }),
  };
}
