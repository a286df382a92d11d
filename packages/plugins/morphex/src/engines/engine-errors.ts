import type { JsonObject } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';

/** A failure that tells in the form of an issue what is wrong. */
export class MorphexError extends Error {
  readonly issue: KernelIssue;

  constructor(issue: KernelIssue, options?: ErrorOptions) {
    super(issue.message, options);
    this.name = new.target.name;
    this.issue = issue;
  }
}

/** An engine couldn't be had from its host. */
export class MorphexEngineError extends MorphexError {}

/** Which engine was asked for, and where. */
export interface EngineLocation {
  readonly format: string;
  readonly url: URL;
}

export type DeliveryFailure =
  | { readonly engineFailure: 'unreachable' }
  | { readonly engineFailure: 'status'; readonly status: number }
  | { readonly engineFailure: 'redirect'; readonly status?: number }
  | {
      readonly engineFailure: 'integrity';
      readonly check?: 'byteLength' | 'sha256' | 'gunzip';
      readonly file?: 'gzip' | 'wasm';
    };

export function deliveryError(
  { format, url }: EngineLocation,
  failure: DeliveryFailure,
  options?: ErrorOptions,
): MorphexEngineError {
  const { href, pathname } = url;
  const host = url.host || pathname; // a file's address has none
  const issue: KernelIssue = {
    message: `morphex could not load the ${format} engine from ${host}: ${describeFailure(failure)}.`,
    code: 'KERNEL_BINDING_FAILED',
    type: 'kernel',
    severity: 'error',
    details: { producer: 'morphex', format, host, url: href, ...failure } as JsonObject,
  };
  return new MorphexEngineError(issue, options);
}

function describeFailure(failure: DeliveryFailure): string {
  switch (failure.engineFailure) {
    case 'unreachable':
      return 'the host could not be reached';
    case 'status':
      return `the host answered HTTP ${failure.status}`;
    case 'redirect':
      return 'the host redirected, and engines are never fetched through a redirect';
    case 'integrity': {
      const { file = 'engine', check = 'integrity' } = failure;
      return `the ${file} bytes failed the ${check} check against morphex-ts/digests`;
    }
  }
}

/** The engines can't be used before somebody mends how they are set up. */
export function enginesNotPrepared(message: string): MorphexError {
  return new MorphexError({
    message,
    code: 'KERNEL_NOT_PREPARED',
    type: 'kernel',
    severity: 'error',
    details: { producer: 'morphex' },
  });
}
