import { deepFreeze } from '@zorlen/core';
import type { MechanismDocument, MechanismIssue } from '@zorlen/types';
import { issue } from './issues.ts';
import { dofId, jointSpecs } from './joints.ts';
import { checkReference } from './limits.ts';
import { compile, type MechanismPlan } from './plan.ts';
import { checkRelations, type MechanismMotion } from './relations.ts';
import { checkAnimationShapes } from './shape/check-animations.ts';
import { checkCouplingShapes } from './shape/check-couplings.ts';
import { checkShape } from './shape/check-shape.ts';
import { checkTree } from './tree.ts';

export interface MechanismRefusal {
  readonly status: 'invalid';
  readonly issues: readonly MechanismIssue[];
}

/** Plans by admitted document. These documents are frozen copies, so a plan never goes stale. */
const plans = new WeakMap<object, MechanismPlan>();

/** Checks any value as a mechanism, and compiles it into what poses are computed from. */
export function analyzeMechanism(
  input: unknown,
): MechanismRefusal | { readonly status: 'admitted'; readonly plan: MechanismPlan } {
  const known = plans.get(input as object);
  if (known) return { status: 'admitted', plan: known };
  const shapeIssues = checkShape(input);
  if (shapeIssues.length > 0) return { status: 'invalid', issues: shapeIssues };

  // The shape leaves nothing that JSON can't hold, and JSON leaves out members that are undefined.
  const mechanism = deepFreeze(JSON.parse(JSON.stringify(input)) as MechanismDocument);
  const dofs = collectDofIds(mechanism);
  const tree = checkTree(mechanism);
  const relations = checkRelations(mechanism, dofs.ids);
  const issues = [...dofs.issues, ...tree.issues, ...relations.issues];
  if (issues.length > 0) return { status: 'invalid', issues };

  const plan = compile(mechanism, tree.joints, relations.couplings);
  const referenceIssues = checkReference(plan);
  if (referenceIssues.length > 0) return { status: 'invalid', issues: referenceIssues };
  plans.set(mechanism, plan);
  return { status: 'admitted', plan };
}

/** Checks any value as a mechanism. What is admitted is a frozen copy. */
export function admitMechanism(
  input: unknown,
): MechanismRefusal | { readonly status: 'admitted'; readonly mechanism: MechanismDocument } {
  const analysis = analyzeMechanism(input);
  if (analysis.status === 'invalid') return analysis;
  return { status: 'admitted', mechanism: analysis.plan.mechanism };
}

/** Checks couplings and animations whose joints aren't known yet, only the coordinates that they will have. */
export function validateMechanismMotion(motion: {
  readonly coordinates: readonly string[];
  readonly couplings: unknown;
  readonly animations: unknown;
}): MechanismIssue[] {
  const { coordinates, couplings, animations } = motion;
  const issues = [...checkCouplingShapes(couplings), ...checkAnimationShapes(animations)];
  if (issues.length > 0) return issues;
  return checkRelations({ couplings, animations } as MechanismMotion, new Set(coordinates)).issues;
}

function collectDofIds({ joints }: MechanismDocument): {
  ids: ReadonlySet<string>;
  issues: MechanismIssue[];
} {
  const ids = new Set<string>();
  const issues: MechanismIssue[] = [];
  for (const [jointId, { type }] of Object.entries(joints)) {
    for (const spec of jointSpecs[type]) {
      const id = dofId(jointId, spec);
      if (ids.has(id)) {
        const message = `Degree-of-freedom id "${id}" is produced by two joints.`;
        issues.push(issue('DUPLICATE_ID', ['joints', jointId], message, 'Rename one of them.'));
      }
      ids.add(id);
    }
  }
  return { ids, issues };
}
