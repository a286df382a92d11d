import { nativeKernelsFrameType, type LaunchView, type NativeKernelsFrame } from '@zorlen/types';
import type { NativeDeployment } from '../contract.ts';

export interface ClosureRequest {
  readonly package: string;
  readonly kernel: string;
  /** The kernel starts from the first. */
  readonly dependencies: readonly string[];
  readonly deployment: NativeDeployment;
}

export type ClosureResolverAnswer =
  | { readonly status: 'ready'; readonly closures: Readonly<Record<string, LaunchView>> }
  | UnavailableClosure;

export interface UnavailableClosure {
  readonly status: 'unavailable';
  readonly reason: 'unsupported-target' | 'not-prepared';
  /** What a preparation would download. */
  readonly byteLength: number;
  /** Why this computer can't run it. */
  readonly detail?: string;
  /** Takes the place of the whole message. */
  readonly refusal?: string;
}

/** Finds what was prepared for a kernel. */
export type ClosureResolver = (request: ClosureRequest) => Promise<ClosureResolverAnswer>;

let latest: NativeKernelsFrame = { type: nativeKernelsFrameType, store: '', kernels: [] };

/** Has kernels start from what the main process says is prepared. A later frame holds for kernels that start later. */
export function installNativeKernels(frame: NativeKernelsFrame): void {
  latest = frame;
}

export const resolveClosure: ClosureResolver = async (request) => {
  const entry = latest.kernels.find(({ kernel }) => kernel === request.kernel);
  if (!entry) {
    const { describeMissing } = await import('./describe-missing.ts');
    return describeMissing(request);
  }
  if ('closure' in entry) {
    return { status: 'ready', closures: { [entry.closure.dependency]: entry.closure } };
  }
  const { refusal } = entry;
  return { status: 'unavailable', reason: 'not-prepared', byteLength: 0, refusal };
};
