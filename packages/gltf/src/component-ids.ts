import type { GLTF } from '@gltf-transform/core';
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

/** Refuses component ids that would leave open which node or which name of the file they mean. */
export function validateComponentIds(json: GLTF.IGLTF): void {
  const {
    nodes = [],
    meshes = [],
    materials = [],
    images = [],
    textures = [],
    samplers = [],
  } = json;
  const named = [...nodes, ...meshes, ...materials, ...images, ...textures, ...samplers];
  const names = new Set(named.map(({ name }) => name));
  const ownerOf = new Map<unknown, number>();
  for (const [index, node] of nodes.entries()) {
    const primitives = node.mesh === undefined ? [] : (meshes[node.mesh]?.primitives ?? []);
    const ids = new Set([node, ...primitives].map(({ extras }) => extras?.['qivComponentId']));
    ids.delete(undefined);
    for (const id of ids) {
      if (typeof id !== 'string' || !/^[\w:-]+$/.test(id)) {
        throw new TypeError(
          `Invalid qivComponentId at node ${index}: expected ASCII letters, digits, _, : or -`,
        );
      }
      const owner = ownerOf.get(id);
      if (owner !== undefined) {
        throw new TypeError(`Duplicate qivComponentId ${id} at nodes ${owner} and ${index}`);
      }
      if (names.has(id)) {
        throw new TypeError(`qivComponentId ${id} at node ${index} collides with a glTF name`);
      }
      ownerOf.set(id, index);
    }
  }
}
