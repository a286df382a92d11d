/*
 * Flattens the nested shells, faces and loops of each solid into document-wide tables that refer
 * to one another by index, then stores them under one extension name. Each node gets only the
 * index of its solid. The JSON is changed in place, so the caller has to write it out again.
 */
import type { GLTF } from '@gltf-transform/core';
import { kittyCadBoundaryRepresentationExtension as NAME } from '@zorlen/types';
import type { ShapeTopology } from '../native-helpers.ts';

/**
 * Tells in a glTF document which shells, faces, loops and edges its solids have. Nodes are named by their index; a
 * node's faces are its first primitives, in their order.
 */
export function appendTopology(
  json: GLTF.IGLTF,
  topologies: ReadonlyMap<number, ShapeTopology>,
): void {
  if (topologies.size === 0) return;
  const solids: { shells: number[] }[] = [];
  const shells: { faces: number[] }[] = [];
  const faces: { loops: number[] }[] = [];
  const loops: { edges: number[] }[] = [];
  const edges: object[] = [];
  const add = <Entry>(list: Entry[], entry: Entry) => list.push(entry) - 1;

  for (const [nodeIndex, topology] of topologies) {
    // Edge numbers start at 0 in each solid. After a solid with 12 edges, edge 0 of the next
    // becomes 12.
    const firstEdge = edges.length;
    let edgeCount = 0;
    const addLoop = (numbers: readonly number[]) => {
      edgeCount = Math.max(edgeCount, ...numbers.map((number) => number + 1));
      return add(loops, { edges: numbers.map((number) => number + firstEdge) });
    };
    const solid = {
      shells: topology.map((shell) =>
        add(shells, { faces: shell.map((face) => add(faces, { loops: face.map(addLoop) })) }),
      ),
    };
    // Comes after the loops, which raise the count to their highest number plus one.
    edges.push(...Array.from({ length: edgeCount }, () => ({})));
    const node = json.nodes![nodeIndex]!;
    node.extensions = { ...node.extensions, [NAME]: { solid: add(solids, solid) } };
  }
  json.extensions = { ...json.extensions, [NAME]: { solids, shells, faces, loops, edges } };
  json.extensionsUsed = Array.from(new Set([...(json.extensionsUsed ?? []), NAME]));
}
