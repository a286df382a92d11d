import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { RuntimeCalls, RuntimeGroup, TraceEntry } from '../contract.ts';
import { clearDeadline, isPastDeadline, setDeadline } from './deadline.ts';
import { describeException } from './exceptions.ts';

export function createRuntimeCalls(trace: TraceEntry[]): RuntimeCalls {
  return {
    clear_kernel_trace() {
      trace.length = 0;
    },
    kernel_trace: () => [...trace],
    set_deadline(seconds) {
      if (seconds > 0) setDeadline(seconds);
      else clearDeadline();
    },
    deadline_passed: isPastDeadline,
  };
}

/** What one step may need at most: less would let it run dry halfway. */
const RESERVE_BYTES = 32 * 1024 * 1024;

interface Allocator {
  ___libc_malloc(bytes: number): number;
  ___libc_free(address: number): void;
}

export function createRuntimeGroup(oc: OpenCascadeInstance): RuntimeGroup {
  const { ___libc_malloc: allocate, ___libc_free: free } = oc as unknown as Allocator;
  return {
    reserve() {
      const address = allocate(RESERVE_BYTES);
      if (address !== 0) free(address);
      return address !== 0;
    },
    exception_info(rethrow) {
      try {
        rethrow();
        return null;
      } catch (thrown) {
        return describeException(oc, thrown);
      }
    },
  };
}
