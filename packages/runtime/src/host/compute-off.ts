import type { ComputeHost } from './parts.ts';

/** Every operation computes anew. */
export const computeOff: ComputeHost = {
  capability: () => ({ status: 'off' }),
  permitPublication() {},
  interruptPublication() {},
  notifyIdle() {},
  async dispose() {},
};
