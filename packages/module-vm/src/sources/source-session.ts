/*
 * Answers, for one bundle, where each import leads and what its module contains. An import goes
 * through `resolve`, which sends it down one of several routes by the form of its specifier, and
 * the source that comes out is what `load` later turns into text or bytes. Both steps also fill
 * shared sets of detected modules, dependencies, missing paths and package issues. Package routes
 * share one reading of the project's package files. `complete` comes last and works once: it turns
 * the sets into the report.
 */
import {
  assertRootedPath,
  joinRootedPath,
  messageOf,
  parentPathOf,
  spellingsOf,
} from '@zorlen/core';
import type { RegisteredModule } from '@zorlen/runtime';
import { otherPathsOfImport } from '@zorlen/runtime/bundling';
import { compareWithLock, readBuiltinIdentity } from '../packages/builtin-version.ts';
import type {
  PackageArtifactCache,
  PackageArtifactIdentity,
} from '../packages/package-artifact-cache.ts';
import { packageNameOf } from '../packages/package-cdns.ts';
import type { PackageIssue } from '../packages/package-issue.ts';
import { isInPackage, packageNameAt, parsePackageSpecifier } from '../packages/package-names.ts';
import {
  lockPath,
  manifestPath,
  readProjectPackages,
  type ProjectPackages,
} from '../packages/project-packages.ts';
import {
  findScope,
  importConditions,
  MissingFileError,
  requireConditions,
  resolve,
  type PackageResolution,
} from '../packages/resolve-package.ts';
import { firstFile, sizeOf, type VmFileSystem } from '../vm-file-system.ts';
import { addAutomaticExports } from './automatic-exports.ts';
import { assertAdmitted, type AdmitsOrigin } from './foreign-code.ts';
import { intentOf, loaderOf } from './intents.ts';
import { elementsModule, plainElements } from './plain-elements.ts';
import { probeProjectPath } from './project-path.ts';
import { loadRemoteModule, resolveRemoteModule } from './remote-module.ts';
import type {
  BuiltinSource,
  FileSource,
  ImportAttributes,
  LoadableSource,
  LoadedSource,
  PackageSource,
  RemoteSource,
  SourceFile,
  SourceRequest,
  SourceResolution,
  UnsupportedSource,
} from './source-resolution.ts';

export interface SourceSessionOptions {
  readonly filesystem: VmFileSystem;
  readonly artifacts: PackageArtifactCache;
  /** The kernels' libraries by the name that model code imports. */
  readonly modules: ReadonlyMap<string, RegisteredModule>;
  /** Whether packages come from the project's lock file only. */
  readonly locked: boolean;
  readonly entryPath: string;
  readonly signal: AbortSignal;
  /** Without it, modules by URL come only from the servers of packages. */
  readonly admitsOrigin?: AdmitsOrigin | undefined;
}

/** What a bundle was made from. The lists of texts are sorted. */
export interface SourceSessionReport {
  /** The packages and kernel libraries that the sources import. */
  readonly detectedModules: readonly string[];
  readonly dependencies: readonly string[];
  readonly unresolvedPaths: readonly string[];
  /** Problems that didn't stop the bundle, at most one for each package. */
  readonly issues: readonly PackageIssue[];
}

const maximumBytesInCode = 64 * 1024; // with more text or JSON, each build would take noticeably longer

/** What kernels look for in a model. */
const automaticExports = ['main', 'getParameterDefinitions', 'defaultParams'];

/**
 * Answers for one bundle where its imports lead and what they contain, and records what the bundle depends
 * on and what it looked for in vain.
 */
export class BundlerSourceSession {
  readonly #options: SourceSessionOptions;
  readonly #detectedModules = new Set<string>();
  /**
   * Paths whose content shaped the bundle: files that were loaded, and the manifests and lock file
   * that decided a resolution.
   */
  readonly #dependencies = new Set<string>();
  /**
   * Paths where nothing was found, or that would have won over what was found. A file that appears
   * at one of them can change the bundle.
   */
  readonly #unresolvedPaths = new Set<string>();
  /** The first issue of each package, by its name. */
  readonly #issues = new Map<string, PackageIssue>();
  /**
   * Holds the promise rather than its result, so imports resolved at the same time share one
   * reading.
   */
  #project: Promise<ProjectPackages> | undefined;
  #completed = false;

