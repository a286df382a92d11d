import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { buildBody } from '../bodies/build.ts';
import type { BodyData } from '../bodies/data.ts';
import { usesOf } from '../bodies/edge-angles.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { isSound } from '../bodies/native-shapes.ts';
import type { BrepId, KernelFace, Point } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { unit } from '../vectors.ts';
import { type Change, leaningBy, movedBy, offsetBy, type Refusal } from './refit/changes.ts';
import { crossesItself } from './refit/crossings.ts';
import { gapsOf, refit, RefitFailure } from './refit/refit.ts';
import { isSmooth, roughEdit } from './refit/rough-edit.ts';

/**
 * Moving, pushing and turning faces of a solid. Faces that meet within `tangency` degrees stay smooth. All other faces
 * stay where they are, extended or cut back.
 */
export interface FaceEditCalls {
  /** Moves faces by rigid matrices, column by column, or out along their normals by distances: one for all, or for each. */
  edit_faces(
    brep: BrepId,
    faces: readonly KernelFace[],
    matrices: readonly (readonly number[])[] | null,
    distances: readonly number[] | null,
    grow: boolean,
    tangency: number,
  ): FaceEditRecord;
  /** Turns faces where they cross a plane, by radians: those above it lean inward then, towards the tip of its normal. */
  draft_faces(
    brep: BrepId,
    faces: readonly KernelFace[],
    origin: Point,
    normal: Point,
    angle: number,
    tangency: number,
  ): FaceEditRecord;
}

/** What became of a face edit: a new body, or why there is none. */
export interface FaceEditRecord {
  /**
   * "void": the body has a cavity. "tangent", "conflict": faces that meet smoothly would come apart. "alone": the face
   * meets no other one. "collapse", "offset", "flat", "unsupported": the face can't be changed so. "kernel": the faces
   * don't reach each other any more. "open": faces vanish or cross.
   */
  readonly error: string | null;
  /** The place of the face concerned among the given faces, with the added ones after them, or −1. */
  readonly face: number;
  /** The face that it meets. */
  readonly other: KernelFace | null;
  /** Rounds between the given faces, which were edited with them. */
  readonly added: readonly KernelFace[];
  readonly brep: BrepId | null;
  /** How far each edge lies off its faces, now and before. */
  readonly gaps: readonly number[];
  readonly gaps_before: readonly number[];
  readonly tolerance: number;
}

/**
 * The solid keeps its faces and how they hang together; edges and vertices are found again where the changed surfaces
 * meet the others.
 */
export function faceEditCalls({ oc, bodies }: Kernel): FaceEditCalls {
  const edit = (
    id: number,
    faces: readonly KernelFace[],
    tangency: number,
    changeOf: ChangeOf,
    grow = false,
  ): FaceEditRecord => {
    const body = bodies.get(id);
    const items = body.itemsOf(id).faces;
    const given = faces.map(({ index }) => index);
    const added = grow ? facesBetween(body.data, given, tangency) : [];
    const answer = editFaces(oc, body, [...given, ...added], tangency, changeOf);
    return {
      error: answer.error ?? null,
      face: answer.face ?? -1,
      other: answer.other === undefined ? null : items[answer.other]!,
      added: added.map((face) => items[face]!),
      brep: answer.body ? bodies.add(answer.body) : null,
      gaps: answer.body ? gapsIn(answer.body.data) : [],
      gaps_before: gapsIn(body.data),
      tolerance: TOLERANCE,
    };
  };
  return {
    edit_faces(id, faces, matrices, distances, grow, tangency) {
      const moves = matrices?.map(rowsOf);
      const change: ChangeOf = ({ faces: all }, face, place) =>
        moves
          ? movedBy(all[face]!.surface, moves[place] ?? moves[0]!)
          : offsetBy(all[face]!, distances![place] ?? distances![0]!);
      return edit(id, faces, tangency, change, grow);
    },
    draft_faces: (id, faces, origin, normal, angle, tangency) =>
      edit(id, faces, tangency, (data, face) =>
        leaningBy(data.faces[face]!, origin, unit(normal), angle),
      ),
  };
}

