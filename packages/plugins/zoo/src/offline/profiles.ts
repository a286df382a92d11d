/*
 * Finds out what a command sweeps and brings it into one form: a frame, faces, and curves with
 * ids. An edge reference goes straight to the edge; an id is looked up as a path, a region, a face
 * of a body and finally an edge, and the first match decides. For a surface the profile is open,
 * so `faces` stays empty and the curves alone describe it.
 */
import type { EdgeSpecifier } from './commands/command-types.ts';
import type { OfflineEngine } from './offline-engine.ts';
import {
  sketchFrameOf,
  type OfflineProfile,
  type OfflineSegment,
  type PathEntity,
  type ProfileCurve,
  type RegionEntity,
} from './entities.ts';
import { badRequest } from './errors.ts';
import { frameFromNormal, globalFrame } from './frames.ts';
import { anyEdge, edgeFromSpecifier, faceById, faceFrame } from './lookups.ts';
import type { Edge, OpenCascadeInstance } from './native-types.ts';
import { pathFaces } from './sketch/regions.ts';
import { edgePoint } from './sketch/segments.ts';
import { connectEdges, piecesOf, type SegmentPieces } from './sketch/wires.ts';
import { subShapes } from './subshapes.ts';
import { edgeExtrudeDirection } from './sweeps/edge-direction.ts';
import { facesOfEdge } from './topology/lookups.ts';

/** What a command that sweeps something names. */
export interface SweptTarget {
  readonly target?: string;
  readonly target_reference?: EdgeSpecifier | null;
  /** A surface is swept from the profile's curves alone. */
  readonly body_type?: 'solid' | 'surface' | null;
}

/** The profile that a command sweeps: a sketch, a region, a face of a solid, or an edge. */
export function commandProfile(
  engine: OfflineEngine,
  commandId: string,
  { target, target_reference: reference, body_type: bodyType }: SweptTarget,
): OfflineProfile {
  if (reference) return edgeProfile(engine, commandId, edgeFromSpecifier(engine, reference));
  if (target === undefined) throw badRequest('The command names nothing to sweep.');
  // `sweptId` is the command's id. Profiles of faces and edges take it as their `sourceId`,
  // whereas paths and regions keep their own.
  return profileOf(engine, target, { isOpen: bodyType === 'surface', sweptId: commandId });
}

/** The profile of an entity. An open profile has curves, but no faces. */
export function profileOf(
  engine: OfflineEngine,
  id: string,
  { isOpen = false, sweptId = id } = {},
): OfflineProfile {
  const entity = engine.scene.find(id);
  if (entity?.kind === 'path') return pathProfile(engine, entity, isOpen);
  if (entity?.kind === 'region') return regionProfile(entity, isOpen);
  const owner = engine.scene.ownerOf(id);
  if (owner?.faces.has(id)) return faceProfile(engine, { faceId: id, sweptId, isOpen });
  // The last resort: an id that is no path, region or face is taken for an edge, so an unknown id
  // is left to `anyEdge`.
  return edgeProfile(engine, sweptId, anyEdge(engine, id));
}

function pathProfile({ oc }: OfflineEngine, path: PathEntity, isOpen: boolean): OfflineProfile {
  const { id, frame, onFace, segments } = path;
  const facts = { frame, onFace, sourceId: id, firstCurveId: segments[0]?.id };
  const { faces, pieces } = isOpen
    ? { faces: [], pieces: openPieces(oc, segments) }
    : pathFaces(oc, path);
  // Only a closed profile needs an area. An open one has no faces on purpose and must get past
  // this check.
  if (!isOpen && faces.length === 0) {
    throw badRequest('The sketch encloses no area. Close it, or make a surface of it.');
  }
  const curves: ProfileCurve[] = [];
  // Takes the first edge of each segment's pieces and leaves out a segment that has none, so there
  // can be fewer curves than segments.
  for (const [segmentId, [edge]] of pieces) if (edge) curves.push({ id: segmentId, edge });
  return { ...facts, faces, curves };
}

/**
 * The pieces are looked for among the edges of the connected runs, not among the segments' own
 * edges.
 */
function openPieces(oc: OpenCascadeInstance, segments: readonly OfflineSegment[]): SegmentPieces {
  const edges = segments.map(({ edge }) => edge);
  return piecesOf(
    segments,
    connectEdges(oc, edges).flatMap((run) => run.edges),
  );
}

function regionProfile(region: RegionEntity, isOpen: boolean): OfflineProfile {
  const { id, frame, face, curves, firstCurveId, onFace } = region;
  return {
    frame,
    faces: isOpen ? [] : [face],
    curves: Array.from(curves, ([curveId, edge]) => ({ id: curveId, edge })),
    firstCurveId,
    onFace,
    sourceId: id,
  };
}

/** What is swept from a face doesn't take its place, as it does with a sketch. */
function faceProfile(
  engine: OfflineEngine,
  { faceId, sweptId, isOpen }: { faceId: string; sweptId: string; isOpen: boolean },
): OfflineProfile {
  const { oc, mint } = engine;
  const { face, owner } = faceById(engine, faceId);
  // The edges of the face get ids from `mint` on each call, so a curve's id can't be used to find
  // the same edge in a later profile.
  return {
    frame: faceFrame(engine, owner, faceId, face),
    faces: isOpen ? [] : [face],
    curves: subShapes(oc, face, 'TopAbs_EDGE').map((edge) => ({ id: mint(), edge })),
    onFace: { solidId: owner.id, faceId },
    sourceId: sweptId,
  };
}

/** Swept by itself, an edge of a body runs halfway between its faces, and one of a sketch along the normal. */
function edgeProfile(engine: OfflineEngine, id: string, edge: Edge): OfflineProfile {
  const { oc, scene } = engine;
  const owner = scene.solids().find(({ shape }) => facesOfEdge(oc, shape, edge).length > 0);
  // Compares handles by identity: the sketch is found only if `edge` is the very object that one
  // of its segments holds.
  const drawn = scene.entities
    .values()
    .find((entity) => entity.kind === 'path' && entity.segments.some((one) => one.edge === edge));
  const { point } = edgePoint(oc, edge, 0);
  // A body that has the edge comes before a sketch, and the global frame serves where neither is
  // found.
  const frame = owner
    ? frameFromNormal(point, edgeExtrudeDirection(oc, owner.shape, edge))
    : ((drawn && sketchFrameOf(drawn)) ?? globalFrame);
  return { frame, faces: [], curves: [{ id, edge }], firstCurveId: id, sourceId: id };
}
