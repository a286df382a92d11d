/*
 * Adds a description of bodies and faces to a GLB that carries the engine's boundary
 * representation. Nodes that refer to a solid are collected from the JSON, named by their boxes
 * where bounds are given, and then marked in place while their components are built. Node, mesh
 * and primitive indices tie the marks to the components, so nothing here may reorder those lists.
 * References that lead to nothing are gathered in one list along the way and handed over at the
 * end.
 */
import type { GLTF } from '@gltf-transform/core';
import {
  addCadTopology,
  formatComponentId,
  formatNamedComponentId,
  formatNodeSelector,
  LINES,
  readGlbJson,
  uniqueComponentId,
  type CadTopologyComponent,
  type ComponentNodeExtras,
  type FacePrimitiveExtras,
  type UsedNames,
} from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { kittyCadBoundaryRepresentationExtension as NAME } from '@zorlen/types';
import { kernelId } from '../identity.ts';
import { buildAdjacencyByFace, buildEdgeUses } from './adjacency.ts';
import { getMeshBox, matchSolidNamesByBounds, type NamedSolidBounds } from './boxes.ts';
import {
  asKittyCadBrepPayload,
  flattenSolidFaces,
  type BrepReferenceWarning,
  type KittyCadBrepPayload,
} from './payload.ts';

export interface EnrichOptions {
  /** The boxes of named solids, by which those nodes are found that have no names yet. */
  readonly bounds: readonly NamedSolidBounds[];
  /** Takes what leads to nothing in the boundary representation. */
  onWarnings(warnings: readonly BrepReferenceWarning[]): void;
}

/** A node that shows a solid of the boundary representation. */
interface SolidNode {
  readonly nodeIndex: number;
  /**
   * Counts in the payload's `solids`, whereas `nodeIndex` counts in the GLB's `nodes`.
   */
  readonly solidIndex: number;
  /**
   * Set only by a match of boxes; without it the node keeps the name that it has.
   */
  readonly name?: string | undefined;
}

/** Tells which bodies and faces a GLB shows, from the boundary representation that the engine has put into it. */
export async function enrichZooGltfTopology(
  glb: Uint8Array,
  { bounds, onWarnings }: EnrichOptions,
): Promise<Uint8Array> {
  const json = readGlbJson(glb);
  const payload = asKittyCadBrepPayload(json.extensions?.[NAME]);
  // Without a usable representation the same bytes go back, and `onWarnings` isn't called.
  if (!payload) return glb;
  const found = (json.nodes ?? []).flatMap((node, nodeIndex): SolidNode[] => {
    const brep = node.extensions?.[NAME] as { readonly solid?: number } | undefined;
    // Compared with undefined because 0 is the index of the first solid.
    return brep?.solid === undefined ? [] : [{ nodeIndex, solidIndex: brep.solid }];
  });
  // Matching is asynchronous and the callback below is not, so the names must be settled first.
  const solids = await nameByBounds(glb, found, bounds);
  const warnings: BrepReferenceWarning[] = [];
  const enriched = addCadTopology(glb, (document) => ({
    schemaVersion: 1,
    components: describeSolids(document, payload, solids, warnings),
  }));
  // The list is filled while the components are described, so it can be looked at only after that.
  if (warnings.length > 0) onWarnings(warnings);
  return enriched;
}

async function nameByBounds(
  glb: Uint8Array,
  solids: readonly SolidNode[],
  bounds: readonly NamedSolidBounds[],
): Promise<readonly SolidNode[]> {
  // Spares reading the whole document when there is nothing to match.
  if (bounds.length === 0) return solids;
  const nodes = (await readGltfDocument(glb)).getRoot().listNodes();
  // A node without a mesh gives undefined rather than being left out, since the names come back by
  // position in `solids`. The lookup also relies on the document listing its nodes in the order of
  // the JSON.
  const boxes = solids.map(({ nodeIndex }) => {
    const node = nodes[nodeIndex];
    const mesh = node?.getMesh();
    return mesh ? getMeshBox(mesh, node) : undefined;
  });
  const names = matchSolidNamesByBounds(boxes, bounds);
  return solids.map((solid, index) => ({ ...solid, name: names[index] }));
}

