import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { createBody, type Body } from '../bodies/body.ts';
import { uvBoxOf } from '../bodies/boxes.ts';
import { buildBody } from '../bodies/build.ts';
import { bodyOfPieces } from '../bodies/descent.ts';
import { descentThrough } from '../bodies/history.ts';
import type { FaceData } from '../bodies/data.ts';
import { linkedGroups } from '../bodies/linked-groups.ts';
import { compoundOf, isSound } from '../bodies/native-shapes.ts';
import { outwardNormalOf } from '../bodies/outward-normal.ts';
import { type BrepId, type CurveId, enumerations, type Point } from '../records.ts';
import { lineBetween } from '../curves/make.ts';
import type { Kernel } from '../objects.ts';
import { invertedRigid, moveVector } from '../placements.ts';
import { invalidInput, noResult, notSupported } from '../runtime/failures.ts';
import { dot, norm, scaled, unit } from '../vectors.ts';
import { sweptSheet } from './open-sweeps.ts';
import { planPlanarFaces } from './planar-faces.ts';

const { OffsetType } = enumerations;

/** Flat faces, and the solids that outlines sweep. */
export interface SweepCalls {
  /** The four sides of a rectangle, `corner` being its lowest one. */
  create_rectangle(corner: Point, width: number, height: number): readonly CurveId[];
  /**
   * A new body of the flat faces that closed outlines bound: curves in order, one outline after the other, outer ones
   * and holes mixed. It uses the curves up; on failure they stay. The faces look to the side of `normal`, and without
   * one to the side from which the first outline runs counterclockwise.
   */
  create_planar_faces(curves: readonly CurveId[], normal?: Point): BrepId;
  /**
   * A new body of the flat faces within a closed outline that was moved to its own left or right, for outlines with
   * splines and ellipses. The corners that it pulls apart are rounded or stay sharp.
   */
  create_offset_profile(
    curves: readonly CurveId[],
    distance: number,
    options: { readonly offset_type: number; readonly round_corners: boolean },
  ): BrepId;
  /** A new body of the solids that flat faces sweep along a vector. */
  extrude_faces(brep: BrepId, vector: Point): BrepId;
  /**
   * A new body of the solids that flat faces sweep along their normal, with walls that lean inward by `taper` degrees,
   * or outward where it is negative. The walls are planes and cones, and meet in sharp corners. It fails where one of
   * them would vanish on the way.
   */
  draft_sweep(brep: BrepId, amount: number, taper: number): BrepId;
  /** A new body that a chain of curves sweeps along a unit vector: with `cap_ends` the solid of a closed one, else a sheet. */
  linear_sweep(
    curves: readonly CurveId[],
    direction: Point,
    length: number,
    options: { readonly cap_ends: boolean },
  ): BrepId;
  /** A new body that a chain of curves sweeps around an axis: with `cap_ends` the solid of a closed one, else a sheet. */
  rotational_sweep(
    curves: readonly CurveId[],
    origin: Point,
    direction: Point,
    angle: number,
    options: { readonly cap_ends: boolean },
  ): BrepId;
}

/** The calls that take keywords, as this file writes them: with all arguments in the order of `signatures`. */
export interface PositionalSweepCalls {
  create_offset_profile(
    curves: readonly CurveId[],
    distance: number,
    offsetType: number,
    roundCorners: boolean,
  ): BrepId;
  rotational_sweep(
    curves: readonly CurveId[],
    origin: Point,
    direction: Point,
    angle: number,
    capEnds: boolean,
  ): BrepId;
  linear_sweep(
    curves: readonly CurveId[],
    direction: Point,
    length: number,
    capEnds: boolean,
  ): BrepId;
}

