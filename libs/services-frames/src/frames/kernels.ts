import type { HostExitRecord } from '@zorlen/types';
import type { Asked } from '../asked.ts';

// The services host asks here, and the main process answers.

export type KernelFramesToMain =
  | Asked<'runtime-port', { workspaceRoot: string }>
  /** The host doesn't wait for the answer any more, or is done with the port; its lease is let go. */
  | Asked<'runtime-port-release'>
  | Asked<'geometry-port', { workspaceRoot: string }>
  | Asked<'native-kernel-prepare', { kernel: string }>
  /** Answered once all frames before it are handled. */
  | Asked<'catch-up'>;

export type KernelFramesToHost =
  /** A port travels beside it. */
  | Asked<'runtime-port-answer'>
  /** How the kernel host has ended whose port answered the request. */
  | Asked<'runtime-port-exit', { exit: HostExitRecord }>
  /** A port travels beside it. */
  | Asked<'geometry-port-answer'>
  | Asked<'native-kernel-prepare-progress', { progress: unknown }>
  | Asked<'native-kernel-prepared', NativeKernelPreparation>
  | Asked<'caught-up'>
  /** The refusal settles whichever request of the host has this id. */
  | Asked<'request-refused', { message: string }>;

export type NativeKernelPreparation =
  | { readonly status: 'ready'; readonly kernel: string; readonly message?: string }
  | {
      readonly status: 'failed';
      readonly kernel: string;
      readonly code: string;
      readonly message: string;
    }
  | {
      readonly status: 'blocked';
      readonly kernel: string;
      readonly reason: string;
      readonly message?: string;
    };