/** Marks the nodes and the primitives of solids, and gives their components. */
function describeSolids(
  { nodes = [], meshes = [] }: GLTF.IGLTF,
  payload: KittyCadBrepPayload,
  solids: readonly SolidNode[],
  warnings: BrepReferenceWarning[],
): CadTopologyComponent[] {
  const usedIds: UsedNames = new Map();
  return solids.flatMap(({ nodeIndex, solidIndex, name }) => {
    const node = nodes[nodeIndex]!;
    const solid = payload.solids[solidIndex];
    // A node without a mesh looks up index -1, finds nothing and is skipped below, as is one whose
    // solid is a hole.
    const mesh = meshes[node.mesh ?? -1];
    if (!solid || !mesh) return [];
    // Must come before the id is formed, because the id is made from the node's name.
    if (name !== undefined) node.name = mesh.name = name;
    // Falls back to the node's index when the name yields no id. The ids already given are shared
    // by all solids of the document.
    const id = uniqueComponentId(
      formatNamedComponentId(node.name ?? '', nodeIndex) ?? formatComponentId(nodeIndex),
      usedIds,
    );
    const selector = formatNodeSelector(nodeIndex);
    const body: ComponentNodeExtras = {
      qivComponentId: id,
      qivComponentKind: 'body',
      qivComponentSelector: selector,
    };
    // Keeps other extras of the node; where keys coincide, the new ones win.
    node.extras = { ...node.extras, ...body };
    // The position in this list is the number of the face, both in the marks on primitives and in
    // `adjacentFaces`.
    const faceIndices = flattenSolidFaces(payload, solid, warnings);
    markFaces(mesh, `mesh/${node.mesh}`, id, faceIndices.length);
    return {
      id,
      name: node.name ?? '',
      kind: 'part',
      selector,
      nodeIndex,
      meshIndex: node.mesh!,
      sourceRefs: {
        kernelId,
        solid: solidIndex,
        adjacentFaces: adjacentFacesOf(payload, faceIndices, warnings),
      },
      capabilities: { hasPreciseTopology: true },
    } satisfies CadTopologyComponent;
  });
}

/** A face has the number by which programs name it, too. Each is drawn as a primitive of its own. */
function markFaces(
  { primitives }: GLTF.IMesh,
  selector: string,
  bodyId: string,
  faceCount: number,
): void {
  // Counts faces only, while `index` counts all primitives: if primitive 2 draws lines, face 2 is
  // primitive 3. This relies on primitives standing in the order of the solid's faces. Once all
  // faces have been numbered, further primitives stay unmarked.
  let number = 0;
  for (const [index, primitive] of primitives.entries()) {
    if (primitive.mode === LINES || number === faceCount) continue;
    const face: FacePrimitiveExtras = {
      qivComponentId: `${bodyId}:face-${number}`,
      qivComponentKind: 'face',
      qivComponentSelector: `${selector}/primitive/${index}`,
      qivSectionOwnerComponentId: bodyId,
    };
    primitive.extras = { ...primitive.extras, ...face };
    number += 1;
  }
}

/** The numbers of the faces that each face shares an edge with. */
function adjacentFacesOf(
  payload: KittyCadBrepPayload,
  faceIndices: readonly number[],
  warnings: BrepReferenceWarning[],
): number[][] {
  // Turns indices of the whole payload into numbers within the solid: faces 7 and 3 become 0 and
  // 1. Edge uses are built from the same faces, so each neighbour has a number here, and none
  // belongs to another solid only.
  const numbers = new Map(faceIndices.map((faceIndex, number) => [faceIndex, number]));
  const neighbours = buildAdjacencyByFace(buildEdgeUses(payload, faceIndices, warnings));
  return faceIndices.map((faceIndex) => {
    const found = neighbours.get(faceIndex) ?? [];
    // Two faces can meet in more than one edge; the set lists such a neighbour once.
    return Array.from(new Set(found.map((neighbour) => numbers.get(neighbour.faceIndex)!)));
  });
}
