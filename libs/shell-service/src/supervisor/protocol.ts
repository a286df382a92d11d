import type { SandboxRuntimeConfig } from '@zorlen/contained-processes';
import type { KnownBefore } from '../leftovers/known-before.ts';

/** What the sandbox runtime is told of a launch. */
export type SandboxProfile = SandboxRuntimeConfig;

export interface ShellSupervisorJob {
  readonly command: string;
  readonly workingDirectory: string;
  readonly commandId: string;
  readonly profile: SandboxProfile;
  /** The command reaches the network through the supervisor's guard proxy. */
  readonly guard: boolean;
  /** The supervisor takes others out of use if its own parent ends first. */
  readonly known?: KnownBefore | undefined;
}

export type SupervisorAnswer =
  | {
      readonly status: 'ready';
      readonly argv: readonly string[];
      /** Processes that the sandbox needs outside of itself. */
      readonly helpers: readonly number[];
    }
  | { readonly status: 'unavailable'; readonly message: string };

export type SupervisorRequest =
  /** Gets ready for any job with this much of a profile. */
  | { readonly type: 'warm-up'; readonly job: Pick<ShellSupervisorJob, 'profile' | 'guard'> }
  | { readonly type: 'prepare'; readonly job: ShellSupervisorJob }
  /** The program that the supervisor ends if its own parent ends first. */
  | { readonly type: 'own'; readonly root: number }
  | { readonly type: 'close' };
