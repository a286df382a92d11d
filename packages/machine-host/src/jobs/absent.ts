import { CodedError, onAbort } from '@zorlen/core';
import type { MachineJobs } from './contract.ts';

/** Answers in place of jobs where there are none: machines are found, bound and driven all the same. */
export function createAbsentJobs(): MachineJobs {
  const refuse = (): never => {
    throw new CodedError(
      'MACHINE_JOB_UNSUPPORTED',
      'This version of Qiv can’t run programs on machines.',
    );
  };
  return {
    checkJob: async () => refuse(),
    requestJob: async () => refuse(),
    resolveJob: async () => refuse(),
    withdrawJob: async () => refuse(),
    listJobs: async () => [],
    // eslint-disable-next-line require-yield
    async *watchJobs(_input, { signal }) {
      await new Promise<void>((resolve) => onAbort(signal, () => resolve()));
    },
    operationChanged: () => undefined,
    observe: () => undefined,
    interrupt: () => undefined,
    isBusy: () => false,
    isStreaming: () => false,
    forget: () => undefined,
    close: async () => undefined,
  };
}
