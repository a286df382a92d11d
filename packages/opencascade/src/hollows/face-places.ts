import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { readPoint, type Point } from '../booleans/places.ts';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';

export interface FacePlace {
  readonly point: Point;
  /** Of length 1, away from the solid. */
  readonly normal: Point;
}

const SHARES = [0.1, 0.5, 0.9];

/** Nine places on the surface of a face, the middle one in the middle. Some may lie beside the face's outline. */
export function placesOn(oc: OpenCascadeInstance, shape: TopoDS_Shape): readonly FacePlace[] {
  using face = oc.TopoDS.Face(shape);
  using surface = new oc.BRepAdaptor_Surface(face, true);
  using properties = new oc.BRepGProp_Face(face, false);
  const [u, v] = [
    [surface.FirstUParameter(), surface.LastUParameter()],
    [surface.FirstVParameter(), surface.LastVParameter()],
  ].map(([first, last]) => SHARES.map((share) => first! + share * (last! - first!)));
  return u!.flatMap((along) =>
    v!.map((across) => {
      using point = new oc.gp_Pnt();
      using normal = new oc.gp_Vec();
      properties.Normal(along, across, point, normal);
      const length = normal.Magnitude();
      return {
        point: readPoint(point),
        normal: [normal.X() / length, normal.Y() / length, normal.Z() / length],
      };
    }),
  );
}

/** The direction away from the solid, if it is the same all over the face. */
export function flatNormalOf(oc: OpenCascadeInstance, face: TopoDS_Shape): Point | undefined {
  const [first, ...others] = placesOn(oc, face).map(({ normal }) => normal);
  const isFlat = others.every((normal) =>
    normal.every((value, axis) => Math.abs(value - first![axis]!) < 1e-6),
  );
  return isFlat ? first : undefined;
}

/** The edges that two flat faces have in common, with the normals of these faces. */
export function edgesBetween(
  oc: OpenCascadeInstance,
  faces: readonly TopoDS_Shape[],
): { readonly edge: TopoDS_Shape; readonly normals: readonly [Point, Point] }[] {
  const sides = faces.flatMap((face) => {
    const normal = flatNormalOf(oc, face);
    if (!normal) return [];
    const edges = exploreShapes(oc, face, 'TopAbs_EDGE');
    return Array.from(edges, (edge) => ({ edge: edge.Oriented('TopAbs_FORWARD'), normal }));
  });
  return sides.flatMap(({ edge, normal }, index) =>
    sides
      .slice(index + 1)
      .filter((other) => other.edge.IsSame(edge) && other.normal !== normal)
      .map((other) => ({ edge, normals: [normal, other.normal] as const })),
  );
}
