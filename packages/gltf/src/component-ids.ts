import { formatShapeName, isLegacyGeneratedShapeName } from './shape-names.ts';
import { claimUnique, type UsedNames } from './used-names.ts';

/** The component id of a node whose shape has no usable name. No id from a name has this form. */
export function formatComponentId(nodeIndex: number): string {
  return `node:${nodeIndex}`;
}

/** "component:" and a slug of the shape's name; nothing when the name is generated or leaves no slug. */
export function formatNamedComponentId(name: string, nodeIndex: number): string | undefined {
  const trimmed = name.trim();
  if (isLegacyGeneratedShapeName(trimmed) || trimmed === formatShapeName(nodeIndex)) {
    return undefined;
  }
  const slug = trimmed
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^0-9a-z]+/g, '-')
    .replace(/^-|-$/g, '');
  return slug === '' ? undefined : `component:${slug}`;
}

/** Gives the component id, or its first free numbered form when it is taken, and records it as used. */
export function uniqueComponentId(id: string, usedIds: UsedNames): string {
  return claimUnique(id, usedIds, '-');
}

export function formatNodeSelector(nodeIndex: number): string {
  return `node/${nodeIndex}`;
}

/** Selects a node's triangles or its edge lines. */
export function formatPrimitiveSelector(nodeIndex: number, role: 'surface' | 'edges'): string {
  return `${formatNodeSelector(nodeIndex)}/${role}`;
}