const TOLERANCE = 1e-7;

/** What becomes of a face, which is also told by its place among the edited ones. */
type ChangeOf = (data: BodyData, face: number, place: number) => Change | Refusal;

/** The body, or why there is none. `face` is a place among the edited faces, `other` a number of the body. */
interface Answer {
  readonly body?: Body;
  readonly error?: string;
  readonly face?: number;
  readonly other?: number;
}

const rowsOf = (columns: readonly number[]) =>
  [0, 1, 2, 3].flatMap((row) => [0, 4, 8, 12].map((from) => columns[from + row]!));

const gapsIn = ({ faces, edges }: BodyData) =>
  gapsOf(
    faces,
    edges.map(({ curve }) => curve),
  );

function editFaces(
  oc: OpenCascadeInstance,
  body: Body,
  edited: readonly number[],
  tangency: number,
  changeOf: ChangeOf,
): Answer {
  const { data } = body;
  const hasCavity = Map.groupBy(data.shells, ({ solid }) => solid)
    .values()
    .some((shells) => shells.length > 1);
  if (hasCavity) return { error: 'void' };
  const changes = new Map<number, Change>();
  for (const [place, face] of edited.entries()) {
    if (neighboursOf(data, face).length === 0) return { error: 'alone', face: place };
    const change = changeOf(data, face, place);
    if (typeof change === 'string') return { error: change, face: place };
    changes.set(face, change);
  }
  const rough = roughEdit(data, changes, tangency);
  if ('torn' in rough) {
    const [one, other] = rough.torn.toSorted((a, b) => edited.indexOf(b) - edited.indexOf(a));
    const isAlone = !changes.has(other!);
    return { error: isAlone ? 'tangent' : 'conflict', face: edited.indexOf(one!), other: other! };
  }
  let plan;
  try {
    plan = refit(rough);
  } catch (error) {
    if (!(error instanceof RefitFailure)) throw error;
    return { error: error.code === 'apart' ? 'kernel' : 'open' };
  }
  const built = buildBody(oc, plan, { ...body.marks, tags: body.tags });
  if (isSound(oc, built.shape) && !crossesItself(built.data, touchedFaces(data, changes))) {
    return { body: built };
  }
  built.release();
  return { error: 'open' };
}

/** The changed faces and those that border on them. */
function touchedFaces(data: BodyData, changes: ReadonlyMap<number, Change>): Set<number> {
  return new Set([...changes.keys()].flatMap((face) => [face, ...neighboursOf(data, face)]));
}

function neighboursOf(data: BodyData, face: number): number[] {
  const { facesOfEdge } = adjacencyOf(data);
  const around = data.faces[face]!.loops.flat().flatMap(({ edge }) => facesOfEdge[edge]!);
  return [...new Set(around)].filter((other) => other !== face);
}

/** Rounds between edited faces: all that they run into smoothly is edited, and so they have to be. */
function facesBetween(data: BodyData, given: readonly number[], tangency: number): number[] {
  const { facesOfEdge } = adjacencyOf(data);
  const uses = usesOf(data);
  const edited = new Set(given);
  const candidates = new Set(given.flatMap((face) => neighboursOf(data, face)));
  const smoothNeighbours = (face: number) =>
    data.faces[face]!.loops.flat().flatMap(({ edge }) => {
      const { curve } = data.edges[edge]!;
      if (!curve || !isSmooth(uses[edge]!, curve, tangency)) return [];
      return facesOfEdge[edge]!.filter((other) => other !== face);
    });
  return [...candidates].filter((face) => {
    if (edited.has(face)) return false;
    const smooth = smoothNeighbours(face);
    return smooth.length > 1 && smooth.every((other) => edited.has(other));
  });
}
