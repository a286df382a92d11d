import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { type Body, createBody } from '../bodies/body.ts';
import { buildBody } from '../bodies/build.ts';
import type { BodyData } from '../bodies/data.ts';
import { bodyOfPieces, marksInOrder } from '../bodies/descent.ts';
import { uvBoxOf } from '../bodies/boxes.ts';
import { flipped } from '../bodies/flip.ts';
import { descentThrough } from '../bodies/history.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { placeEdges } from '../bodies/loose-edges.ts';
import { compoundOf, shellOf } from '../bodies/native-shapes.ts';
import { patchOf } from '../bodies/patch.ts';
import { drainShapeList } from '../bodies/shape-lists.ts';
import { enclose, sew } from '../bodies/sew.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { BrepId, CurveId, Point } from '../records.ts';
import { makeCompatible } from '../curves/compatible.ts';
import type { Curve } from '../curves/data.ts';
import { reversed, runningAlong } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import { lineBetween } from '../curves/make.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { curvatureOf } from '../surfaces/curvature.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { distance, norm, type Vector } from '../vectors.ts';
import { planPlanarFaces } from './planar-faces.ts';

/** Sheets that curves sweep, sheets at a distance from others, and the solids between them. */
export interface SheetCalls {
  /** A new sheet: all faces moved along their normals, and extended or cut back until they meet again. */
  offset_brep(brep: BrepId, distance: number): BrepId;
  /**
   * A new solid between a sheet and the same sheet at a distance. With `sharp` its faces are extended until they meet;
   * without, only sheets whose faces run smoothly into each other come out right.
   */
  thicken_sheet(brep: BrepId, distance: number, sharp: boolean): BrepId;
  /** A new sheet of the straight lines between matching points of two curves. */
  create_ruled_surface(a: CurveId, b: CurveId): BrepId;
  /** A new sheet that a curve sweeps along a vector. */
  extrude_curve(curve: CurveId, vector: Point): BrepId;
}

export function sheetCalls({ oc, bodies, curves }: Kernel): SheetCalls {
  return {
    offset_brep: (id, by) => bodies.add(offset(oc, bodies.get(id), by).sheet),
    thicken_sheet(id, by, isSharp) {
      const sheet = bodies.get(id);
      return bodies.add(isSharp ? thickenSharp(oc, sheet, by) : thickenSmooth(oc, sheet, by));
    },
    create_ruled_surface(a, b) {
      return bodies.add(ruledSheet(oc, curves.get(a), curves.get(b)));
    },
    extrude_curve(id, vector) {
      if (!(norm(vector) > 0 && vector.every(Number.isFinite))) {
        throw invalidInput('an extrusion needs a length');
      }
      const edge = placeEdges(oc, [curves.get(id)]);
      try {
        using along = new oc.gp_Vec(...vector);
        using maker = new oc.BRepPrimAPI_MakePrism(edge.shape, along);
        return bodies.add(createBody(oc, maker.Shape()));
      } finally {
        edge.release();
      }
    },
  };
}

/** One shell of all faces, as the algorithms for offsets want it. It belongs to the caller. */
function asShell(oc: OpenCascadeInstance, sheet: Body): TopoDS_Shape {
  using stack = new DisposableStack();
  const { nativeFaces, data } = sheet.prototype;
  const faces = data.faces.map((_, face) =>
    stack.adopt(sheet.placeItem(nativeFaces.FindKey(face + 1)), (item) => item.delete()),
  );
  return shellOf(oc, faces);
}

const TOLERANCE = 1e-6;

/** The sheet moved along its normals, and for each of its edges what became of it. */
function offset(
  oc: OpenCascadeInstance,
  sheet: Body,
  by: number,
): { readonly sheet: Body; readonly images: readonly (Curve | undefined)[] } {
  requireRoom(sheet.prototype.data, by);
  using shell = asShell(oc, sheet);
  using maker = new oc.BRepOffsetAPI_MakeOffsetShape();
  using progress = new oc.Message_ProgressRange();
  if (sheet.prototype.data.faces.length === 1) {
    maker.PerformBySimple(shell, by); // joining fails on closed free-form faces
  } else {
    maker.PerformByJoin(
      shell,
      by,
      TOLERANCE,
      oc.BRepOffset_Mode.BRepOffset_Skin,
      false,
      false,
      oc.GeomAbs_JoinType.GeomAbs_Intersection,
      false,
      progress,
    );
  }
  if (!maker.IsDone()) throw noResult('the faces at that distance do not meet');
  const shape = maker.Shape();
  if (shape.IsNull()) throw noResult('nothing is left of the sheet at that distance');
  const moved = createBody(oc, compoundOf(oc, [shape]));
  shape.delete();
  moved.marks = descentThrough(maker, [sheet], moved);
  const { nativeEdges, data } = moved.prototype;
  const images = sheet.prototype.data.edges.map(({ nativeIndex }) => {
    using edge = sheet.placeItem(sheet.prototype.nativeEdges.FindKey(nativeIndex + 1));
    let image: Curve | undefined;
    drainShapeList(maker.Generated(edge), (made) => {
      const index = nativeEdges.FindIndex(made) - 1;
      image ??= data.edges.find((one) => one.nativeIndex === index)?.curve ?? undefined;
    });
    return image;
  });
  return { sheet: moved, images };
}