  constructor(options: SourceSessionOptions) {
    this.#options = options;
  }

  /** How the model's entry is imported. */
  get entrySpecifier(): string {
    // The leading "./" makes `resolve` take the entry for a project path. A plain "main.ts" would
    // go on as the name of a package.
    return `./${this.#options.entryPath}`;
  }

  /**
   * The order of the checks matters. A kernel's library wins over whatever else has its name, a
   * relative path is judged by the folder or URL it is written in, and host modules go before
   * packages, so "buffer" means the one of Node.js even if the project has a package of that name.
   */
  async resolve(request: SourceRequest): Promise<SourceResolution> {
    const { specifier, importer, resolveDirectory = parentPathOf(importer) } = request;
    if (this.#options.modules.has(specifier)) return this.#resolveBuiltin(specifier);

    // Matches "./a", "../a", "/a", "." and "..", but not ".a" or "a/b", which go on as other kinds
    // of specifier.
    const isRelative = /^(?:\.{0,2}\/|\.{1,2}$)/.test(specifier);
    // A module that came from a server has a URL as its folder. There "./b.js" next to
    // "a/index.js" leads to "a/b.js" on the same server, and "/b.js" to that server's root, not to
    // the project.
    if (isRelative && isUrl(resolveDirectory)) {
      const url = new URL(specifier, resolveDirectory);
      const name = packageNameOf(url);
      // A second copy of a kernel's library wouldn't have its engine.
      return name !== undefined && this.#options.modules.has(name)
        ? this.#resolveBuiltin(name)
        : this.#resolveRemote(url, request);
    }
    if (isRelative) return this.#resolveProjectPath(request, resolveDirectory);
    if (isUrl(specifier)) return this.#resolveRemote(new URL(specifier), request);
    if (specifier.startsWith('#')) return this.#resolvePrivate(request);
    if (isHostModule(specifier)) return { kind: 'external', specifier };
    return this.#resolveBare(request);
  }

  /**
   * Only files of the project and of packages go through `#loadFile`, which records them as
   * dependencies. Kernel libraries and remote modules don't get into that set here.
   */
  async load(source: LoadableSource): Promise<LoadedSource> {
    this.#options.signal.throwIfAborted();
    switch (source.kind) {
      case 'builtin':
        return this.#loadBuiltin(source);
      case 'remote':
        return loadRemoteModule(source, this.#options);
      default:
        return this.#loadFile(source);
    }
  }

  /**
   * The lists are copies, so what a later `resolve` or `load` records doesn't get into the report.
   * Issues keep the order in which they were recorded.
   */
  complete(): SourceSessionReport {
    if (this.#completed) throw new Error('Bundler source session has already completed.');
    this.#completed = true;
    return {
      detectedModules: [...this.#detectedModules].toSorted(),
      dependencies: [...this.#dependencies].toSorted(),
      unresolvedPaths: [...this.#unresolvedPaths].toSorted(),
      issues: [...this.#issues.values()],
    };
  }

  async #resolveRemote(url: URL, { importer, attributes }: SourceRequest): Promise<RemoteSource> {
    const source = resolveRemoteModule(url, attributes);
    // Awaited before the source is handed out, so a rejection fails the import itself and nothing
    // gets to `load`.
    await assertAdmitted(url, importer, this.#options.admitsOrigin);
    return source;
  }

  /**
   * Also reached from a URL that names the package of a kernel's library, so `name` may differ
   * from the specifier in the code.
   */
  async #resolveBuiltin(name: string): Promise<BuiltinSource> {
    this.#detectedModules.add(name);
    const identity = readBuiltinIdentity(this.#options.modules.get(name)?.package);
    // The package files are read only for a library with a known identity. Only when a lock was
    // there to compare with does the lock file become a dependency, because only then can it
    // change the recorded issue.
    const lock = identity && (await this.#getProject()).lock;
    if (lock) {
      this.#dependencies.add(lockPath);
      this.#record(compareWithLock(identity, lock));
    }
    return { kind: 'builtin', id: name, name };
  }

  async #resolveProjectPath(
    { specifier, attributes }: SourceRequest,
    folder: string,
  ): Promise<FileSource | UnsupportedSource> {
    const { filesystem } = this.#options;
    const isAbsolute = specifier.startsWith('/'); // refused: it means the disk, not the project
    // All spellings pass `assertRootedPath` before the file system is asked about one of them.
    const spellings = spellingsOf(specifier).map((name) =>
      assertRootedPath(isAbsolute ? name : joinRootedPath(folder, name)),
    );
    const written = await this.#findSpelling(spellings);
    const suffix = await suffixOf(filesystem, written);
    // For "logo.svg?raw" the suffix "?raw" has 4 of 12 characters, which leaves the first 8,
    // "logo.svg". Counting from the start also works for an empty suffix, where `slice(0, -0)`
    // would give an empty path.
    const path = written.slice(0, written.length - suffix.length);

    const inPackage = isInPackage(path);
    const probed = await probeProjectPath(filesystem, path, inPackage);
    const found = await this.#describeFile(probed.path, attributes);
    if (inPackage) {
      // A probe that had candidates and still ends at the path it was given found nothing. In a
      // package this is an answer of its own, and the path isn't recorded as missing.
      return probed.path === path && probed.candidates.length > 0
        ? { kind: 'unsupported', id: specifier, message: `Cannot find '${path}'.` }
        : { kind: 'package', name: packageNameAt(path), ...found };
    }

    // The import was completed to another path, say "lib/part" to "lib/part.ts", so a file at the
    // shorter path could take over later. The empty path is the project's root, which can't become
    // a file.
    if (probed.path !== path && path !== '') this.#unresolvedPaths.add(path);
    // With candidates "a.ts", "a.tsx" and "a.js" and a hit at "a.tsx", only "a.ts" is recorded.
    // Without a hit the loop runs to the end and records them all.
    for (const candidate of probed.candidates) {
      if (candidate === probed.path) break; // what comes after it would change nothing
      this.#unresolvedPaths.add(candidate);
    }
    return { kind: 'project', suffix, ...found };
  }

  /** The first path at which an import finds something, or just the first one. Those before it may get a file later. */
  async #findSpelling([first = '', ...others]: readonly string[]): Promise<string> {
    // With a single spelling there is nothing to choose, so the file system isn't asked and the
    // caller's probe records what is missing.
    if (others.length === 0) return first;
    for (const path of [first, ...others]) {
      if (await isImportable(this.#options.filesystem, path)) return path;
      for (const missed of [path, ...otherPathsOfImport(path)]) this.#unresolvedPaths.add(missed);
    }
    return first;
  }

  /**
   * The name counts as detected before the outcome is known, so the report also lists packages
   * that are refused or not found.
   */
  async #resolveBare(request: SourceRequest): Promise<SourceResolution> {
    const { specifier } = request;
    const { name } = parsePackageSpecifier(specifier);
    this.#detectedModules.add(name);
    const { lock, issue } = await this.#getProject();
    // This one specifier has a fallback within the session. It is used when the project has no
    // lock file, or when the installed packages don't yield the module. An issue with the package
    // files still refuses it.
    const elements =
      specifier === elementsModule &&
      ({ kind: 'builtin', id: specifier, name: specifier } as const);
    // Neither a lock nor an issue means that there is no lock file to go by. An issue alone means
    // that the package files can't be used as they are.
    if (lock === undefined && issue === undefined) {
      if (!elements) return this.#resolveUnlocked(specifier, name);
      this.#unresolvedPaths.add(lockPath); // the project may get a React of its own
      return elements;
    }
    // Both files are recorded before the issue is looked at, so a refused bundle depends on them
    // too and repairing them can change it.
    this.#dependencies.add(manifestPath);
    this.#dependencies.add(lockPath);
    if (issue) return refuse(specifier, issue);
    const installed = await this.#resolveInstalled(request);
    return elements && installed.kind === 'unsupported' ? elements : installed;
  }

  /**
   * Names with "#" are defined by the manifest nearest to the importer, so that manifest becomes a
   * dependency. Without a scope, the one at the project's root is taken.
   */
  async #resolvePrivate(request: SourceRequest): Promise<SourceResolution> {
    const scope = await findScope(this.#options.filesystem, request.importer);
    this.#dependencies.add(joinRootedPath(scope ?? '', manifestPath));
    return this.#resolveInstalled(request);
  }

  /** Without a lock file, the package comes as one module that holds all of it. */
  async #resolveUnlocked(
    specifier: string,
    name: string,
  ): Promise<PackageSource | UnsupportedSource> {
    const { artifacts, locked, signal } = this.#options;
    this.#unresolvedPaths.add(lockPath); // installing the packages makes another bundle
    const issue = { code: 'package-not-locked', name, path: lockPath } as const;
    // Answers before `artifacts` is asked for anything.
    if (locked) {
      const message = `'${name}' is not available because the project has no package-lock.json. Run Install to lock and install it.`;
      return refuse(specifier, { ...issue, message });
    }
    let artifact: PackageArtifactIdentity;
    try {
      artifact = await artifacts.ensure(specifier, signal);
    } catch (error) {
      // An aborted bundle has to end as aborted. Without this check the abort would come out as a
      // package that couldn't be loaded.
      signal.throwIfAborted();
      const message = `${messageOf(error)} ${messageOf((error as Error).cause)}`;
      return refuse(specifier, { ...issue, message }); // the registry may have what the CDNs don't
    }
    const { cachePath, exactVersion, resolutionMetadata } = artifact;
    this.#record({
      ...issue,
      message: `'${name}' was loaded as a CDN bundle because the project has no package-lock.json. Run Install to lock and install it.`,
    });
    // The cached file serves as both identity and path. `url` keeps the address it came from,
    // because `#loadFile` resolves the relative imports of the module against that, not against
    // the cache's folder.
    return {
      kind: 'package',
      id: cachePath,
      path: cachePath,
      name,
      version: exactVersion,
      intent: 'script',
      isAsset: false,
      url: resolutionMetadata.resolvedUrl,
    };
  }

  /**
   * Errors of the lookup become an unsupported source with their message; they aren't thrown.
   */
  async #resolveInstalled(request: SourceRequest): Promise<SourceResolution> {
    const { specifier, importer, attributes, required } = request;
    let found: PackageResolution;
    try {
      // A remote module has no folder in the project, so its packages are looked for from the
      // project's root. `require` and `import` use different conditions, and one specifier may
      // lead each of them to another file.
      found = await resolve({
        filesystem: this.#options.filesystem,
        specifier,
        importer: isUrl(importer) ? '' : importer,
        conditions: required ? requireConditions : importConditions,
      });
    } catch (error) {
      if (error instanceof MissingFileError) this.#unresolvedPaths.add(error.path);
      return { kind: 'unsupported', id: specifier, message: messageOf(error) };
    }
    // The name stands for another import, which starts again at `resolve` with the fields of
    // `found` put over the request. It thus passes the same checks as if the importer had written
    // it.
    if (found.kind === 'import') return this.resolve({ ...request, ...found });
    if (found.kind === 'issue') {
      this.#unresolvedPaths.add(`${found.issue.path}/package.json`); // installing it writes this last
      return refuse(specifier, found.issue);
    }
    const { path, packageName = packageNameAt(path), packageVersion: version } = found;
    const file = await this.#describeFile(path, attributes);
    // The lookup may also end at a file outside the package folders. That counts as a project
    // file, so a failure to read it is recorded as a missing path.
    return isInPackage(path)
      ? { kind: 'package', name: packageName, version, ...file }
      : { kind: 'project', suffix: '', ...file };
  }

  async #describeFile(path: string, attributes: ImportAttributes | undefined): Promise<SourceFile> {
    const intent = intentOf(path, attributes);
    // Scripts are never assets, however long, and bytes always are, so neither has its size looked
    // up. Text or JSON of exactly 65,536 bytes stays in the code; one byte more makes it an asset.
    const isLarge = async () =>
      intent !== 'script' && (await sizeOf(this.#options.filesystem, path)) > maximumBytesInCode;
    return { id: path, path, intent, isAsset: intent === 'bytes' || (await isLarge()) };
  }

  /**
   * Registered code goes before the fallback for elements. `resolve` hands out only names that one
   * of the two covers, so the error means that the registry or the source changed in between.
   */
  #loadBuiltin({ name }: BuiltinSource): LoadedSource {
    const code =
      this.#options.modules.get(name)?.code ??
      (name === elementsModule ? plainElements : undefined);
    if (code === undefined) throw new Error(`Built-in module '${name}' not found.`);
    return { contents: code, intent: 'script' };
  }

  async #loadFile(source: FileSource): Promise<LoadedSource> {
    const { path, intent } = source;
    const resolveDirectory = (source.kind === 'package' && source.url) || parentPathOf(path);
    let contents = await this.#readFile(source);
    // Recorded only after the read succeeded. A project file that can't be read goes to the
    // missing paths instead.
    this.#dependencies.add(path);
    // Only the entry is extended, since kernels look for these names there. Other modules keep
    // their text as read.
    if (path === this.#options.entryPath && typeof contents === 'string' && intent === 'script') {
      contents = await addAutomaticExports(contents, automaticExports, loaderOf(path, intent));
    }
    return { contents, intent, resolveDirectory };
  }

  /**
   * Only scripts are decoded as UTF-8. Text and JSON come as bytes, like images.
   */
  async #readFile({ kind, path, intent }: FileSource): Promise<string | Uint8Array> {
    const { filesystem } = this.#options;
    try {
      const isScript = intent === 'script';
      return await (isScript ? filesystem.readFile(path, 'utf8') : filesystem.readFile(path));
    } catch (error) {
      if (kind === 'project') this.#unresolvedPaths.add(path);
      throw error;
    }
  }

  /** The package files are read at most once for a bundle, and only when it imports a package. */
  #getProject(): Promise<ProjectPackages> {
    // `??=` stores the promise before it settles. A failed reading is kept as well, so later
    // package imports fail with the same error.
    return (this.#project ??= readProjectPackages(this.#options.filesystem));
  }

  /**
   * Takes `undefined` for "no issue". Later issues of the same package are dropped, and so are
   * those without a name.
   */
  #record(issue: PackageIssue | undefined): void {
    if (issue?.name !== undefined && !this.#issues.has(issue.name)) {
      this.#issues.set(issue.name, issue);
    }
  }
}

