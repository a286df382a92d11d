import { CodedError, deepFreeze } from '@zorlen/core';
import type { KernelIssue, ParameterManifest } from '@zorlen/types';

/** What a runtime client answers when it is asked to describe a model. */
export type ModelDescription =
  | { readonly success: true; readonly parameters: ParameterManifest }
  | { readonly success: false; readonly issues: readonly KernelIssue[] };

/** The parameter contract of a described model. A model that can't be described has none. */
export function manifestOf(description: ModelDescription): ParameterManifest {
  // What came over a port isn't frozen any more, and only a frozen contract keeps its prepared checks.
  if (description.success) return deepFreeze(description.parameters);
  const messages = description.issues.map(({ message }) => message);
  throw new CodedError('DESCRIBE_FAILED', messages.join('\n') || 'The model cannot be described.');
}