/** Refuses distances at which a face would fold over itself, for which OpenCascade builds something all the same. */
function requireRoom({ faces }: BodyData, by: number): void {
  for (const face of faces) {
    if (face.surface.kind === 'plane') continue;
    const { u, v } = uvBoxOf(face);
    const region = regionOf(face);
    for (const a of PLACES) {
      for (const b of PLACES) {
        const at = [u[0] + a * (u[1] - u[0]), v[0] + b * (v[1] - v[0])] as const;
        if (region.classify(...at) === 'outside') continue;
        const { k1, k2 } = curvatureOf(face.surface, ...at, face.natural);
        if (1 + Math.min(by * k1, by * k2) <= 1e-9) {
          throw noResult('a face bends more sharply than that');
        }
      }
    }
  }
}

const PLACES = [0.02, 0.25, 0.5, 0.75, 0.98];

/** The solid between a sheet and the same at a distance, where its faces run smoothly into each other. */
function thickenSmooth(oc: OpenCascadeInstance, sheet: Body, by: number): Body {
  requireRoom(sheet.prototype.data, by);
  using shell = asShell(oc, sheet);
  using maker = new oc.BRepOffsetAPI_MakeThickSolid();
  maker.MakeThickSolidBySimple(shell, by);
  if (!maker.IsDone()) throw noResult('the sheet does not thicken');
  using stack = new DisposableStack();
  const owned = (body: Body) => stack.adopt(body, (made) => made.release());
  const raw = owned(createBody(oc, maker.Shape()));
  raw.marks = descentThrough(maker, [sheet], raw);
  // It comes inside out at times, so only its faces are taken.
  const faces = owned(bodyOfPieces(raw, asShell(oc, raw)));
  return enclose(oc, faces);
}

/**
 * The solid between a sheet and the same at a distance, with faces that are extended, or cut back, until they meet
 * again in sharp edges.
 */
function thickenSharp(oc: OpenCascadeInstance, sheet: Body, by: number): Body {
  using stack = new DisposableStack();
  const owned = (body: Body) => stack.adopt(body, (made) => made.release());
  const { sheet: far, images } = offset(oc, sheet, by);
  owned(far);
  const walls = borderOf(sheet.data).map((edge) => {
    const image = images[edge];
    if (!image) throw noResult('a border of the sheet is lost at that distance');
    const { curve } = sheet.data.edges[edge]!;
    return owned(ruledSheet(oc, curve!, runningAlong(curve!, image)));
  });
  const parts = [owned(flipped(oc, sheet)), far, ...walls];
  const shapes = parts.map(({ shape }) => shape);
  const raw = owned(createBody(oc, compoundOf(oc, shapes)));
  raw.marks = marksInOrder(parts);
  return enclosed(oc, raw);
}

function enclosed(oc: OpenCascadeInstance, faces: Body): Body {
  const { body } = sew(oc, faces, 10 * TOLERANCE);
  try {
    return enclose(oc, body);
  } finally {
    body.release();
  }
}

/** The edges that only one face has, and that one once. */
function borderOf(data: BodyData): number[] {
  const { facesOfEdge, seams } = adjacencyOf(data);
  return facesOfEdge.flatMap((faces, edge) =>
    faces.length === 1 && data.edges[edge]!.curve && !seams.includes(edge) ? [edge] : [],
  );
}

/** The surface of straight lines between points of one parameter on two curves: a flat face where it is one. */
function ruledSheet(oc: OpenCascadeInstance, one: Curve, other: Curve): Body {
  const [a, b] = makeCompatible([one, other]) as [Spline, Spline];
  const flat = flatFace(oc, one, other);
  if (flat) return flat;
  const countV = 2;
  const surface: BsplineSurface = {
    kind: 'bspline',
    degreeU: a.degree,
    degreeV: 1,
    knotsU: a.knots,
    knotsV: [0, 0, 1, 1],
    poles: a.poles.flatMap((pole, at) => [pole, b.poles[at]!]),
    weights:
      a.weights || b.weights
        ? Array.from({ length: countV * a.poles.length }, (_, at) => {
            const { weights } = at % countV === 0 ? a : b;
            return weights?.[Math.floor(at / countV)] ?? 1;
          })
        : null,
    periodicU: false,
    periodicV: false,
    u: [0, 1],
    v: [0, 1],
  };
  return patchOf(oc, surface, surface.u, surface.v);
}

type Spline = ReturnType<typeof makeCompatible>[number];

function flatFace(oc: OpenCascadeInstance, one: Curve, other: Curve): Body | null {
  const join = (from: Vector, to: Vector) =>
    distance(from, to) > 1e-9 ? [lineBetween(from, to)] : [];
  const isClosed = distance(pointOn(one, one.from), pointOn(one, one.to)) <= 1e-9;
  const outline = isClosed
    ? [one, other]
    : [
        one,
        ...join(pointOn(one, one.to), pointOn(other, other.to)),
        reversed(other),
        ...join(pointOn(other, other.from), pointOn(one, one.from)),
      ];
  try {
    return buildBody(oc, planPlanarFaces(outline));
  } catch {
    return null; // it isn't flat
  }
}
