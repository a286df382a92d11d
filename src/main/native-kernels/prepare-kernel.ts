/*
 * Asks the host whether a kernel is ready, then either verifies and repairs it or prepares it.
 * Errors thrown on the way become failed outcomes, so callers look at the status instead of
 * catching. The error's own code is kept, as prepareDeclaredKernel decides by it whether to make a
 * manifest again.
 */
import { codeOf, messageOf } from '@zorlen/core';
import type { PreparationPlugin, PreparationProgress } from '@zorlen/native-kernels';
import {
  assertRepaired,
  selectionOfKernel,
  type PreparationHost,
} from '@zorlen/native-kernels/preparation';
import type { NativeKernelPreparation } from '@zorlen/services-frames';

export interface KernelRequest {
  readonly kernel: string;
  readonly signal: AbortSignal;
  readonly onProgress: (progress: PreparationProgress) => void;
}

/** Makes a kernel ready. One that is ready is looked through, and repaired if it was damaged. */
export async function prepareKernel(
  host: Pick<PreparationHost, 'inspectLaunch' | 'prepare' | 'verify'>,
  plugins: readonly PreparationPlugin[],
  { kernel, signal, onProgress }: KernelRequest,
): Promise<NativeKernelPreparation> {
  try {
    const request = { ...selectionOfKernel(plugins, kernel), signal, onProgress };
    const isReady = (await host.inspectLaunch(request)).status === 'ready';
    if (isReady) {
      const reports = await host.verify({ ...request, repair: true });
      // Throws if damage is left after the repair. The next check looks only for absent, so a
      // stale report would otherwise pass as ready.
      reports.forEach(assertRepaired);
      if (reports.every(({ status }) => status !== 'absent')) return { status: 'ready', kernel };
    }
    // Also reached when a part turns out to be absent during verification.
    const state = await host.prepare(request);
    switch (state.status) {
      case 'ready':
        return { status: 'ready', kernel };
      case 'blocked':
        return { status: 'blocked', kernel, reason: state.reason, message: state.message };
      default:
        return failed(kernel, new Error('The preparation was stopped.'));
    }
  } catch (error) {
    return failed(kernel, error);
  }
}

export function failed(kernel: string, error: unknown): NativeKernelPreparation {
  const code = codeOf(error) ?? 'PREPARE_KERNEL_FAILED';
  return { status: 'failed', kernel, code, message: messageOf(error) };
}
