/*
 * Switches reuse off: `createComputeRuntime` returns this capability unwrapped, and the other
 * methods do nothing.
 */
import type { StartCompute } from './parts.ts';

/** Every operation computes anew. */
export const computeOff: StartCompute = () => ({
  capability: () => ({ status: 'off' }),
  permitPublication() {},
  interruptPublication() {},
  notifyIdle() {},
  async dispose() {},
});
