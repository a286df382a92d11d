import type { KernelIssue } from '@zorlen/types';

/** Warns that a shape of a model shows nothing. The reason goes on after a colon. */
export function createEmptyShapeIssue({
  kernelId,
  name,
  reason,
}: Record<'kernelId' | 'name' | 'reason', string>): KernelIssue {
  return {
    message: `The shape "${name}" is empty: ${reason}.`,
    code: 'GEOMETRY_INVALID',
    type: 'kernel',
    severity: 'warning',
    details: { producer: { kernelId } },
  };
}
