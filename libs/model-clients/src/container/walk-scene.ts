import type { PlainRecord } from '@zorlen/core';
import type { GlbChunks } from '@zorlen/gltf';
import { recordAt } from './glb-records.ts';

/** Calls for every node of the shown scene, parents before their children. What a call returns is handed to these. */
export function walkScene<Inherited>(
  { json }: GlbChunks,
  start: Inherited,
  visit: (node: PlainRecord, index: number, inherited: Inherited) => Inherited,
): void {
  const nodes = json['nodes'];
  const scene = recordAt(json['scenes'], json['scene'] ?? 0);
  const seen = new Set<unknown>(); // a file may name a node twice, or as its own child
  const left = indicesIn(scene?.['nodes']).map((index) => ({ index, inherited: start }));
  for (let next = left.pop(); next; next = left.pop()) {
    const { index } = next;
    const node = recordAt(nodes, index);
    if (!node || seen.has(index)) continue;
    seen.add(index);
    const inherited = visit(node, index, next.inherited);
    left.push(...indicesIn(node['children']).map((child) => ({ index: child, inherited })));
  }
}

function indicesIn(list: unknown): number[] {
  return Array.isArray(list) ? list.filter((index) => typeof index === 'number') : [];
}