export function sweepCalls({
  oc,
  bodies,
  curves,
}: Kernel): Omit<SweepCalls, keyof PositionalSweepCalls> & PositionalSweepCalls {
  const planarFaces = (ids: readonly number[], normal?: Point) =>
    buildBody(oc, planPlanarFaces(ids.map(curves.get), normal));
  return {
    create_rectangle([x, y, z], width, height) {
      const corners: Point[] = [
        [x, y, z],
        [x + width, y, z],
        [x + width, y + height, z],
        [x, y + height, z],
      ];
      return corners.map((corner, i) => curves.add(lineBetween(corner, corners[(i + 1) % 4]!)));
    },
    create_planar_faces(ids, normal) {
      const body = planarFaces(ids, normal);
      for (const id of ids) curves.delete(id);
      return bodies.add(body);
    },
    create_offset_profile(ids, distance, side, roundCorners) {
      const section = planarFaces(ids);
      try {
        // The face has its outline on the left, so that a move to the left makes it smaller.
        const outward = side === OffsetType.LEFT ? -distance : distance;
        return bodies.add(offsetFace(oc, section, outward, roundCorners));
      } finally {
        section.release();
      }
    },
    extrude_faces(id, vector) {
      if (!(norm(vector) > 0 && vector.every(Number.isFinite))) {
        throw invalidInput('an extrusion needs a length');
      }
      return bodies.add(extrude(oc, bodies.get(id), vector));
    },
    draft_sweep(id, amount, taper) {
      const body = bodies.get(id);
      const [face] = body.data.faces;
      if (!face) throw invalidInput('an extrusion needs a face');
      const along = scaled(outwardNormalOf(face, 0, 0), amount);
      const straight = extrude(oc, body, along);
      try {
        return bodies.add(leanWalls(oc, straight, along, taper));
      } finally {
        straight.release();
      }
    },
    linear_sweep(ids, direction, length, cap) {
      if (!(length > 0 && length < Infinity)) throw invalidInput('a sweep needs a length');
      const vector = scaled(unit(direction), length);
      if (!cap) {
        return bodies.add(
          sweptSheet(oc, ids.map(curves.get), (chain) => {
            using along = new oc.gp_Vec(...vector);
            using maker = new oc.BRepPrimAPI_MakePrism(chain, along);
            return maker.Shape();
          }),
        );
      }
      const section = planarFaces(ids);
      try {
        return bodies.add(extrude(oc, section, vector));
      } finally {
        section.release();
      }
    },
    rotational_sweep(ids, origin, direction, angle, cap) {
      if (!cap) {
        const sweep = (chain: TopoDS_Shape) => revolve(oc, chain, origin, direction, angle);
        return bodies.add(sweptSheet(oc, ids.map(curves.get), sweep));
      }
      const section = planarFaces(ids);
      try {
        return bodies.add(createBody(oc, revolve(oc, section.shape, origin, direction, angle)));
      } finally {
        section.release();
      }
    },
  };
}

function offsetFace(oc: OpenCascadeInstance, section: Body, outward: number, round: boolean): Body {
  const { GeomAbs_Arc, GeomAbs_Intersection } = oc.GeomAbs_JoinType;
  using stack = new DisposableStack();
  const face = oc.TopoDS.Face(section.prototype.nativeFaces.FindKey(1));
  using maker = new oc.BRepOffsetAPI_MakeOffset(
    face,
    round ? GeomAbs_Arc : GeomAbs_Intersection,
    false,
  );
  maker.SetApprox(true); // splines instead of curves at a distance from others
  maker.Perform(outward, 0);
  if (!maker.IsDone()) throw noResult('nothing is left of the outline');
  using outlines = maker.Shape();
  if (outlines.IsNull()) throw noResult('nothing is left of the outline');
  using explorer = new oc.TopExp_Explorer(outlines, oc.TopAbs_ShapeEnum.TopAbs_WIRE);
  const faces: TopoDS_Shape[] = [];
  for (; explorer.More(); explorer.Next()) {
    using wire = explorer.Current();
    using filled = new oc.BRepBuilderAPI_MakeFace(oc.TopoDS.Wire(wire), true);
    if (!filled.IsDone()) throw noResult('the moved outline crosses itself');
    faces.push(stack.adopt(filled.Face(), (made) => made.delete()));
  }
  if (faces.length === 0) throw noResult('nothing is left of the outline');
  const shape = compoundOf(oc, faces);
  if (isSound(oc, shape)) return createBody(oc, shape);
  shape.delete();
  throw noResult('the moved outline crosses itself');
}

