import { scaled, type Vector } from '@zorlen/kinematics/vectors';
import { makeCompound } from '@zorlen/opencascade';
import type { EdgeSpecifier } from './commands/command-types.ts';
import type { OfflineEngine } from './offline-engine.ts';
import type { IdTable, OfflineEntity, SolidEntity } from './entities.ts';
import { badRequest } from './errors.ts';
import { add, type OfflineFrame } from './frames.ts';
import { helpersFor } from './native-helpers.ts';
import type { Edge, Face, OpenCascadeInstance, Shape } from './native-types.ts';
import type { Axis } from './native-values.ts';
import { chordOf, edgePoint, isReversed } from './sketch/segments.ts';
import { idLookupFor, subShapes } from './subshapes.ts';
import { faceSketchFrame } from './topology/frames.ts';
import { edgesBetween } from './topology/lookups.ts';

// How commands name things: by ids of entities, faces and edges, or an edge by the faces that meet in it.

export function requireFace({ faces }: SolidEntity, faceId: string): Face {
  const face = faces.get(faceId);
  if (!face) throw badRequest(`The body has no such face: ${elsewhere}`);
  return face;
}

export function requireEdge({ edges }: SolidEntity, edgeId: string): Edge {
  const edge = edges.get(edgeId);
  if (!edge) throw badRequest(`The body has no such edge: ${elsewhere}`);
  return edge;
}

const elsewhere = 'it is on another body, or an earlier step took it away.';

export function faceById(
  { scene }: OfflineEngine,
  faceId: string,
): { readonly face: Face; readonly owner: SolidEntity } {
  const owner = scene.solids().find(({ faces }) => faces.has(faceId));
  if (!owner) throw badRequest(`Unknown face ${faceId}`);
  return { face: requireFace(owner, faceId), owner };
}

/** Copies of a body have its faces' ids, by which a program then means the first body. */
export function warnOfCopies(engine: OfflineEngine, commandId: string, faceId: string): void {
  const owners = engine.scene.solids().filter(({ faces }) => faces.has(faceId));
  if (owners.length > 1) engine.warn(commandId, faceId, sharedFace);
}

const sharedFace =
  'Several bodies have this face, and the first of them is used. For a copy with faces of its own, use "clone".';

/** An edge by its id, wherever it lives: in a solid, a sketch, a region or as a curve of its own. */
export function anyEdge({ oc, scene }: OfflineEngine, edgeId: string): Edge {
  const owner = scene.ownerOf(edgeId);
  if (owner) return requireEdge(owner, edgeId);
  for (const entity of scene.entities.values()) {
    const edge = drawnEdge(entity, edgeId);
    if (edge) return edge;
  }
  const entity = scene.find(edgeId);
  const shape = entity && entityShape(oc, entity);
  const edge = shape && subShapes(oc, shape, 'TopAbs_EDGE')[0];
  if (!edge) throw badRequest(`Unknown edge ${edgeId}`);
  return edge;
}

function drawnEdge(entity: OfflineEntity, id: string): Edge | undefined {
  if (entity.kind === 'path') return entity.segments.find((segment) => segment.id === id)?.edge;
  return entity.kind === 'region' ? entity.curves.get(id) : undefined;
}

/** The shape that stands for an entity in measures. A plane has none, nor has an empty path. */
export function entityShape(oc: OpenCascadeInstance, entity: OfflineEntity): Shape | undefined {
  switch (entity.kind) {
    case 'solid':
    case 'curve':
      return entity.shape;
    case 'region':
      return entity.face;
    case 'path': {
      const edges = entity.segments.map(({ edge }) => edge);
      return edges.length > 0 ? makeCompound(oc, edges) : undefined;
    }
    case 'plane':
      return undefined;
  }
}

export function shapesOf({ oc, scene }: OfflineEngine, entityIds: readonly string[]): Shape[] {
  return entityIds.flatMap((id) => entityShape(oc, scene.get(id)) ?? []);
}

export function edgeFromSpecifier(engine: OfflineEngine, specifier: EdgeSpecifier): Edge {
  const [faceId] = specifier.side_faces;
  if (faceId === undefined) throw badRequest(noEdgeMatches);
  return resolveEdgeSpecifier(engine, faceById(engine, faceId).owner, specifier);
}

