import type { RawModule, RuntimeGroup } from '@zorlen/nurbs-kernel';
import { KernelError, ModelingError, _KernelFault } from './errors.ts';

/** The error that a native exception of the kernel stands for. Anything else comes back as it is. */
export function _cppError(raw: RawModule, failure: unknown): unknown {
  // Engines without native exceptions have no such class.
  if (typeof WebAssembly.Exception !== 'function' || !(failure instanceof WebAssembly.Exception)) {
    return failure;
  }
  try {
    const readException = raw['runtime__exception_info'] as RuntimeGroup['exception_info'];
    const told = readException(() => {
      throw failure;
    });
    if (!told) return failure;
    const [kind, text] = told;
    if (kind === 'memory') {
      return new Error(`SM_ERR_OUT_OF_MEMORY: the kernel ran out of memory (${text})`);
    }
    return kind === 'value' ? new RangeError(text) : new Error(text);
  } catch {
    return failure;
  }
}

// Mistakes of the caller or of the binding, which have these names without classes of their own.
const mistakes = new Set([
  'TypeError',
  'RangeError',
  'ReferenceError',
  'SyntaxError',
  'BindingError',
  'UnboundTypeError',
  'InternalError',
]);

/** Whether the kernel failed, rather than its caller. */
export function _isRuntimeError(failure: unknown): failure is Error {
  if (failure instanceof ModelingError || isTrap(failure)) return true;
  if (!(failure instanceof Error) || Object.getPrototypeOf(failure) !== Error.prototype)
    return false;
  return failure.name.endsWith('Error') && !mistakes.has(failure.name);
}

/** The kernel itself broke down: in this thread, or in the worker that tried a risky step. */
export function _isCrash(failure: unknown): boolean {
  if (failure instanceof _KernelFault) return !failure.timedOut;
  return isTrap(failure) || (failure instanceof KernelError && _isCrash(failure.cause));
}

/**
 * What a fallback throws for a failure that it doesn't expect: the failure itself, or what a crash is
 * to the person.
 */
export function _crashOf(failure: unknown): unknown {
  if (!isTrap(failure)) return failure;
  const error = new KernelError('kernel', crashText(failure), null, crashHint());
  error.cause = failure;
  return error;
}

/** Native code that left its own memory or its functions. */
export function isTrap(failure: unknown): failure is Error & { readonly name: 'RuntimeError' } {
  return failure instanceof Error && failure.name === 'RuntimeError';
}

export function crashText(trap: Error): string {
  return `the kernel crashed (${trap.message})`;
}

export function crashHint(hint?: string | null): string {
  const crashed = 'the kernel crashed on these shapes: make them simpler or in smaller steps';
  return hint ? `${crashed}; ${hint}` : crashed;
}
