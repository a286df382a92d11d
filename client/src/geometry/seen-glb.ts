import { readGlbChunks, writeGlbJson } from '@zorlen/gltf/topology';
import type { ShownModel } from './shown-model.ts';

interface FileNode extends Readonly<Record<string, unknown>> {
  readonly name?: string;
  readonly extras?: { readonly name?: unknown };
  readonly children?: readonly number[];
}

/**
 * The file of a model with its parts as they are shown: where they have been moved to, and without those that are hidden.
 * Gives nothing for what isn't a GLB.
 */
export function glbOfSeen(
  glb: Uint8Array,
  { parts, isPosed }: ShownModel,
): Uint8Array<ArrayBuffer> | undefined {
  const { json } = readGlbChunks(glb) ?? {};
  if (!json) return undefined;
  const nodes = [...(json['nodes'] as FileNode[])];
  for (const [place, index] of partNodesOf(json).entries()) {
    const { node } = parts[place]!;
    const { translation: _t, rotation: _r, scale: _s, ...others } = nodes[index]!;
    if (isPosed) nodes[index] = { ...others, matrix: node.matrix.toArray() };
    if (node.visible) continue;
    // Other records of the file name nodes by their place in the list, so none is taken out of it.
    const { mesh: _m, children: _c, ...empty } = nodes[index]!;
    nodes[index] = empty;
  }
  return writeGlbJson(glb, { ...json, nodes } as never);
}

/** The places of the parts' nodes, in the order in which the shown model lists its parts. */
function partNodesOf(json: Readonly<Record<string, unknown>>): number[] {
  const nodes = json['nodes'] as readonly FileNode[];
  const scenes = json['scenes'] as readonly { readonly nodes?: readonly number[] }[];
  const partsAt = (index: number, isInPart: boolean): number[] => {
    const { name, extras, children = [] } = nodes[index]!;
    const isPart = typeof (extras?.name ?? (name || undefined)) === 'string';
    if (!isPart && isInPart) return [];
    const inner = children.flatMap((child) => partsAt(child, isInPart || isPart));
    return isPart ? [index, ...inner] : inner;
  };
  const { nodes: roots = [] } = scenes[(json['scene'] as number | undefined) ?? 0]!;
  return roots.flatMap((index) => partsAt(index, false));
}
