import { combineSolids } from '@zorlen/opencascade';
import type { OfflineEngine } from './offline-engine.ts';
import type { OfflineProfile, SolidEntity, SolidTables, SweepResult } from './entities.ts';
import { rebaseSolid, remapIds, type ShapeHistory } from './history.ts';
import { bodyOf } from './pieces.ts';
import { ShapeIndex } from './subshapes.ts';

export interface CommitMode {
  /** Joins the sweep with the solid whose face the profile was sketched on. */
  readonly merge: boolean;
  /** Cuts the sweep out of that solid instead. */
  readonly cut: boolean;
}

/** Puts what was swept into the scene, in the place of its profile. */
export function commitSweep(
  engine: OfflineEngine,
  profile: OfflineProfile,
  { shape, faces, edges, sweep }: SweepResult,
  { merge, cut }: CommitMode,
): void {
  const { scene } = engine;
  scene.noteSweep(profile.sourceId);
  const parent = merge && profile.onFace ? scene.find(profile.onFace.solidId) : undefined;
  if (parent?.kind !== 'solid') {
    scene.add({
      kind: 'solid',
      id: profile.sourceId,
      hidden: false,
      shape,
      faces,
      edges,
      sweeps: [sweep],
      features: [],
      frame: profile.frame,
    });
    return;
  }
  mergeInto(engine, parent, { shape, faces, edges }, cut);
  parent.features.push({ sourceId: profile.sourceId, shape, cut });
  parent.sweeps.push(sweep);
  scene.remove(profile.sourceId);
  scene.alias(profile.sourceId, parent.id);
  scene.claim(parent);
}

/** Fuses a body into a solid or cuts it out of it. The faces and edges of both keep their ids. */
export function mergeInto(
  { oc }: OfflineEngine,
  parent: SolidEntity,
  tool: SolidTables,
  cut: boolean,
): void {
  using combined = combineSolids(oc, cut ? 'cut' : 'fuse', parent.shape, [tool.shape]);
  const result = bodyOf(oc, combined.shape);
  const history: ShapeHistory = { modified: combined.imagesOf };
  const index = new ShapeIndex(oc, result, ['TopAbs_FACE', 'TopAbs_EDGE']);
  const faces = remapIds(oc, tool.faces, history, index);
  const edges = remapIds(oc, tool.edges, history, index);
  rebaseSolid(oc, parent, result, history);
  for (const [id, face] of faces) parent.faces.set(id, face);
  for (const [id, edge] of edges) parent.edges.set(id, edge);
}
