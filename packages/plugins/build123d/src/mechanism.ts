import { isPlainRecord } from '@zorlen/core';
import {
  resolveMechanismComponents,
  toMechanismKernelIssue,
  validateMechanismMotion,
} from '@zorlen/kinematics';
import type { PythonModelFacts } from '@zorlen/native-kernels/python-kernel';
import type { KernelIssue, MechanismIssue } from '@zorlen/types';
import { z } from 'zod';
import { Build123dKernelError } from './build-error.ts';
import { kernelId } from './identity.ts';

const diagnosticSchema = z.object({
  code: z.string(),
  path: z.string(),
  message: z.string(),
  recovery: z.string(),
});

/** Fails for a mechanism that doesn't fit its parts, and answers what the worker has noticed about it as warnings. */
export function checkMechanism({
  partNames = [],
  mechanism,
  mechanismIntent,
  mechanismDiagnostics = [],
}: PythonModelFacts): readonly KernelIssue[] {
  if (isPlainRecord(mechanismIntent)) {
    const { connections, couplings, animations } = mechanismIntent;
    const coordinates = coordinatesOf(connections);
    failFor(validateMechanismMotion({ coordinates, couplings, animations }), 'Mechanism intent');
  }
  if (isPlainRecord(mechanism)) {
    const componentIds = new Map(partNames.map((name, index) => [name, `part-${index}`]));
    const resolved = resolveMechanismComponents({ source: mechanism, componentIds });
    if (resolved.status === 'invalid') failFor(resolved.issues, 'Mechanism');
  }
  return mechanismDiagnostics.map((diagnostic) => {
    const issue = diagnosticSchema.parse(diagnostic) as MechanismIssue;
    return toMechanismKernelIssue({ issue, kernelId });
  });
}

function coordinatesOf(connections: unknown): readonly string[] {
  const listed = Array.isArray(connections) ? connections : Object.values(connections ?? {});
  const coordinates = listed.flatMap((connection) =>
    isPlainRecord(connection) && isPlainRecord(connection['playbackCoordinates'])
      ? Object.values(connection['playbackCoordinates'])
      : [],
  );
  return [...new Set(coordinates.filter((coordinate) => typeof coordinate === 'string'))];
}

function failFor(issues: readonly MechanismIssue[], what: string): void {
  if (issues.length === 0) return;
  throw new Build123dKernelError(
    issues.map((issue) => {
      const told = toMechanismKernelIssue({ issue, kernelId });
      return { ...told, message: told.message.replace('Mechanism', what), severity: 'error' };
    }),
  );
}
