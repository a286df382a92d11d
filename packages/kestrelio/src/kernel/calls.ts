import type { TraceEntry } from '@zorlen/nurbs-kernel';
import { KernelError, _KernelFault } from './errors.ts';
import { ext, k } from './module.ts';
import { _isRuntimeError, crashHint, crashText, isTrap } from './native-failures.ts';

const outOfMemory = 'SM_ERR_OUT_OF_MEMORY';

/**
 * Runs one step of the kernel. What fails there is thrown as a `KernelError` of the operation, with
 * `hint` to tell what to change; mistakes of the caller pass through as they are.
 */
export function kernelCall<Result>(
  operation: string,
  step: () => Result,
  hint?: string | null,
): Result {
  ext.clear_kernel_trace();
  if (!k.runtime.reserve()) {
    const detail = `${outOfMemory}: the memory is used up`;
    throw new KernelError(operation, detail, outOfMemory, _outOfMemoryHint());
  }
  try {
    return step();
  } catch (failure) {
    throw toKernelError(operation, failure, hint);
  }
}

function toKernelError(operation: string, failure: unknown, hint?: string | null): unknown {
  if (failure instanceof KernelError || !_isRuntimeError(failure)) return failure;
  if (failure instanceof _KernelFault && failure.timedOut) return failure;
  const detail = isTrap(failure) ? crashText(failure) : failure.message;
  const status = /SM_ERR_[A-Z0-9_]+/.exec(detail)?.[0] ?? null;
  const error = new KernelError(operation, detail, status, hintFor(failure, status, hint));
  error.cause = failure;
  return _traced(error, isTrap(failure) ? [] : _traceOf(failure));
}

function hintFor(failure: Error, status: string | null, hint?: string | null): string | null {
  if (status === outOfMemory) return _outOfMemoryHint();
  if (isTrap(failure)) return crashHint(hint);
  if (hint) return hint;
  if (!(failure instanceof _KernelFault)) return null;
  return failure.message.slice(failure.message.indexOf(': ') + 2);
}

/** The kernel can't tell how much memory it has in use, so the hint has no figures. */
export function _outOfMemoryHint(): string {
  return 'the kernel ran out of memory: dispose() parts you no longer need, or let the event loop run so that the garbage collector frees them';
}

/** What the kernel did before a failure. */
export function _traceOf(failure: unknown): readonly TraceEntry[] {
  return failure instanceof KernelError ? failure.trace : ext.kernel_trace();
}

export function _traced(error: KernelError, trace: readonly TraceEntry[]): KernelError {
  error.trace = trace;
  return error;
}
