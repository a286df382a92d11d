/*
 * Turns the node tree of a GLB into a flat list of components with links to parents, children and
 * primitives. One walk collects the marked nodes as drafts, and later steps change these drafts in
 * place. Primitives must be assigned before sole solids are absorbed, and absorbed before anything
 * is listed, because listing depends on which drafts still hold primitives. Nodes without the mark
 * yield no component, but what they hold counts for the nearest draft above.
 */
import type { GLTF } from '@gltf-transform/core';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import {
  addCadTopology,
  formatComponentId,
  formatNodeSelector,
  type CadPrimitiveRef,
  type CadTopologyComponent,
  type CadTopologyPayload,
} from '@zorlen/gltf';
import { extrasKey } from '@zorlen/openscad';

/** A node that the engine marked: a call of a module, or a solid. */
interface Draft {
  readonly nodeIndex: number;
  readonly solid: boolean;
  readonly extras: PlainRecord;
  readonly parentNodeIndex: number | undefined;
  /**
   * Holds the nearest drafts below, not the node's direct glTF children: unmarked nodes in between
   * are skipped.
   */
  readonly childNodeIndices: number[];
  primitiveRefs: CadPrimitiveRef[];
}

interface Walk {
  readonly drafts: ReadonlyMap<number, Draft>;
  /** For each node at or below a draft the nearest one. */
  readonly owningComponent: ReadonlyMap<number, number>;
}

/** Lists the modules and solids of a GLB of the engine as components, for whoever picks, hides or counts them. */
export function addPlovaniteTopology(glb: Uint8Array): Uint8Array {
  return addCadTopology(glb, derivePlovaniteTopology);
}

export function derivePlovaniteTopology(json: GLTF.IGLTF): CadTopologyPayload | undefined {
  const walk = collectDrafts(json);
  assignPrimitives(json, walk);
  absorbSoleSolids(walk.drafts);
  const components = [...walk.drafts.values()]
    .filter((draft) => isListed(draft, walk.drafts))
    .map((draft) => toComponent(json, draft, walk.drafts));
  // Without a listed component there is no payload at all, rather than an empty one.
  return components.length === 0 ? undefined : { schemaVersion: 1, components };
}

function collectDrafts(json: GLTF.IGLTF): Walk {
  const { nodes = [] } = json;
  const drafts = new Map<number, Draft>();
  const owningComponent = new Map<number, number>();
  const visited = new Set<number>();

  const visit = (nodeIndex: number, above: number | undefined): void => {
    const node = nodes[nodeIndex];
    // A node reached twice keeps the parent that came first. This also ends cycles, and it keeps
    // the parent links free of loops, which the climb in makerOf relies on.
    if (node === undefined || visited.has(nodeIndex)) return;
    visited.add(nodeIndex);
    const extras = plovaniteExtras(node);
    if (extras !== undefined) {
      drafts.set(nodeIndex, {
        nodeIndex,
        solid: extras['solid'] === true,
        extras,
        parentNodeIndex: above,
        childNodeIndices: [],
        primitiveRefs: [],
      });
      // The draft above is already in the map, since a node is stored before its children are
      // visited.
      if (above !== undefined) drafts.get(above)!.childNodeIndices.push(nodeIndex);
    }
    // An unmarked node hands on the draft above it, so for module 0, plain node 1 and solid 2 the
    // solid's parent is 0.
    const owner = extras === undefined ? above : nodeIndex;
    if (owner !== undefined) owningComponent.set(nodeIndex, owner);
    for (const child of node.children ?? []) visit(child, owner);
  };
  for (const root of rootsOf(json)) visit(root, undefined);
  return { drafts, owningComponent };
}

function rootsOf({ scene = 0, scenes = [], nodes = [] }: GLTF.IGLTF): readonly number[] {
  const listed = scenes[scene]?.nodes ?? [];
  if (listed.length > 0) return listed;
  // With no scene that lists nodes, the roots are the nodes that no other node holds.
  const children = new Set(nodes.flatMap((node) => node.children ?? []));
  return [...nodes.keys()].filter((index) => !children.has(index));
}

function plovaniteExtras({ extras }: GLTF.INode | GLTF.IMeshPrimitive): PlainRecord | undefined {
  const own = extras?.[extrasKey];
  return isPlainRecord(own) ? own : undefined;
}

