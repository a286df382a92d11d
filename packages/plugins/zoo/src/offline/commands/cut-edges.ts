/*
 * Fillets and chamfers edges of a solid in place. Three forms of command are reduced to the same
 * input: a solid, its resolved edges, a cut, and a list of ids for the new faces. The cut is built
 * on the old shape and, if it doesn't fit, once more at a slightly smaller size. The solid changes
 * only after a build has succeeded, so a cut that doesn't fit leaves it as it was.
 */
import { OcKernelError } from '@zorlen/opencascade';
import type { OfflineEngine } from '../offline-engine.ts';
import type { SolidEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { algoHistory, rebaseSolid } from '../history.ts';
import { requireEdge, resolveEdgeSpecifier } from '../lookups.ts';
import { helpersFor } from '../native-helpers.ts';
import type { Edge, Native, OpenCascadeInstance, Shape } from '../native-types.ts';
import { takeShapes } from '../native-values.ts';
import { bodyOf } from '../pieces.ts';
import { toRadians } from '../sketch/draw-segment.ts';
import { facesOfEdge } from '../topology/lookups.ts';
import type { Command, CommandHandlers } from './command-types.ts';

/**
 * A union whose cases are told apart by the key that is present, hence the `in` checks below.
 */
type CutType = Command<'solid3d_cut_edges'>['cut_type'];
type Chamfer = Extract<CutType, { chamfer: unknown }>['chamfer'];

/** Fillets and chamfers. */
export function cutEdgeCommands(engine: OfflineEngine): CommandHandlers {
  const { scene } = engine;
  return {
    solid3d_cut_edges(id, command) {
      const solid = scene.getSolid(command.object_id);
      const edges = (command.edge_ids ?? []).map((edgeId) => requireEdge(solid, edgeId));
      // The command's own id comes first, so it names the face at the first edge. With edges a, b,
      // c and one extra id, a gets the command id, b the extra one, and c's face gets none from
      // this list.
      cutEdges(engine, solid, edges, command.cut_type, [id, ...(command.extra_face_ids ?? [])]);
    },
    solid3d_cut_edge_references(id, command) {
      const solid = scene.getSolid(command.object_id);
      const edges = (command.edges_references ?? []).map((reference) =>
        resolveEdgeSpecifier(engine, solid, reference),
      );
      cutEdges(engine, solid, edges, command.cut_type, [id, ...(command.extra_face_ids ?? [])]);
    },
    solid3d_fillet_edge(id, command) {
      const solid = scene.getSolid(command.object_id);
      // An empty list counts as a missing one, which `??` alone wouldn't achieve; then the single
      // edge id is used.
      const edgeIds = command.edge_ids?.length ? command.edge_ids : [command.edge_id ?? ''];
      const edges = edgeIds.map((edgeId) => requireEdge(solid, edgeId));
      const { radius } = command;
      // A chamfer in this form has no distance of its own: the radius serves as the distance on
      // both faces.
      const cut: CutType =
        command.cut_type === 'chamfer'
          ? { chamfer: { distance: radius, swap: false } }
          : { fillet: { radius } };
      cutEdges(engine, solid, edges, cut, [id, ...(command.extra_face_ids ?? [])]);
    },
  };
}

/** Rounds or bevels the edges. The face that takes an edge's place gets the id at the same place of the list. */
function cutEdges(
  { oc, scene }: OfflineEngine,
  solid: SolidEntity,
  edges: readonly Edge[],
  cut: CutType,
  faceIds: readonly string[],
): void {
  if (edges.length === 0) throw badRequest('The command names no edges.');
  let operation = createCut(oc, solid.shape, edges, cut);
  let shape = buildCut(oc, operation);
  if (!shape) {
    // The variable is reassigned along with the shape, because the generated faces and the history
    // below must come from the operation that made the shape.
    operation = createCut(oc, solid.shape, edges, slightlySmaller(cut));
    shape = buildCut(oc, operation) ?? throwUnfit(oc, solid.shape, edges, cut);
  }
  // The operation knows its new faces by the edges of the old body. An edge without a new face
  // leaves `undefined` in its place, which keeps the positions in step with those of the ids.
  const cutFaces = edges.map((edge) =>
    takeShapes(operation.Generated(edge)).find((made) => made.ShapeType() === 'TopAbs_FACE'),
  );
  rebaseSolid(oc, solid, shape, algoHistory(operation));
  for (const [index, face] of cutFaces.entries()) {
    const id = faceIds[index];
    if (face && id !== undefined) solid.faces.set(id, oc.TopoDS.Face(face));
  }
  scene.claim(solid);
}

/** OpenCascade fails where nothing is left of a face, as where two fillets make a whole half circle. */
function slightlySmaller(cut: CutType): CutType {
  // A radius of 5 becomes 4.99995: enough to leave a sliver of a face, too little to matter in the
  // model.
  const reduced = (size: number) => size * (1 - 1e-5);
  if ('fillet' in cut) return { fillet: { ...cut.fillet, radius: reduced(cut.fillet.radius) } };
  // Not reached with a custom profile in practice, as createCut has already refused it on the
  // first attempt; the check narrows the type.
  if (!('chamfer' in cut)) return cut;
  const { distance, second_distance: second } = cut.chamfer;
  return {
    chamfer: {
      ...cut.chamfer,
      distance: reduced(distance),
      ...(second && { second_distance: reduced(second) }),
    },
  };
}

type CutOperation = Native<'BRepFilletAPI_MakeFillet'> | Native<'BRepFilletAPI_MakeChamfer'>;

function createCut(
  oc: OpenCascadeInstance,
  shape: Shape,
  edges: readonly Edge[],
  cut: CutType,
): CutOperation {
  // Bad sizes are refused here, outside buildCut, so they reach the caller with their own message
  // and don't count as a cut that doesn't fit.
  if ('fillet' in cut) {
    const { radius, second_length: secondLength } = cut.fillet;
    requirePositive(radius, 'radius of a fillet');
    if (secondLength) throw badRequest('A fillet has one radius without the remote engine.');
    const fillet = new oc.BRepFilletAPI_MakeFillet(shape, 'ChFi3d_Rational');
    for (const edge of edges) fillet.Add(radius, edge);
    return fillet;
  }
  if ('chamfer' in cut) {
    const chamfer = new oc.BRepFilletAPI_MakeChamfer(shape);
    for (const edge of edges) addChamfer(oc, chamfer, shape, edge, cut.chamfer);
    return chamfer;
  }
  throw badRequest("Edges can't be cut along a custom profile without the remote engine.");
}

function addChamfer(
  oc: OpenCascadeInstance,
  operation: Native<'BRepFilletAPI_MakeChamfer'>,
  shape: Shape,
  edge: Edge,
  { distance, second_distance: second, angle, swap }: Chamfer,
): void {
  requirePositive(distance, 'length of a chamfer');
  const faces = facesOfEdge(oc, shape, edge);
  // The first distance is measured on this face. With distances 2 and 1, `swap` puts the 2 on the
  // second face of the edge and the 1 on the first. An edge with a single face falls back to that
  // one.
  const face = faces[swap ? 1 : 0] ?? faces[0]!;
  // An angle takes precedence over a second distance, and 0 counts as absent for both. With
  // neither, the chamfer is symmetric and the chosen face plays no part.
  if (angle) operation.AddDA(distance, toRadians(angle), edge, face);
  else if (second) operation.Add(distance, second, edge, face);
  else operation.Add(distance, edge);
}

function requirePositive(size: number, name: string): void {
  // Negated so that NaN fails too; `size <= 0` would let it pass.
  if (!(size > 0)) throw badRequest(`The ${name} must be greater than 0.`);
}

/** Gives nothing where the cut doesn't fit. OpenCascade may notice that, throw, or make a broken body. */
function buildCut(oc: OpenCascadeInstance, operation: CutOperation): Shape | undefined {
  try {
    operation.Build(new oc.Message_ProgressRange());
    if (!operation.IsDone()) return undefined;
    const shape = bodyOf(oc, operation.Shape());
    return helpersFor(oc).isValid(shape) ? shape : undefined;
  } catch (error) {
    // Only errors of the kernel mean that the cut doesn't fit. Others are passed on, or they would
    // be reported as a wrong size.
    if (error instanceof OcKernelError) return undefined;
    throw error;
  }
}

const TINY = 0.01; // mm: where that doesn't fit, no other size does

/**
 * Tries the same edges with a tiny cut, only to choose the advice; the trial shape is dropped. The
 * message names the size that was asked for, not the reduced one of the second attempt. Returning
 * `never` lets the caller use it after `??`.
 */
function throwUnfit(
  oc: OpenCascadeInstance,
  shape: Shape,
  edges: readonly Edge[],
  cut: CutType,
): never {
  const isFillet = 'fillet' in cut;
  const tiny: CutType = isFillet
    ? { fillet: { radius: TINY } }
    : { chamfer: { distance: TINY, swap: false } };
  const what = isFillet ? `A fillet with a radius of ${cut.fillet.radius} mm` : 'The chamfer';
  const advice = buildCut(oc, createCut(oc, shape, edges, tiny))
    ? 'Try a smaller one.'
    : `They can't be ${isFillet ? 'rounded' : 'bevelled'}, whatever the size.`;
  throw badRequest(`${what} doesn't fit on these edges. ${advice}`);
}
