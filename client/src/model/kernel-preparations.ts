import { signal } from '@preact/signals';
import { getOwn, isPlainRecord, Topic } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { showEnd } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';

/** How far a preparation is, as the person reads it. */
export interface PreparationState {
  readonly step: string;
  readonly completedBytes: number;
  readonly totalBytes: number;
}

/** The kernels that are being prepared, whoever asked for them. */
export const preparations = signal<Readonly<Record<string, PreparationState>>>({});

/** Hears of each kernel that has become ready. */
export const preparedKernels = new Topic<string>({ name: 'prepared-kernels' });

const steps = {
  downloading: 'Downloading',
  verifying: 'Checking',
  unpacking: 'Unpacking',
  sealing: 'Trying it out',
};

export function followPreparations(): void {
  qivPage.onKernelPreparation(({ kernel, state }) => {
    if (state.status === 'preparing') {
      const { phase, completedBytes, totalBytes } = state;
      note(kernel, { step: steps[phase], completedBytes, totalBytes });
      return;
    }
    note(kernel, undefined);
    if (state.status !== 'ready') return;
    failures.get(kernel)?.(); // somebody else may have had it prepared
    preparedKernels.emit(kernel);
  });
}

/** Take back what was told of each kernel's last preparation, if it failed. */
const failures = new Map<string, () => void>();

/** Has the kernel's programs downloaded, or repaired. Models that wait for it are built anew then. */
export async function prepareKernel(kernel: string): Promise<void> {
  failures.get(kernel)?.();
  note(kernel, { step: 'Beginning', completedBytes: 0, totalBytes: 0 });
  try {
    const outcome = await qivPage.prepareKernel(kernel);
    if (outcome.status !== 'ready') {
      const words = outcome.message ?? `${kernel} can’t be prepared on this computer.`;
      failures.set(kernel, showEnd(words));
    }
  } catch (error) {
    failures.set(kernel, showEnd(`${kernel} wasn’t prepared. ${reasonOf(error)}`));
  } finally {
    note(kernel, undefined);
  }
}

function note(kernel: string, state: PreparationState | undefined): void {
  const { [kernel]: _, ...others } = preparations.value;
  preparations.value = state ? { ...others, [kernel]: state } : others;
}

export interface PreparationOffer {
  readonly kernel: string;
  /** Whether the kernel is there, but damaged. */
  readonly isRepair: boolean;
  /** What has to be downloaded, where that is known. */
  readonly byteLength: number;
}

/** The kernel that has to be prepared, if that is what the issue is about. */
export function preparationOffer({ code, details }: KernelIssue): PreparationOffer | undefined {
  const prepare = details && getOwn(details, 'prepare');
  const input = isPlainRecord(prepare) ? prepare['input'] : undefined;
  const kernel = isPlainRecord(input) ? input['kernel'] : undefined;
  if (typeof kernel !== 'string') return undefined;
  const size = details?.['byteLength'];
  const isRepair = code !== 'KERNEL_NOT_PREPARED';
  return { kernel, isRepair, byteLength: typeof size === 'number' ? size : 0 };
}
