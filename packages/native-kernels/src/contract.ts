// What the preparing side (downloads, store, preparation) and the running side (sandbox, sessions, binding) expect of
// each other. Neither imports more of the other than these records, except where a comment says so.

import type {
  InstalledFile,
  LaunchView,
  PreparationPhase,
  PreparationProgress,
} from '@zorlen/types';

export type { InstalledFile, LaunchView, PreparationPhase, PreparationProgress };

// ---- What a package declares in its "qiv-plugin.json" ----

export interface PluginDeploymentManifest {
  readonly schemaVersion: 1;
  readonly dependencies: Readonly<Record<string, readonly DependencyVariant[]>>;
  readonly kernels: Readonly<Record<string, KernelDeployment>>;
}

export interface KernelDeployment {
  /** Names of dependencies. The kernel starts from the closure of the first. */
  readonly requires: readonly string[];
  /** The extensions of its models, without their dot. */
  readonly extensions: readonly string[];
}

export interface DependencyVariant {
  readonly target: VariantTarget;
  readonly files: readonly DependencyFile[];
}

export type VariantTarget =
  | {
      readonly runtime: 'native';
      readonly os: 'linux';
      readonly arch: HostArchitecture;
      readonly libc: Libc;
      readonly minimumLibcVersion?: string;
    }
  | {
      readonly runtime: 'native';
      readonly os: 'darwin' | 'win32';
      readonly arch: HostArchitecture;
      readonly minimumOsVersion?: string;
    }
  | { readonly runtime: 'browser'; readonly threads?: boolean };

export type HostArchitecture = 'arm64' | 'x64';
export type Libc = 'glibc' | 'musl';

export interface DependencyFile {
  readonly name: string;
  /** One SRI token, such as "sha256-…". */
  readonly integrity: string;
  readonly byteLength: number;
  readonly format: 'raw' | 'tar.gz' | 'zip' | 'wheel';
  readonly origin: DependencyOrigin;
  /** Where it lands in the closure, "/"-separated. */
  readonly destination: string;
  readonly stripComponents?: number;
  readonly unpackedByteLength?: number;
}

export type DependencyOrigin =
  | { readonly kind: 'url'; readonly urls: readonly string[] }
  /** A file in the package's own folder. */
  | { readonly kind: 'packagePath'; readonly path: string }
  /** A file of another package, found as modules are. */
  | { readonly kind: 'packageAsset'; readonly specifier: string };

// ---- What lies in the store ----

/** Written once a dependency is unpacked and tried: from then on its files never change. */
export interface ClosureReceipt {
  readonly qivVersion: string;
  readonly package: string;
  readonly dependency: string;
  readonly closureIntegrity: string;
  readonly treeIntegrity: string;
  readonly target: VariantTarget;
  readonly files: readonly InstalledFile[];
  readonly dependencyFiles: readonly unknown[];
  readonly preparedAt: string;
}

// ---- Preparation ----

/** What the preparation host has to know of a package. */
export interface PreparationPlugin {
  readonly package: string;
  readonly deployment: PluginDeploymentManifest;
  /** The package's own folder, for files that it ships. */
  readonly directory?: string;
  readonly seal?: SealStep;
  /** The paths of the files that each launch checks. */
  readonly launchSet?: (files: readonly InstalledFile[]) => readonly string[];
}

/**
 * Runs on the unpacked files before they are sealed, and may add some. Answers nothing when all is well, or why the
 * package can't run on this computer; throws a `PreparationError` when the files are no good.
 */
export type SealStep = (input: SealInput) => Promise<PreparationRefusal | undefined>;

export interface SealInput {
  readonly package: string;
  readonly dependency: string;
  readonly target: VariantTarget;
  /** The folder with the unpacked files. After a repair, the store's own two files lie at its top as well. */
  readonly root: string;
  readonly files: readonly InstalledFile[];
  readonly signal: AbortSignal;
}

export interface PreparationRefusal {
  readonly reason: 'unsupported-target' | 'missing-system-library';
  readonly message: string;
  readonly detail?: unknown;
}

export type PreparationState =
  | { readonly status: 'idle' }
  | PreparationProgress
  | {
      readonly status: 'ready';
      readonly attemptId: string;
      /** What was prepared, by the names of the dependencies. */
      readonly receipts: Readonly<Record<string, ClosureReceipt & { readonly root: string }>>;
      readonly betterVariantAvailable?: Readonly<Record<string, VariantTarget>>;
    }
  | ({ readonly status: 'blocked'; readonly attemptId: string } & PreparationRefusal)
  | { readonly status: 'cancelled'; readonly attemptId: string };