function assignPrimitives(json: GLTF.IGLTF, { drafts, owningComponent }: Walk): void {
  for (const [nodeIndex, component] of owningComponent) {
    const meshIndex = json.nodes![nodeIndex]!.mesh;
    const primitives = meshIndex === undefined ? [] : (json.meshes?.[meshIndex]?.primitives ?? []);
    for (const [primitiveIndex, primitive] of primitives.entries()) {
      const maker = makerOf(primitive, nodeIndex, drafts) ?? component;
      // The reference names the node that carries the mesh, even where another module becomes its
      // maker.
      const reference = { nodeIndex, meshIndex: meshIndex!, primitiveIndex };
      drafts.get(maker)!.primitiveRefs.push(reference);
    }
  }
}

/** The module that has a share in a solid of others. One that the solid belongs to leaves it the primitive. */
function makerOf(
  primitive: GLTF.IMeshPrimitive,
  nodeIndex: number,
  drafts: Walk['drafts'],
): number | undefined {
  const owner = plovaniteExtras(primitive)?.['owner'];
  // Owners count on solids alone; elsewhere the primitive stays with the nearest draft.
  if (drafts.get(nodeIndex)?.solid !== true || typeof owner !== 'number') return undefined;
  const module = drafts.get(owner);
  if (module === undefined || module.solid) return undefined;
  let around = drafts.get(nodeIndex);
  // Climbs from the solid towards the root. No node has the index -1, so the lookup past the
  // topmost draft gives undefined and ends the loop.
  while (around !== undefined && around !== module) {
    around = drafts.get(around.parentNodeIndex ?? -1);
  }
  return around === module ? undefined : owner;
}

/** A module that is one solid has that solid's geometry as its own. */
function absorbSoleSolids(drafts: Walk['drafts']): void {
  for (const solid of drafts.values()) {
    const parent = drafts.get(solid.parentNodeIndex ?? -1);
    // The count includes drafts without geometry, so a module with one solid and one empty module
    // absorbs nothing.
    if (!solid.solid || !parent || parent.solid || parent.childNodeIndices.length !== 1) continue;
    parent.primitiveRefs = [...solid.primitiveRefs, ...parent.primitiveRefs];
    solid.primitiveRefs = [];
  }
}

/** A solid that its module has absorbed would only repeat it. */
function isListed(draft: Draft, drafts: Walk['drafts']): boolean {
  // A draft without primitives is still listed when something below it is, so the parent of a
  // listed component is listed too and its parentId leads somewhere.
  return draft.primitiveRefs.length > 0 || listedChildren(draft, drafts).length > 0;
}

function listedChildren({ childNodeIndices }: Draft, drafts: Walk['drafts']): number[] {
  return childNodeIndices.filter((index) => isListed(drafts.get(index)!, drafts));
}

function toComponent(
  { nodes = [] }: GLTF.IGLTF,
  draft: Draft,
  drafts: Walk['drafts'],
): CadTopologyComponent {
  const { nodeIndex, solid, parentNodeIndex, primitiveRefs, extras } = draft;
  // An empty name also falls back to the number, which counts from 1: node 1 becomes "Component
  // 2".
  const { name, mesh } = nodes[nodeIndex]!;
  // A module whose only solid was absorbed has no listed children left, so it becomes a part; with
  // two solids that have geometry it is an assembly.
  const children = listedChildren(draft, drafts);
  return {
    id: formatComponentId(nodeIndex),
    name: name || `Component ${nodeIndex + 1}`,
    kind: !solid && children.length > 0 ? 'assembly' : 'part',
    selector: formatNodeSelector(nodeIndex),
    nodeIndex,
    ...(solid && mesh !== undefined && { meshIndex: mesh }),
    ...(parentNodeIndex !== undefined && { parentId: formatComponentId(parentNodeIndex) }),
    childIds: children.map(formatComponentId),
    primitiveRefs,
    sourceRefs: sourceReferences(extras),
    capabilities: { hasPreciseTopology: false },
  };
}

/** The module's name, and the line of the entry or library that calls it. */
function sourceReferences({ module, line }: PlainRecord): Record<string, unknown> {
  // Values of another type are left out rather than converted.
  return {
    ...(typeof module === 'string' && { module }),
    ...(typeof line === 'number' && { line }),
  };
}
