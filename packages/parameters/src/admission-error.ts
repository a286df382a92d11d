import { CodedError } from '@zorlen/core';
import type { ParameterDiagnostic } from '@zorlen/types';
import { rootResource } from './dialect.ts';

/** A declaration, a manifest or values that the parameter contract refuses. */
export class ParameterAdmissionError extends CodedError {
  readonly diagnostics: readonly [ParameterDiagnostic, ...ParameterDiagnostic[]];

  constructor(diagnostics: readonly [ParameterDiagnostic, ...ParameterDiagnostic[]]) {
    const [first, ...others] = diagnostics;
    const more = others.length > 0 ? ` (and ${others.length} more)` : '';
    super(first.code, `${placeText(first)}${first.message}${more}`);
    this.diagnostics = diagnostics;
  }
}

function placeText({ instancePointer, pointer }: ParameterDiagnostic): string {
  const place = instancePointer || pointer;
  return place === '' ? '' : `${place}: `;
}

/** What a finding is about; without a resource, it is the declaration's own schema. */
type FindingDetails = Partial<Omit<ParameterDiagnostic, 'code' | 'message'>>;

export function refuse(code: string, message: string, details: FindingDetails = {}): never {
  throw new ParameterAdmissionError([
    { code, message, resource: rootResource, pointer: '', ...details },
  ]);
}
