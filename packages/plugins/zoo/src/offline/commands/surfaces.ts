/*
 * Edits bodies as sets of faces: takes faces away, reverses skins and joins several bodies into
 * one. Removal sews the faces that remain, and the history of the sewing carries the ids over to
 * the new shape. A join fuses if a real solid takes part and sews if all the bodies are skins,
 * then lets the old ids lead to the result.
 */
import { makeCompound } from '@zorlen/opencascade';
import { mergeInto } from '../commit.ts';
import type { OfflineEngine } from '../offline-engine.ts';
import type { SolidEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { rebaseSolid, type ShapeHistory } from '../history.ts';
import type { Face, OpenCascadeInstance, Shape } from '../native-types.ts';
import { typed } from '../native-values.ts';
import { topLevelPieces } from '../pieces.ts';
import { sew, type Sewn } from '../sewing.ts';
import { exploredShapes } from '../subshapes.ts';
import type { CommandHandlers } from './command-types.ts';

/** Bodies as skins of faces: faces that are taken away, turned round or joined. */
export function surfaceCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;
  return {
    entity_delete_children(_id, { entity_id: id, child_entity_ids: childIds }) {
      const solid = scene.find(id);
      // An id that belongs to no solid is passed over without an error, as are children that
      // aren't in the solid's face table.
      if (solid?.kind !== 'solid') return;
      const removed = childIds.flatMap((childId) => solid.faces.get(childId) ?? []);
      if (removed.length === 0) return;
      const { shape, history } = withoutFaces(oc, solid.shape, removed);
      rebaseSolid(oc, solid, shape, history);
      scene.claim(solid);
    },
    solid3d_flip(_id, { object_id: id }) {
      const solid = scene.getSolid(id);
      if (isSolidBody(oc, solid.shape)) return; // it has its outside by itself, also where it was mirrored
      solid.shape = typed(oc, solid.shape.Reversed());
      // The face table still holds the faces as they were turned before. The engine's claim
      // handler swaps them for the faces of the reversed shape.
      scene.claim(solid);
    },
    solid3d_multi_join(id, { object_ids: ids, tolerance }) {
      join(engine, id, ids, tolerance);
    },
  };
}

function isSolidBody(oc: OpenCascadeInstance, shape: Shape): boolean {
  return exploredShapes(oc, shape, 'TopAbs_SOLID').length > 0;
}

/** What loses a face is a solid no more. */
function withoutFaces(oc: OpenCascadeInstance, shape: Shape, removed: readonly Face[]): Sewn {
  // Works piece by piece, so that untouched pieces keep their very shapes and need no history. If
  // one of two boxes loses a face, its other five are sewn and the second box passes through as it
  // is.
  const histories: ShapeHistory[] = [];
  const pieces = topLevelPieces(oc, shape).flatMap((piece) => {
    const faces = exploredShapes(oc, piece, 'TopAbs_FACE');
    // `IsSame` ignores orientation, so a face matches whichever way it is turned.
    const kept = faces.filter((face) => !removed.some((one) => one.IsSame(face)));
    if (kept.length === faces.length) return [piece];
    if (kept.length === 0) return [];
    const sewn = sew(oc, kept, TOLERANCE);
    histories.push(sewn.history);
    return topLevelPieces(oc, sewn.shape);
  });
  if (pieces.length === 0) throw badRequest('No face would be left of the body.');
  return {
    shape: pieces.length === 1 ? pieces[0]! : makeCompound(oc, pieces),
    history: { modified: (part) => histories.flatMap((history) => history.modified(part)) },
  };
}

const TOLERANCE = 1e-7;

/** Makes one body of several, in their place. */
function join(engine: OfflineEngine, id: string, ids: readonly string[], tolerance: number): void {
  const { oc, scene } = engine;
  const bodies = ids.map((bodyId) => scene.getSolid(bodyId));
  const [first, ...others] = bodies;
  if (!first) throw badRequest('The command names no bodies.');
  // The tables are copied because the merge below writes into them, and the first body has to stay
  // unchanged until it is removed. The frame is also that of the first body.
  const joined: SolidEntity = {
    ...first,
    id,
    hidden: false,
    faces: new Map(first.faces),
    edges: new Map(first.edges),
    sweeps: bodies.flatMap(({ sweeps }) => sweeps),
    features: bodies.flatMap(({ features }) => features),
  };
  if (bodies.some(({ shape }) => isSolidBody(oc, shape))) {
    // Fusing doesn't use the tolerance of the command; only sewing does.
    for (const other of others) mergeInto(engine, joined, other, false);
  } else {
    const shapes = bodies.map(({ shape }) => shape);
    const { shape, history } = sew(oc, shapes, tolerance);
    // Later entries of a Map win, so the reversed order lets the earliest body keep an id that
    // several share. The tables have to be complete before the rebase, which carries them over to
    // the sewn shape.
    joined.faces = new Map(bodies.toReversed().flatMap(({ faces }) => [...faces]));
    joined.edges = new Map(bodies.toReversed().flatMap(({ edges }) => [...edges]));
    rebaseSolid(oc, joined, shape, history);
  }
  for (const body of bodies) {
    scene.remove(body.id);
    // Commands that still name an old body reach the joined one through the alias.
    scene.alias(body.id, id);
  }
  scene.add(joined);
}
