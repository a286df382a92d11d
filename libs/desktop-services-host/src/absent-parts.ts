/*
 * Supplies machines, terminals and permissions that do no work. Serving logs a warning and closes
 * the port, completing a binding or answering a permission request rejects, and the remaining
 * calls do nothing or give an empty result, so a host can count, pause and close these parts like
 * real ones.
 */
import { CodedError } from '@zorlen/core';
import type { HostServices, ServicesHostParts } from './parts.ts';

/**
 * `Required` makes the compiler ask for every part but these two, which stay absent.
 */
type RequiredParts = Required<Omit<ServicesHostParts, 'openAgentHost' | 'openRevisions'>>;

/** Answers in place of the parts that a host was not given. */
export function absentParts({ log }: Pick<HostServices, 'log'>): RequiredParts {
  const noMachines = 'The desktop services host has no machine directory.';
  return {
    machines: {
      async serve(port) {
        log('machines.unavailable', { reason: noMachines }, 'warn');
        port.close();
      },
      streaming: async () => [],
      async completeBinding() {
        throw new CodedError('MACHINES_UNAVAILABLE', noMachines);
      },
      quiesce: async () => undefined,
      resume: () => undefined,
      close: async () => undefined,
    },
    terminals: {
      serve(port) {
        log('terminal.unavailable', undefined, 'warn');
        port.close();
      },
      countBusy: async () => 0,
      trustedRootsChanged: () => undefined,
      closeAll: async () => undefined,
    },
    permissions: {
      async answer() {
        throw new Error('The permission request was refused.');
      },
    },
  };
}
