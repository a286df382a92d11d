import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { clearDeadline, isPastDeadline, setDeadline } from './deadline.ts';
import { describeException } from './exceptions.ts';

/** The trace of calls that failed, and the deadline of a model. */
export interface RuntimeCalls {
  clear_kernel_trace(): void;
  kernel_trace(): readonly TraceEntry[];
  /** Sets the deadline in seconds from now; 0 takes it away. */
  set_deadline(seconds: number): void;
  deadline_passed(): boolean;
}

export interface TraceEntry {
  readonly call: string;
  readonly message: string;
}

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

/** The group `runtime`. */
export interface RuntimeGroup {
  /** False where the memory for another step isn't there. */
  reserve(): boolean;
  /** Tells the kind ("memory", "value" or another) and the text of a native exception that `rethrow` throws. */
  exception_info(rethrow: () => unknown): readonly [kind: string, text: string] | null;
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