/**
 * The issue travels with the refusal and isn't put into the session's own list, which is for
 * problems that the bundle survives.
 */
function refuse(specifier: string, issue: PackageIssue): UnsupportedSource {
  return { kind: 'unsupported', id: specifier, message: issue.message, issue };
}

/** Folders and files may have a "?" or "#" in their own names, too. */
async function suffixOf(filesystem: VmFileSystem, path: string): Promise<string> {
  // Takes the first "?" or "#" after which no slash follows: "a#b/c.svg?raw#x" gives "?raw#x", as
  // the first "#" belongs to a folder. If a file has the whole name, there is no suffix.
  const suffix = /[?#][^/]*$/.exec(path)?.[0] ?? '';
  return suffix !== '' && (await isImportable(filesystem, path)) ? '' : suffix;
}

async function isImportable(filesystem: VmFileSystem, path: string): Promise<boolean> {
  return (await firstFile(filesystem, [path, ...otherPathsOfImport(path)])) !== undefined;
}

function isUrl(text: string): boolean {
  return /^https?:\/\//.test(text);
}

/** Whether Node.js has the module itself: "fs", "node:path". */
function isHostModule(specifier: string): boolean {
  // Without `process` or this function, as in a browser, the answer is false and "fs" is looked
  // for as a package.
  return globalThis.process?.getBuiltinModule?.(specifier) !== undefined;
}
