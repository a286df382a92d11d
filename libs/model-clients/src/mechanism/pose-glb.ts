/*
 * Reads the mechanism that a GLB carries and writes the GLB anew with its parts where a pose puts
 * them. Link transforms first become one displacement per node, in the file's metres; a walk
 * through the scene then turns each displacement into a new local matrix. The components returned
 * with the mechanism are what connects links to nodes, so both must come from the same file.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { readCadTopology, writeGlbJson, type GlbChunks } from '@zorlen/gltf';
import { admitMechanism } from '@zorlen/kinematics';
import type { MechanismDocument } from '@zorlen/types';
import { recordsIn } from '../container/glb-records.ts';
import {
  identity,
  invertAffine,
  localMatrix,
  multiply,
  type Matrix,
} from '../container/matrices.ts';
import { walkScene } from '../container/walk-scene.ts';
import type { Pose } from './evaluate-pose-request.ts';

/** A model that can be moved. */
export interface PosableModel {
  readonly mechanism: MechanismDocument;
  /** What the links consist of. */
  readonly components: readonly PlainRecord[];
}

export function mechanismOfGlb(chunks: GlbChunks): PosableModel | undefined {
  const { mechanism, components } = readCadTopology(chunks) ?? {};
  const admission = isPlainRecord(mechanism) ? admitMechanism(mechanism) : undefined;
  // A file without a topology, one without a mechanism and one whose mechanism isn't admitted all
  // end here.
  if (admission?.status !== 'admitted') return undefined;
  return {
    mechanism: admission.mechanism,
    components: recordsIn(components).filter((component) => component !== undefined),
  };
}

/** The GLB with its parts where the pose has them. Everything else stays as it is. */
export function poseGlb(
  glb: Uint8Array,
  chunks: GlbChunks,
  model: PosableModel,
  { linkTransforms }: Pose,
): Uint8Array {
  const displacements = displacementsOf(model, linkTransforms);
  // The list is copied because entries are replaced below, and the caller's chunks must keep the
  // old placements.
  const nodes = [...(chunks.json['nodes'] as unknown[])];
  // Two placements in the scene are carried down: where a node stood, and where it stands now.
  const start = { before: identity, now: identity };
  walkScene(chunks, start, (node, index, parent) => {
    const own = localMatrix(node);
    const before = multiply(parent.before, own);
    const displacement = displacements.get(index);
    // A node without a displacement keeps its local matrix and so goes along with its parent.
    if (!displacement) return { before, now: multiply(parent.now, own) };
    // The displacement applies to the old placement in the scene, not to the parent's new one;
    // otherwise a part below a moved part would be moved twice.
    const now = multiply(displacement, before);
    // glTF doesn't allow a matrix beside translation, rotation or scale, so these are taken out.
    const { translation: _t, rotation: _r, scale: _s, ...rest } = node;
    // The parent's new placement times this matrix must give the node's new one, hence the
    // inverse. A parent flattened to zero scale has none, and invertAffine throws.
    nodes[index] = { ...rest, matrix: multiply(invertAffine(parent.now), now) };
    return { before, now };
  });
  return writeGlbJson(glb, { ...chunks.json, nodes } as never);
}

/** How far each node is moved, in the metres of the file. */
function displacementsOf(
  { mechanism, components }: PosableModel,
  linkTransforms: Pose['linkTransforms'],
): ReadonlyMap<number, Matrix> {
  const scale = mechanism.units.length === 'mm' ? 0.001 : 1;
  const byId = new Map(components.map((component) => [component['id'], component]));
  const displacements = new Map<number, Matrix>();
  for (const [link, transform] of Object.entries(linkTransforms)) {
    // The matrices are stored by columns, so 12 to 14 hold the translation. Only that has a
    // length: 2000 mm become 2, while the rotation stays.
    const displacement = transform.map((value, index) =>
      index >= 12 && index < 15 ? value * scale : value,
    );
    for (const id of mechanism.links[link]!.components) {
      const component = byId.get(id);
      for (const node of component ? ownedNodes(component) : []) {
        // If two components claim one node, the later one counts.
        displacements.set(node, displacement);
      }
    }
  }
  return displacements;
}

/** The nodes that show a component: its own, and those of its surfaces and edges. */
export function ownedNodes({ nodeIndex, primitiveRefs }: PlainRecord): number[] {
  const others = recordsIn(primitiveRefs).map((reference) => reference?.['nodeIndex']);
  return [nodeIndex, ...others].filter((index) => typeof index === 'number');
}
