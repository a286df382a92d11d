/*
 * Keeps the stage at which rendering failed: RenderError carries it as a code, and renderFailure
 * copies that into the details of a kernel error.
 */
import { messageOf } from '@zorlen/core';
import { createKernelError, type KernelFailure } from '@zorlen/runtime';

export type RenderErrorCode =
  | 'parse' // the options, the drawing or the model
  | 'backend' // the codecs can't be loaded
  | 'encode';

export class RenderError extends Error {
  readonly code: RenderErrorCode;

  constructor(code: RenderErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.name = 'RenderError';
    this.code = code;
  }
}

export function renderFailure(error: unknown): KernelFailure {
  // Errors of other classes, such as those a library throws, count as parse failures.
  const code = error instanceof RenderError ? error.code : 'parse';
  return createKernelError([
    {
      message: messageOf(error),
      code: 'RUNTIME',
      type: 'runtime',
      severity: 'error',
      details: { type: 'render', code },
    },
  ]);
}
