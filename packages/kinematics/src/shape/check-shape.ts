/*
 * Checks the whole structure of an unknown value before it is treated as a mechanism document.
 * Once the value is known to be an object, each member goes to its own check and the issues are
 * joined in a fixed order, so one broken member doesn't hide problems in another. Joints,
 * couplings and animations have checks of their own elsewhere; version, units, root and links are
 * handled here. An empty result means the structure fits.
 */
import { isPlainRecord } from '@zorlen/core';
import type { MechanismIssue } from '@zorlen/types';
import { checkId, issue, show, unknownKeys, type IssuePath } from '../issues.ts';
import { checkAnimationShapes } from './check-animations.ts';
import { checkCouplingShapes } from './check-couplings.ts';
import { checkJoint } from './check-joint.ts';

/**
 * A new member of the document must be added here as well as checked below, or it is reported as
 * unknown.
 */
const members = ['schemaVersion', 'units', 'root', 'links', 'joints', 'couplings', 'animations'];

/** Whether the value is built like a mechanism document. What its ids refer to is checked later. */
export function checkShape(input: unknown): MechanismIssue[] {
  if (!isPlainRecord(input)) {
    const recovery = 'Give { schemaVersion, units, root, links, joints }.';
    return [issue('INVALID_SHAPE', [], 'A mechanism must be an object.', recovery)];
  }
  const { schemaVersion, units, root, links, joints, couplings, animations } = input;
  return [
    ...unknownKeys(input, members, []),
    ...checkSchemaVersion(schemaVersion),
    ...checkUnits(units),
    ...checkRoot(root),
    ...checkLinks(links),
    ...checkJoints(joints),
    ...checkCouplingShapes(couplings),
    ...checkAnimationShapes(animations),
  ];
}

function checkSchemaVersion(version: unknown): MechanismIssue[] {
  // The comparison is strict, so a missing version and the string "1" are both refused.
  if (version === 1) return [];
  const message = `Schema version ${show(version)} is not supported.`;
  return [issue('UNSUPPORTED_SCHEMA', ['schemaVersion'], message, 'Set schemaVersion to 1.')];
}

function checkUnits(units: unknown): MechanismIssue[] {
  if (!isPlainRecord(units)) {
    const recovery = 'Give units such as { length: "mm", angle: "deg" }.';
    const message = 'Units must be an object { length, angle }.';
    return [issue('INVALID_UNIT', ['units'], message, recovery)];
  }
  const { length, angle } = units;
  const issues = unknownKeys(units, ['length', 'angle'], ['units']);
  // Both units are required: an undefined one matches neither name and is reported.
  if (length !== 'm' && length !== 'mm') {
    const message = `Length unit ${show(length)} is not supported.`;
    issues.push(issue('INVALID_UNIT', ['units', 'length'], message, 'Use "m" or "mm".'));
  }
  if (angle !== 'rad' && angle !== 'deg') {
    const message = `Angle unit ${show(angle)} is not supported.`;
    issues.push(issue('INVALID_UNIT', ['units', 'angle'], message, 'Use "rad" or "deg".'));
  }
  return issues;
}

function checkRoot(root: unknown): MechanismIssue[] {
  // Whether a link of this name exists isn't asked here.
  if (typeof root === 'string') return [];
  const recovery = 'Name the link that stands still.';
  return [issue('INVALID_SHAPE', ['root'], 'The root must be a link id string.', recovery)];
}

function checkLinks(links: unknown): MechanismIssue[] {
  if (!isPlainRecord(links)) {
    const message = 'Links must be an object keyed by link id.';
    return [issue('INVALID_SHAPE', ['links'], message, 'Give { "<link id>": { … } }.')];
  }
  // One map serves all links, so that a component listed in two of them is noticed. Links are
  // visited in the order of Object.entries, which puts ids such as "2" before others, and that
  // order decides which link counts as the owner.
  const ownerOf = new Map<string, string>();
  return Object.entries(links).flatMap(([id, link]) => [
    ...checkId(id, ['links', id]),
    ...checkLink(id, link, ownerOf),
  ]);
}

function checkLink(id: string, link: unknown, ownerOf: Map<string, string>): MechanismIssue[] {
  const path: IssuePath = ['links', id];
  // A link that carries nothing still needs its components array, which may be empty.
  if (!isPlainRecord(link) || !Array.isArray(link['components'])) {
    const message = 'A link must be an object { components: string[] }.';
    return [issue('INVALID_SHAPE', path, message, 'List the components that move as one.')];
  }
  // As Array.from also visits holes, a gap in the list is reported as a component that isn't a
  // string.
  const components = Array.from<unknown, MechanismIssue[]>(link['components'], (component, index) =>
    checkComponent(component, id, [...path, 'components', index], ownerOf),
  );
  return [...unknownKeys(link, ['components'], path), ...components.flat()];
}

/** The first link that lists a component carries it. */
function checkComponent(
  component: unknown,
  link: string,
  path: IssuePath,
  ownerOf: Map<string, string>,
): MechanismIssue[] {
  if (typeof component !== 'string') {
    const recovery = 'Give the id of a component.';
    return [issue('INVALID_SHAPE', path, 'A component must be a string.', recovery)];
  }
  const owner = ownerOf.get(component);
  // A second listing is refused even within one link. If base and lid both list "a", base stays
  // its owner and the issue points to the entry in lid.
  if (owner === undefined) {
    ownerOf.set(component, link);
    return [];
  }
  const message = `Component "${component}" is already carried by link "${owner}".`;
  return [issue('DUPLICATE_COMPONENT', path, message, 'List it once, in the link it moves with.')];
}

function checkJoints(joints: unknown): MechanismIssue[] {
  // Unlike couplings and animations, joints can't be left out: undefined is refused here, while {}
  // gives no issues.
  if (!isPlainRecord(joints)) {
    const message = 'Joints must be an object keyed by joint id.';
    const recovery = 'Give { "<joint id>": { … } }, or {} when nothing moves.';
    return [issue('INVALID_SHAPE', ['joints'], message, recovery)];
  }
  // The id and the joint are checked independently, so a bad id doesn't keep the joint's own
  // problems from being reported.
  return Object.entries(joints).flatMap(([id, joint]) => [
    ...checkId(id, ['joints', id]),
    ...checkJoint(joint, ['joints', id]),
  ]);
}
