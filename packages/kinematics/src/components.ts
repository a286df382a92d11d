/*
 * Replaces the shape names in each link by component ids, then passes the result on to admission.
 * Faults in the names are gathered over all links and end the work before admission. Faults that
 * admission finds get their paths rewritten to fit the authored source. A separate check tells
 * whether the model returned a single component while the links name several shapes.
 */
import { isPlainRecord } from '@zorlen/core';
import type { MechanismDocument, MechanismIssue, MechanismLink } from '@zorlen/types';
import { admitMechanism, type MechanismRefusal } from './analysis.ts';
import { issue, type IssuePath } from './issues.ts';

/** Admits a mechanism whose links name shapes that the model returned: `{ shapes: ['Lid'] }`. */
export function resolveMechanismComponents({
  source,
  componentIds,
}: {
  readonly source: unknown;
  /** The component that each shape became, by the shape's name. */
  readonly componentIds: ReadonlyMap<string, string>;
}): MechanismRefusal | { readonly status: 'resolved'; readonly mechanism: MechanismDocument } {
  // Without a record of links there is nothing to resolve. Admission gets the source as it is and
  // reports the fault.
  if (!isPlainRecord(source) || !isPlainRecord(source['links'])) return resolved(source);
  const issues: MechanismIssue[] = [];
  const links = Object.entries(source['links']).map(([id, link]) => [
    id,
    resolveLink(link, componentIds, ['links', id], issues),
  ]);
  // A refused link is undefined in `links`, and an unknown shape is missing from its list. Each
  // has left an issue, so neither gets past this line.
  if (issues.length > 0) return { status: 'invalid', issues };
  return resolved({ ...source, links: Object.fromEntries(links) });
}

/** Whether the model returns only one of the parts that its mechanism names, as a parameter may choose. This is no fault. */
export function isPartAlone(source: unknown, componentIds: ReadonlyMap<string, string>): boolean {
  const links = isPlainRecord(source) ? source['links'] : undefined;
  const named = Object.values(links ?? {}).flatMap((link) =>
    isPlainRecord(link) ? (link['shapes'] ?? []) : [],
  );
  // The set counts a shape named in two links once, so that alone doesn't make several parts.
  return componentIds.size === 1 && new Set(named).size > 1;
}

function resolved(input: unknown): ReturnType<typeof resolveMechanismComponents> {
  const admission = admitMechanism(input);
  return admission.status === 'admitted'
    ? { status: 'resolved', mechanism: admission.mechanism }
    : { status: 'invalid', issues: admission.issues.map(toSourceIssue) };
}

function resolveLink(
  link: unknown,
  componentIds: ReadonlyMap<string, string>,
  path: IssuePath,
  issues: MechanismIssue[],
): MechanismLink | undefined {
  // With `shapes` present, a second key of whatever name is one too many. A link can't give
  // `components` beside it.
  if (!isPlainRecord(link) || !Array.isArray(link['shapes']) || Object.keys(link).length > 1) {
    const message =
      'An authored link must be an object { shapes: string[] } naming returned shapes.';
    const recovery = 'List the names of the shapes that move as one.';
    issues.push(issue('INVALID_SHAPE', path, message, recovery));
    return undefined;
  }
  const components: string[] = [];
  for (const [index, name] of (link['shapes'] as unknown[]).entries()) {
    // The index is that of the authored list, so it stays right when earlier names were skipped.
    const shapePath = [...path, 'shapes', index];
    const component = typeof name === 'string' ? componentIds.get(name) : undefined;
    if (component !== undefined) components.push(component);
    else if (typeof name !== 'string') {
      const message = 'A shape name must be a string.';
      issues.push(issue('INVALID_SHAPE', shapePath, message, 'Give the name of a shape.'));
    } else {
      const message = `No returned shape is named "${name}".`;
      const recovery = `The model returns ${[...componentIds.keys()].join(', ') || 'no named shapes'}.`;
      issues.push(issue('UNKNOWN_COMPONENT', shapePath, message, recovery));
    }
  }
  return { components };
}

/** Points at the shapes that the author wrote, not at the components that they became. */
function toSourceIssue(issue: MechanismIssue): MechanismIssue {
  // "/links/lid/components/1" becomes "/links/lid/shapes/1". The index still fits, since admission
  // is reached only when each name gave one component, in order.
  return { ...issue, path: issue.path.replace(/^(\/links\/[^/]*)\/components\b/, '$1/shapes') };
}