/** The solids that flat faces sweep along a vector. Each keeps the tag of its face at its foot. */
function extrude(oc: OpenCascadeInstance, body: Body, vector: Point): Body {
  const { prototype, placement } = body;
  const { data, nativeFaces } = prototype;
  using along = new oc.gp_Vec(...moveVector(invertedRigid(placement), vector));
  using stack = new DisposableStack();
  const owned = (shape: TopoDS_Shape) => stack.adopt(shape, (item) => item.delete());
  // OpenCascade takes seconds for the prism of hundreds of faces at once, so only those that touch share one.
  const groups = linkedGroups([...data.faces.keys()], (face) =>
    data.faces[face]!.loops.flat().map(({ edge }) => data.edges[edge]!.start),
  );
  const prisms = groups.map((group) => {
    const faces = group.map((face) => nativeFaces.FindKey(face + 1));
    const section = faces.length === 1 ? faces[0]! : owned(compoundOf(oc, faces));
    using maker = new oc.BRepPrimAPI_MakePrism(section, along);
    if (!maker.IsDone()) throw noResult('the faces do not sweep a solid');
    return maker.Shape();
  });
  return bodyOfPieces(body, prisms.length === 1 ? prisms[0]! : compoundOf(oc, prisms.map(owned)));
}

/** The prism with all faces but its two ends turned about the edges at its foot. */
function leanWalls(oc: OpenCascadeInstance, prism: Body, along: Point, taper: number): Body {
  const direction = unit(along);
  const { faces } = prism.data;
  const isEnd = ({ surface }: FaceData) =>
    surface.kind === 'plane' && Math.abs(dot(surface.frame.z, direction)) > 0.5;
  const foot = Math.min(
    ...faces.flatMap(({ surface }) =>
      surface.kind === 'plane' ? [dot(surface.frame.origin, direction)] : [],
    ),
  );
  using maker = new oc.BRepOffsetAPI_DraftAngle(prism.shape);
  using pull = new oc.gp_Dir(...direction);
  using origin = new oc.gp_Pnt(...scaled(direction, foot));
  using neutral = new oc.gp_Pln(origin, pull);
  for (const [index, face] of faces.entries()) {
    if (isEnd(face)) continue;
    if (!['plane', 'cylinder'].includes(face.surface.kind)) {
      throw notSupported(
        'walls along ellipses and splines do not lean',
        'draw the outline with lines and arcs',
      );
    }
    using wall = prism.placeItem(prism.prototype.nativeFaces.FindKey(index + 1));
    maker.Add(oc.TopoDS.Face(wall), pull, (taper * Math.PI) / 180, neutral, true);
    if (!maker.AddDone()) throw noResult('a wall does not lean');
  }
  using progress = new oc.Message_ProgressRange();
  maker.Build(progress);
  if (!maker.IsDone()) throw noResult('a wall would vanish on the way');
  const shape = maker.Shape();
  const solid = createBody(oc, shape);
  if (!isSound(oc, shape) || solid.data.faces.some(passesTip)) {
    solid.release();
    throw noResult('a wall would vanish on the way');
  }
  solid.marks = descentThrough(maker, [prism], solid);
  return solid;
}

/** Whether a cone goes on beyond its tip, where it is wide again. */
function passesTip(face: FaceData): boolean {
  const { surface } = face;
  if (surface.kind !== 'cone') return false;
  const [one, other] = uvBoxOf(face).v.map((v) => surface.radius + v * Math.sin(surface.halfAngle));
  return one! * other! < 0;
}

function revolve(
  oc: OpenCascadeInstance,
  section: TopoDS_Shape,
  origin: Point,
  direction: Point,
  angle: number,
): TopoDS_Shape {
  using point = new oc.gp_Pnt(...origin);
  using along = new oc.gp_Dir(...direction);
  using axis = new oc.gp_Ax1(point, along);
  using maker =
    angle >= 360
      ? new oc.BRepPrimAPI_MakeRevol(section, axis)
      : new oc.BRepPrimAPI_MakeRevol(section, axis, (angle * Math.PI) / 180, false);
  if (!maker.IsDone()) throw noResult('the outline does not sweep a solid');
  return maker.Shape();
}