/** What is known of a package's closures without reading them through. */
export type LaunchState =
  | { readonly status: 'ready'; readonly closures: Readonly<Record<string, LaunchView>> }
  | ({ readonly status: 'blocked'; readonly attemptId: string } & PreparationRefusal)
  | { readonly status: 'idle' };

export type PreparationErrorCode =
  | 'MANIFEST_INVALID'
  | 'INTEGRITY_MISMATCH'
  | 'DOWNLOAD_FAILED'
  | 'EXTRACTION_REFUSED'
  | 'STORE_EXHAUSTED';

export class PreparationError extends Error {
  override readonly name = 'PreparationError';
  readonly code: PreparationErrorCode;
  /** The member of a manifest that is wrong. */
  readonly field?: string;

  constructor(
    code: PreparationErrorCode,
    message: string,
    { field, cause }: { readonly field?: string; readonly cause?: unknown } = {},
  ) {
    super(message, { cause });
    this.code = code;
    if (field !== undefined) this.field = field;
  }
}

// ---- Running ----

/** How a kernel's package ties its kernels to what is prepared for them. One for each package. */
export interface NativeDeployment<Options = unknown> {
  readonly package: string;
  /** The package's "qiv-plugin.json", as it was read. */
  readonly manifest: unknown;
  /** The package's own folder. */
  readonly directory?: string;
  readonly seal?: SealStep;
  readonly launchSet?: (files: readonly InstalledFile[]) => readonly string[];
  /** Makes the manifest where the package ships none. Until then the one above says only what the kernels are. */
  readonly local?: LocalDeployment;
  /** What the kernel's worker is started with. */
  readonly optionsFromClosure: (closure: LaunchView) => Options;
}

/** A deployment that is made on each computer, from what it has and from what others publish. */
export interface LocalDeployment {
  readonly kernels: PluginDeploymentManifest['kernels'];
  /** About how much has to be downloaded. */
  readonly byteLength: number;
  /** Loads what makes it, since a start needs nothing of that. */
  readonly load: () => Promise<DeploymentMaker>;
}

export interface DeploymentMaker {
  /** What this computer lacks, with the command that brings it. */
  readonly findObstacle: () => Promise<PreparationRefusal | undefined>;
  /** Writes the manifest into a folder, with all files that it pins. */
  readonly make: (
    folder: string,
    options: {
      readonly signal?: AbortSignal;
      /** Told how many bytes have been downloaded so far. */
      readonly onBytes?: (count: number) => void;
    },
  ) => Promise<void>;
  /** Has a folder pin the scripts that the package has today. Answers whether it fits the package at all. */
  readonly renew: (folder: string) => Promise<boolean>;
  /** Removes what the store has taken over. */
  readonly removeDownloads: (folder: string) => Promise<void>;
}

/** A file that is checked against its digest before a worker starts. */
export interface NativeResourceFile {
  readonly path: string;
  readonly sha256: string;
  /** What messages call it. */
  readonly label: string;
}

/** One start of a worker. */
export interface NativeLaunch {
  readonly executablePath: string;
  readonly executableSha256: string;
  readonly executableName: string;
  readonly arguments: readonly string[];
  /** The folder that holds the executable and all resources. */
  readonly runtimePath: string;
  readonly resources: readonly NativeResourceFile[];
  /** The folder that the worker runs in, with its copy of the project. */
  readonly workspacePath: string;
  /** The one folder that it may write to. */
  readonly artifactPath: string;
  readonly commandId: string;
  /** Stands in for both folders when it is given. */
  readonly sandboxRoot?: string;
}

/** How a process ended: both are absent when it could not be told. */
export type NativeProcessEnd =
  | { readonly exitCode?: number; readonly signal?: string }
  | { readonly error: Error };

/** A worker that runs, wherever it was started. */
export interface ContainedNativeProcess {
  readonly stdin: NodeJS.WritableStream & { readonly writable: boolean };
  readonly stdout: NodeJS.ReadableStream;
  readonly stderr: NodeJS.ReadableStream;
  readonly ended: Promise<NativeProcessEnd>;
  /** Ends it with all that it started. */
  terminate(): Promise<void>;
  /** The memory of the worker and all that it started, in bytes. */
  readonly sampleResident?: () => Promise<number | undefined>;
}