const noEdgeMatches = 'No edge lies between the given faces';

export function resolveEdgeSpecifier(
  { oc }: OfflineEngine,
  solid: SolidEntity,
  { side_faces: sideIds, end_faces: endIds, index }: EdgeSpecifier,
): Edge {
  const facesOf = (ids: readonly string[]) => ids.map((id) => requireFace(solid, id));
  const candidates = edgesBetween(oc, facesOf(sideIds), facesOf(endIds ?? []));
  const edge = candidates[index ?? 0] ?? candidates[0];
  if (!edge) throw badRequest(noEdgeMatches);
  return edge;
}

/** The sketch frame of a solid's face. */
export function faceFrame(
  { oc, scene }: OfflineEngine,
  owner: SolidEntity,
  faceId: string,
  face: Face,
): OfflineFrame {
  const sweep = owner.sweeps.find(({ sideFaceByCurve }) =>
    sideFaceByCurve.values().some((id) => id === faceId),
  );
  const frame = faceSketchFrame(oc, face, sweep?.direction);
  if (!scene.halfTurnFaces.has(faceId)) return frame;
  const [x, y] = [frame.x, frame.y].map(([a, b, c]) => [-a, -b, -c] as const);
  return { ...frame, x: x!, y: y! };
}

/** The edge that a command names by its id or by the faces that it lies between. */
export function commandEdge(
  engine: OfflineEngine,
  command: {
    readonly edge_id?: string | null;
    readonly edge_reference?: EdgeSpecifier | null;
  },
): Edge {
  if (command.edge_reference) return edgeFromSpecifier(engine, command.edge_reference);
  if (command.edge_id) return anyEdge(engine, command.edge_id);
  throw badRequest('The command names no edge.');
}

/**
 * The line from the start of an edge to its end. An edge of a solid runs as the cap that it bounds walks it, not as its
 * curve does.
 */
export function lineAlongCap({ oc, scene }: OfflineEngine, edge: Edge): Axis {
  for (const { sweeps, faces } of scene.solids()) {
    const caps = sweeps.flatMap(({ startCapId, endCapId }) => [endCapId, startCapId]);
    for (const id of caps) {
      const cap = id === undefined ? undefined : faces.get(id);
      const used = cap && subShapes(oc, cap, 'TopAbs_EDGE').find((other) => other.IsSame(edge));
      if (!used) continue;
      const { origin, direction } = chordOf(oc, used);
      if (!isReversed(used)) return { origin, direction };
      return { origin: edgePoint(oc, used, 1).point, direction: scaled(direction, -1) };
    }
  }
  return chordOf(oc, edge);
}

/** The id of a solid's face or edge, which gets one when it is first asked for. */
export function idOf<Part extends Shape>(
  { oc, mint }: OfflineEngine,
  table: IdTable<Part>,
  part: Part,
): string {
  const known = idLookupFor(oc, table)(part);
  if (known !== undefined) return known;
  const id = mint();
  table.set(id, part);
  return id;
}

/**
 * The solid of that name, or the one that has the faces or edges: of a body that was split, the library knows one piece by
 * the name of the whole.
 */
export function solidWith(
  { scene }: OfflineEngine,
  objectId: string,
  partIds: readonly string[],
): SolidEntity {
  const hasParts = ({ faces, edges }: SolidEntity) =>
    partIds.every((id) => faces.has(id) || edges.has(id));
  const entity = scene.find(objectId);
  const named = entity?.kind === 'solid' ? entity : undefined;
  const solid = named && hasParts(named) ? named : (scene.solids().find(hasParts) ?? named);
  if (!solid) throw badRequest(`Neither ${objectId} nor what it should have belongs to a solid.`);
  return solid;
}

/** The middle of the box around an entity; of a plane, its origin. */
export function entityCenter({ oc }: OfflineEngine, entity: OfflineEntity): Vector {
  if (entity.kind === 'plane') return entity.frame.origin;
  const shape = entityShape(oc, entity);
  const bounds = shape && helpersFor(oc).bounds(shape);
  return bounds ? scaled(add(bounds.min, bounds.max), 0.5) : [0, 0, 0];
}
