// What a platform offers for contained programs, and how it is asked for one.

import type { KnownBefore } from './leftovers/known-before.ts';

/**
 * Which absolute paths a program may use. For each file the innermost counts: objects of a denied repository can be
 * read-only. Of the same path, denied beats read-only, and that beats writable.
 */
export interface ShellFilesystemGrant {
  readonly readable: readonly string[];
  readonly writable: readonly string[];
  readonly readOnly: readonly string[];
  /** Neither read nor written. */
  readonly denied: readonly string[];
  /** Protected paths that are folders, also while nothing is there yet. */
  readonly directories: readonly string[];
  /** Repositories that a terminal may write, except for what Git runs of them. */
  readonly guardedStores?: GuardedStores;
}

export interface GuardedStores {
  readonly stores: readonly string[];
  /** Names in each store that stay as they are. */
  readonly protect: readonly string[];
}

export interface TerminalSize {
  readonly columns: number;
  readonly rows: number;
}

export interface ShellLaunch {
  /** From `prepare`. */
  readonly executionId: string;
  readonly executablePath: string;
  readonly arguments: readonly string[];
  readonly workingDirectory: string;
  /** Names the command in logs. */
  readonly commandId: string;
  readonly filesystem: ShellFilesystemGrant;
  readonly network: { readonly domains: readonly string[] };
  /** The whole environment: nothing is inherited. */
  readonly environment: Readonly<Record<string, string>>;
  readonly stdio:
    | {
        readonly kind: 'pipes';
        /** Has errors come with the output, in the order in which they are written. */
        readonly isJoined?: boolean;
      }
    | { readonly kind: 'terminal'; readonly size: TerminalSize };
  /** Stops the program with all that it started. */
  readonly signal: AbortSignal;
  /** Has a terminal on macOS read the person's own start-up files. */
  readonly startupFiles?: 'zsh';
  /**
   * The program may leave files by which Git would run something outside of the sandbox, such as a new repository. `end`
   * takes them out of use, once nothing of the program runs any more and before it counts as ended. If this process ends
   * first, the supervisor does it, by what was `known` before.
   */
  readonly leftovers?: { readonly known: KnownBefore; end(): Promise<unknown> };
  /** Folders that come first on the search path, after the start-up files. */
  readonly toolchainBins?: readonly string[];
}

export interface ShellExit {
  readonly exitCode?: number;
  readonly signal?: string;
}

interface RunningProgram extends AsyncDisposable {
  /** Settles once the program and all that it started have ended. Fails when nobody knows whether they have. */
  readonly exited: Promise<ShellExit>;
  terminate(): Promise<ShellExit>;
}

export interface PipedProcess extends RunningProgram {
  readonly kind: 'pipes';
  readonly stdout: AsyncIterable<Uint8Array>;
  readonly stderr: AsyncIterable<Uint8Array>;
}

export interface TerminalProcess extends RunningProgram {
  readonly kind: 'terminal';
  readonly output: AsyncIterable<Uint8Array>;
  write(bytes: Uint8Array): void;
  resize(size: TerminalSize): void;
  /** Tells the ids of all processes of the terminal, where the system does. */
  processes?(): Promise<ReadonlySet<number>>;
}

export type ShellProcess = PipedProcess | TerminalProcess;

export interface SandboxUnavailable {
  readonly status: 'sandbox-unavailable';
  readonly message: string;
  /** What a person can do about it, where that is known. */
  readonly recovery?: string;
  /** What the sandbox itself said. */
  readonly diagnostic?: string;
  readonly retryable?: true;
}

export interface UnsupportedLaunch {
  readonly status: 'unsupported';
  readonly requirement:
    | 'platform'
    | 'environment'
    | 'filesystem-mask'
    | 'network-isolation'
    | 'terminal';
  readonly message: string;
}

export type ProviderRefusal = SandboxUnavailable | UnsupportedLaunch;

export type ShellLaunchOutcome =
  | { readonly status: 'started'; readonly process: ShellProcess }
  | ProviderRefusal;

/** The folder whose files an execution works on. */
export interface ExecutionResource {
  readonly key: string;
  readonly root: string;
}

export interface HeldExecution {
  readonly executionId: string;
  readonly privateRoot: string;
  readonly resource?: ExecutionResource;
}

export type RecoveredExecution = Partial<HeldExecution> & { readonly executionId: string } & (
    | { readonly status: 'stopped' }
    | { readonly status: 'blocked'; readonly message: string }
  );

export interface ExecutionInput {
  readonly privateRoot: string;
  readonly resource?: ExecutionResource;
}

/** Starts contained programs, and knows of each until it is released, also over a restart. */
export interface ShellProvider {
  readonly name: string;
  /** To be called before anything of an execution starts. */
  prepare(input: ExecutionInput): Promise<{ readonly executionId: string }>;
  /** All that was prepared and not released, by whichever process. */
  inventory(): Promise<readonly HeldExecution[]>;
  /** Ends what is left of executions. Only "stopped" means that nothing of them runs. */
  recover(executionIds: readonly string[]): Promise<readonly RecoveredExecution[]>;
  /** Forgets a stopped execution. */
  release(executionId: string): Promise<void>;
  launch(launch: ShellLaunch): Promise<ShellLaunchOutcome>;
  /** Has the next launch start sooner. */
  warmUp?(): void;
  close?(): Promise<void>;
}
