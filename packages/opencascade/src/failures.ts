import { messageOf } from '@zorlen/core';
import {
  createFrameClassifier,
  deriveLocationFromFrames,
  explainRefusal,
  explainUndeclaredName,
  isRenderAbortedError,
  parseStackTrace,
  resolveSourcePath,
  type ModelModule,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue, StackFrame } from '@zorlen/types';
import { formatOcExceptionMessage } from './failure-messages.ts';
import type { Bindings } from './instance.ts';

/** A failure of OpenCascade, thrown where model code called it. */
export class OcKernelError extends Error {
  readonly typeName: string;
  readonly rawMessage: string;

  constructor(typeName: string, rawMessage: string) {
    super(formatOcExceptionMessage(typeName, rawMessage));
    this.name = 'OcKernelError';
    this.typeName = typeName;
    this.rawMessage = rawMessage;
  }
}

/**
 * What a call into OpenCascade threw, as model code gets it. Native exceptions have no stack, and that of a breakdown
 * is mostly native code.
 */
export function toCallError(thrown: unknown, oc: Bindings): unknown {
  if (!isTrap(thrown) && !isWebAssemblyException(thrown)) return thrown;
  const error = isTrap(thrown) ? createTrapError(thrown) : createExceptionError(thrown, oc);
  Error.captureStackTrace(error, toCallError);
  return error;
}

function createExceptionError(exception: WebAssembly.Exception, oc: Bindings): OcKernelError {
  try {
    return new OcKernelError(...oc.getExceptionMessage(exception));
  } catch {
    return new OcKernelError('', 'Unknown C++ exception');
  }
}

export interface OcErrorContext {
  /** The source map of the bundle that ran, as far as the run came. */
  readonly bundleSourceMap?: string | undefined;
  readonly entryUrl?: string | undefined;
  readonly code?: string | undefined;
  /** Traces frames inside a kernel's library to its sources. */
  applySecondarySourceMaps?(frames: readonly StackFrame[]): readonly StackFrame[];
}

export function errorContextOf(model: ModelModule | undefined): OcErrorContext {
  return { bundleSourceMap: model?.sourceMap, entryUrl: model?.entryUrl, code: model?.code };
}

/** Turns whatever an operation of an OpenCascade kernel threw into an issue at the model's own line. */
export function formatOcRuntimeError(
  thrown: unknown,
  oc: Bindings,
  {
    bundleSourceMap,
    entryUrl,
    code,
    applySecondarySourceMaps = (frames) => frames,
  }: OcErrorContext = {},
): KernelIssue {
  if (isRenderAbortedError(thrown)) {
    const message = messageOf(thrown);
    return { message, code: 'RUNTIME', type: 'runtime', severity: 'error', stackFrames: [] };
  }
  const { error = thrown, ...failure } = describeFailure(thrown, oc);
  const message = explainUndeclaredName(failure.message, code);
  const stackFrames = applySecondarySourceMaps(
    parseStackTrace(error, {
      classifyFrame: createFrameClassifier(),
      sourceMap: bundleSourceMap,
      lastEntryName: entryUrl,
      resolveSourcePath,
    }),
  );
  const location = deriveLocationFromFrames(stackFrames, bundleSourceMap, resolveSourcePath);
  return { ...failure, message, severity: 'error', stackFrames, ...(location && { location }) };
}

interface Failure extends Pick<KernelIssue, 'message' | 'code' | 'type' | 'stack'> {
  /** Has the stack, where that isn't the thrown value itself. */
  readonly error?: Error;
}

const kernelFailure = { code: 'KERNEL_BINDING_FAILED', type: 'kernel' } as const;

function describeFailure(thrown: unknown, oc: Bindings): Failure {
  if (thrown instanceof OcKernelError) return { ...kernelFailure, message: thrown.message };
  if (isTrap(thrown)) return { ...kernelFailure, message: createTrapError(thrown).message };
  if (isWebAssemblyException(thrown)) {
    return { ...kernelFailure, message: decodeWebAssemblyException(thrown, oc) };
  }
  const pointer = exceptionPointerOf(thrown, oc);
  if (pointer !== undefined) {
    const { message, cppStack } = decodeOcException(pointer, oc);
    const error = thrown instanceof Error ? thrown : new Error(message);
    return { ...kernelFailure, message, error, ...(cppStack && { stack: cppStack }) };
  }
  const message = explainRefusal(thrown) ?? withUnnumberedName(messageOf(thrown));
  return { code: 'RUNTIME', type: 'runtime', message };
}

/** Most published scripts number the overloads of a class or function, as other builds of OpenCascade do. */
function withUnnumberedName(message: string): string {
  const numbered = /(\w+)_\d+ is not a (?:constructor|function)$/.exec(message);
  if (!numbered) return message;
  return `${message}. Here it is "${numbered[1]}": the arguments choose the overload.`;
}

function isWebAssemblyException(thrown: unknown): thrown is WebAssembly.Exception {
  return typeof WebAssembly.Exception === 'function' && thrown instanceof WebAssembly.Exception;
}

/** Native code that was given something impossible, and left its own memory or its functions. */
function isTrap(thrown: unknown): thrown is Error {
  return thrown instanceof Error && thrown.name === 'RuntimeError';
}

function createTrapError({ message }: Error): OcKernelError {
  return new OcKernelError('', `OpenCascade broke down: ${message}`);
}

function decodeWebAssemblyException(exception: WebAssembly.Exception, oc: Bindings): string {
  try {
    return formatOcExceptionMessage(...oc.getExceptionMessage(exception));
  } catch {
    return 'KernelError: The geometry kernel threw an undecodable C++ exception';
  }
}

/**
 * Builds without WebAssembly exceptions throw the address of a failure, alone or in an error. To the others, a
 * number is only what a model has thrown.
 */
function exceptionPointerOf(thrown: unknown, oc: Bindings): number | undefined {
  const { getExceptionMessage } = oc as Partial<Bindings>;
  if (getExceptionMessage) return undefined;
  const pointer = thrown instanceof Error ? (thrown as { excPtr?: unknown }).excPtr : thrown;
  return typeof pointer === 'number' ? pointer : undefined;
}

function decodeOcException(pointer: number, oc: Bindings): { message: string; cppStack?: string } {
  try {
    using failure = oc.OCJS.getStandard_FailureData(pointer);
    return {
      message: formatOcExceptionMessage(failure.ExceptionType(), failure.what()),
      cppStack: failure.GetStackString(),
    };
  } catch {
    return { message: `KernelError: Unknown kernel error (code ${pointer})` };
  }
}
