// What the main process and a kernel host tell each other outside the runtime protocol.

import type { ContentDigest } from '@zorlen/core';

/**
 * The channel on which a page asks the main process for a kernel host. What belongs to the request has
 * the same name with an ending: the answer with its port, the host's end, stopping its native work, and letting it go.
 */
export const runtimeConnectChannel = 'zorlen:connect-runtime';
export const runtimePortTag = `${runtimeConnectChannel}:port`;
export const runtimeHostExitTag = `${runtimeConnectChannel}:host-exit`;
export const runtimeAbortChannel = `${runtimeConnectChannel}:abort`;
export const runtimeReleaseChannel = `${runtimeConnectChannel}:release`;

/** What a page asks for when it wants a kernel host: text keys and values, checked before use. */
export type ForkContext = Readonly<Record<string, string>>;

export type ComputeMode = 'off' | 'memory' | 'durable';

/**
 * The first frame on a kernel host's parent port. `ports` names the ports that travel beside it, in
 * their order: the requester's runtime connection, the network (where kernels need some address), the
 * project's files and the bundler that reads them, the Bambu Studio of this computer, whoever starts the
 * workers of native kernels (all absent for a host without a project), and the compute store (durable mode only).
 */
export interface KernelHostBootFrame {
  readonly type: 'boot';
  readonly computeMode: ComputeMode;
  readonly ports: readonly (
    | 'runtime'
    | 'network'
    | 'fileSystem'
    | 'bundler'
    | 'bambuStudio'
    | 'nativeWorkers'
    | 'computeStore'
  )[];
}

export const zooProxyCredentialFrameType = 'zoo-proxy-credential';
export const nativeKernelsFrameType = 'native-kernels';
export const programFrameType = 'program';

/** Where the remote modelling engine's proxy is, and the token to present there while one is held. */
export interface ZooProxyCredentialFrame {
  readonly type: typeof zooProxyCredentialFrameType;
  readonly url: string;
  readonly token?: string;
}

/** Which native kernels can run. A kernel host composes its runtime only once it holds this frame. */
export interface NativeKernelsFrame {
  readonly type: typeof nativeKernelsFrameType;
  readonly store: string;
  readonly kernels: readonly NativeKernelEntry[];
}

/**
 * Names the program that the kernels are part of. Stored results wait for it: those of another program don't count. It
 * comes again when the program's files have changed under it.
 */
export interface ProgramFrame {
  readonly type: typeof programFrameType;
  readonly digest: ContentDigest;
}

export type NativeKernelEntry = {
  readonly kernel: string;
  readonly package: string;
  readonly extensions: readonly string[];
} & ({ readonly closure: LaunchView } | { readonly refusal: string });

/** What starting a native kernel needs of the files that were prepared for it. */
export interface LaunchView {
  readonly package: string;
  readonly dependency: string;
  /** The folder with the files. */
  readonly root: string;
  readonly closureIntegrity: string;
  readonly files: readonly InstalledFile[];
}

export interface InstalledFile {
  /** The path within the root, "/"-separated. */
  readonly path: string;
  readonly byteLength: number;
  /** The digest in lower-case hexadecimal digits. */
  readonly sha256: string;
  /** The permission bits. */
  readonly mode: number;
  readonly symlinkTarget?: string;
  /** The name of the file that it was unpacked from. */
  readonly dependencyFile?: string;
}

/** Frames that may change while hosts run. The latest of each type also reaches hosts started later. */
export type KernelHostControlFrame = ZooProxyCredentialFrame | NativeKernelsFrame | ProgramFrame;

/** Why a host was ended for what it used. */
export interface ResourceLimitRecord {
  readonly limit: string;
  /** A UCUM code, "By" for bytes. */
  readonly unit: string;
  readonly maximum: number;
  readonly demand: { readonly kind: 'measured'; readonly value: number };
  readonly origin: string;
}

/** How a kernel host ended. */
export interface HostExitRecord {
  readonly exitCode: number | null;
  /** Whether it was let go, by its page or the main process, rather than ending by itself. */
  readonly released: boolean;
  readonly stderrTail?: string;
  readonly exceeded?: ResourceLimitRecord;
  readonly peakResidentBytes?: number;
}
