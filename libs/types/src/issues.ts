import type { JsonObject } from '@zorlen/core';

/**
 * One problem of a kernel, a transcoder or the runtime itself, told to the person who wrote the model.
 * Issues cross the runtime wire, which refuses any that is not plain data of this shape.
 */
export interface KernelIssue {
  readonly message: string;
  /** What code branches on. */
  readonly code: KernelIssueCode;
  /** What failed: model code while it ran, the kernel or its library, or bundling the source. */
  readonly type: 'runtime' | 'kernel' | 'compilation';
  /** Warnings may accompany a success. The first error of a failed result names the failure. */
  readonly severity: 'error' | 'warning';
  readonly location?: ErrorLocation;
  /** The calls, the innermost first. */
  readonly stackFrames?: readonly StackFrame[];
  /** The stack as text, where it wasn't parsed or an engine has one of its own. */
  readonly stack?: string;
  /** Facts of the issue's producer; `producer` names the kernel that made it. */
  readonly details?: JsonObject;
}

/** Every code that an issue may carry. A new one is entered here first. */
export const kernelIssueCodes = [
  // The model
  'RUNTIME', // model code threw, or a failure has no code of its own
  'BUNDLER_FAILED',
  'GEOMETRY_INVALID',
  'INVALID_ANNOTATION', // what the model says about its mechanism doesn't fit its geometry
  'REPRESENTATION_UNSUPPORTED',
  'RESOURCE_LIMIT',
  'LIBRARY_VERSION_MISMATCH',
  // The kernel
  'KERNEL_BINDING_FAILED', // it failed to start, or its native library failed
  'KERNEL_CAPABILITY_MISSING',
  'KERNEL_NOT_PREPARED',
  'MIDDLEWARE_FAILED',
  // The request
  'PARAMETERS_INVALID', // the model doesn't have them, or doesn't take their values
  'EVALUATE_OPTIONS_INVALID',
  'VIEW_OPTIONS_INVALID',
  'EXPORT_OPTIONS_INVALID',
  'TRANSCODER_OPTIONS_INVALID',
  'RUNTIME_CONTENT_UNSUPPORTED',
  'VIEW_UNKNOWN',
  'VIEW_UNAVAILABLE',
  'EXPORT_UNKNOWN',
  'EXPORT_AMBIGUOUS',
  // Exports
  'HANDLE_MISSING', // the built geometry is gone and could not be built again
  'SOURCE_CHANGED', // the files moved on since the evaluation that the export belongs to
  'ARTIFACT_SET_INVALID',
  'TESSELLATION_UNSUPPORTED', // the file may be coarser than was asked for
  'TRANSCODER_CAPABILITY_MISSING',
  'TRANSCODER_INITIALIZATION_FAILED',
  'TRANSCODER_EXECUTION_FAILED',
] as const;

export type KernelIssueCode = (typeof kernelIssueCodes)[number];

/** A range in one line of a source file; lines and columns count from 1. */
export interface ErrorLocation {
  /** The project path, as the editor shows it. */
  readonly fileName: string;
  readonly startLineNumber: number;
  readonly startColumn: number;
  /** Equals `startLineNumber`; present exactly when `endColumn` is. */
  readonly endLineNumber?: number;
  readonly endColumn?: number;
}

/** One line of a stack text. */
export interface StackFrame {
  /** "<anonymous>" when the line names no function. */
  readonly functionName: string;
  readonly fileName: string;
  /** 0 counts as no line. */
  readonly lineNumber: number;
  readonly columnNumber: number;
  readonly context: FrameContext;
}

/** Model code, the script runtime's own code, or installed packages, kernels and the kernel runtime. */
export type FrameContext = 'user' | 'runtime' | 'framework';
