import type { TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import { combineSolids } from '../booleans/combine-solids.ts';
import type { Point } from '../booleans/places.ts';
import { runBuilder, takeShapes, toList } from '../booleans/steps.ts';
import { measureVolume } from '../booleans/measures.ts';
import { listDistinctFaces } from '../distinct-faces.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { edgesBetween, flatNormalOf } from './face-places.ts';
import {
  areInnerFacesApart,
  hasEachWall,
  hasInnerFaces,
  isClosed,
  isSound,
} from './wall-checks.ts';

export interface HollowRequest {
  readonly solid: TopoDS_Shape;
  /** Faces that get no wall. Without any, the inside stays closed. */
  readonly openings: readonly TopoDS_Shape[];
  /** In millimetres, greater than 0: walls lie within the solid. */
  readonly thickness: number;
  readonly tolerance?: number;
  /**
   * Begins with a way that takes a tenth of the time. It fails more often, and gives the same walls with their faces in
   * another order.
   */
  readonly isQuick?: boolean;
}

export interface HollowSolid extends Disposable {
  readonly shape: TopoDS_Shape;
  /** What a face or an edge of the solid has become. Gives nothing for one that is gone or unchanged. */
  imagesOf(part: TopoDS_Shape): readonly TopoDS_Shape[];
}

export interface Wall extends Required<Omit<HollowRequest, 'isQuick'>> {
  /** The faces that get a wall. */
  readonly walled: readonly TopoDS_Face[];
}

const TOLERANCE = 1e-3;

/**
 * In millimetres. OpenCascade fails where a round corner would have a radius of nothing on the inside, as with a wall as
 * thick as the corner is round. A wall that is a little thicker has a sharp corner there.
 */
const ADDITIONS = [0, 1.5 * TOLERANCE, 4 * TOLERANCE];

/**
 * Hollows a solid out. OpenCascade gives many solids back as they were, without some of their walls, or broken, and
 * doesn't tell. Then other ways are tried, and if none helps, this gives nothing.
 */
export function hollowSolid(
  oc: OpenCascadeInstance,
  { isQuick, tolerance = TOLERANCE, ...request }: HollowRequest,
): HollowSolid | undefined {
  const walled = listDistinctFaces(oc, request.solid).filter(
    (face) => !request.openings.some((opening) => opening.IsSame(face)),
  );
  const wall: Wall = { ...request, tolerance, walled };
  const isOpen = wall.openings.length > 0;
  let hollow = isQuick && isOpen ? thicken(oc, wall, false) : undefined;
  const walls = ADDITIONS.map((addition) => ({ ...wall, thickness: wall.thickness + addition }));
  if (isOpen) for (const thicker of walls) hollow ??= thicken(oc, thicker, true);
  for (const thicker of walls) hollow ??= cutOutInside(oc, thicker);
  return hollow;
}

function thicken(
  oc: OpenCascadeInstance,
  wall: Wall,
  intersectsAll: boolean,
): HollowSolid | undefined {
  const { solid, openings, thickness, tolerance } = wall;
  const operation = new oc.BRepOffsetAPI_MakeThickSolid();
  try {
    using faces = toList(oc, openings);
    const manner = mannerOf(intersectsAll);
    operation.MakeThickSolidByJoin(solid, faces, -thickness, tolerance, ...manner);
    const shape = orientOutward(oc, operation.Shape());
    if (
      (isSound(oc, shape) || isClosed(oc, shape)) &&
      areInnerFacesApart(oc, wall, operation) &&
      (hasInnerFaces(wall, operation) || hasEachWall(oc, wall, shape))
    ) {
      return {
        shape,
        imagesOf: (part) => takeShapes(operation.Modified(part)),
        [Symbol.dispose]: () => operation.delete(),
      };
    }
  } catch {
    // OpenCascade gives up by an exception or by a broken solid, as it comes.
  }
  operation.delete();
  return undefined;
}

/** Makes the inside as a body of its own, lengthens it through the openings, and cuts it out. */
function cutOutInside(oc: OpenCascadeInstance, wall: Wall): HollowSolid | undefined {
  const { solid, openings, thickness, tolerance } = wall;
  using offset = new oc.BRepOffsetAPI_MakeOffsetShape();
  try {
    offset.PerformByJoin(solid, -thickness, tolerance, ...mannerOf(true));
    const inside = orientOutward(oc, toSolid(oc, offset.Shape()));
    if (!isSound(oc, inside) || !areInnerFacesApart(oc, wall, offset)) return undefined;
    const lengthen = (shape: TopoDS_Shape, [x, y, z]: Point) => {
      const span = new oc.gp_Vec(x * thickness, y * thickness, z * thickness);
      return new oc.BRepPrimAPI_MakePrism(shape, span, false, true).Shape();
    };
    const rims = openings.flatMap((opening) => takeShapes(offset.Generated(opening)));
    const mouths = rims.map((rim) => lengthen(rim, flatNormalOf(oc, rim)!));
    // Where two openings meet, a bar would stay between them.
    const corners = edgesBetween(oc, rims).map(({ edge, normals: [one, other] }) =>
      lengthen(lengthen(edge, one), other),
    );
    const ends = [...mouths, ...corners];
    const tool = ends.length > 0 ? joinSmoothly(oc, inside, ends) : inside;
    const hollow = runBuilder(oc, new oc.BRepAlgoAPI_Cut(), [solid], [tool]);
    if (isSound(oc, hollow.shape) && hasEachWall(oc, wall, hollow.shape)) return hollow;
    hollow[Symbol.dispose]();
  } catch {
    // As above.
  }
  return undefined;
}

/** Leaves no lines where the solids meet. */
function joinSmoothly(
  oc: OpenCascadeInstance,
  solid: TopoDS_Shape,
  others: readonly TopoDS_Shape[],
): TopoDS_Shape {
  return combineSolids(oc, 'fuse', solid, others, { simplify: true }).shape;
}

/** Walls meet where their faces do, and nothing is cleaned up, so that faces keep what is known of them. */
function mannerOf(intersectsAll: boolean) {
  return ['BRepOffset_Skin', intersectsAll, false, 'GeomAbs_Arc', false] as const;
}

function orientOutward(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  return measureVolume(oc, shape).size < 0 ? shape.Reversed() : shape;
}

/** OpenCascade gives the inside as a shell, which would cut nothing out. */
function toSolid(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  if (shape.ShapeType() !== 'TopAbs_SHELL') return shape;
  return new oc.BRepBuilderAPI_MakeSolid(oc.TopoDS.Shell(shape)).Solid();
}
