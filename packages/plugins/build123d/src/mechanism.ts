/*
 * Checks the motion that a Python model describes against the parts it returns. `checkMechanism`
 * first validates the intent, then the finished mechanism, and throws at the first of these that
 * doesn't hold. What remains are warnings: diagnostics that came with the model, and parts left
 * behind because another has their name. `nameParts` also serves the drawing of the view, so both
 * number names alike.
 */
import { isPlainRecord } from '@zorlen/core';
import { uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import {
  findNamesakesLeft,
  isPartAlone,
  resolveMechanismComponents,
  toMechanismKernelIssue,
  validateMechanismMotion,
  type GivenNames,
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

/** Numbers parts of the same name, by which a mechanism tells them apart. `given` gets to know what each name became. */
export function nameParts(names: readonly string[], given?: GivenNames): string[] {
  // The map lives for one call, so numbering starts afresh for each model and depends on the order
  // of the parts.
  const usedNames: UsedNames = new Map();
  return names.map((name) => uniqueShapeName(name, usedNames, given));
}

/** Fails for a mechanism that doesn't fit its parts, and answers what else is odd about it as warnings. */
export function checkMechanism({
  partNames = [],
  mechanism,
  mechanismIntent,
  mechanismDiagnostics = [],
}: PythonModelFacts): readonly KernelIssue[] {
  if (isPlainRecord(mechanismIntent)) {
    const { connections, couplings, animations } = mechanismIntent;
    // Couplings may only refer to coordinates that a connection offers. With "hinge" as the only
    // one, a coupling whose follower is "door" fails at /couplings/0.
    const coordinates = coordinatesOf(connections);
    failFor(validateMechanismMotion({ coordinates, couplings, animations }), 'Mechanism intent');
  }
  const givenNames: GivenNames = new Map();
  if (isPlainRecord(mechanism)) {
    const names = nameParts(partNames, givenNames);
    // These ids only have to tell the parts apart during this check; the view has its own, such as
    // "component:lid".
    const componentIds = new Map(names.map((name, index) => [name, `part-${index}`]));
    const resolved = resolveMechanismComponents({ source: mechanism, componentIds });
    // A model may return one part of its mechanism by itself, say only the lid of a hinged box.
    // The links to absent parts are no error then.
    if (resolved.status === 'invalid' && !isPartAlone(mechanism, componentIds)) {
      failFor(resolved.issues, 'Mechanism');
    }
  }
  // A diagnostic that lacks one of the four texts makes `parse` throw instead of passing on half a
  // warning.
  const noticed = mechanismDiagnostics.map(
    (diagnostic) => diagnosticSchema.parse(diagnostic) as MechanismIssue,
  );
  return [...noticed, ...findNamesakesLeft(mechanism, givenNames)].map((issue) =>
    toMechanismKernelIssue({ issue, kernelId }),
  );
}

function coordinatesOf(connections: unknown): readonly string[] {
  // Connections may come as a list or as a record by name; null or undefined counts as none.
  const listed = Array.isArray(connections) ? connections : Object.values(connections ?? {});
  const coordinates = listed.flatMap((connection) =>
    isPlainRecord(connection) && isPlainRecord(connection['playbackCoordinates'])
      ? Object.values(connection['playbackCoordinates'])
      : [],
  );
  // A coordinate that several connections share is listed once, and values other than strings are
  // dropped.
  return [...new Set(coordinates.filter((coordinate) => typeof coordinate === 'string'))];
}

function failFor(issues: readonly MechanismIssue[], what: string): void {
  if (issues.length === 0) return;
  throw new Build123dKernelError(
    issues.map((issue) => {
      const told = toMechanismKernelIssue({ issue, kernelId });
      // Puts the name of the checked thing into the message, so "Mechanism /couplings/0" becomes
      // "Mechanism intent /couplings/0".
      return { ...told, message: told.message.replace('Mechanism', what), severity: 'error' };
    }),
  );
}
