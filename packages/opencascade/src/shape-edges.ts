import type { EdgeGroup } from '@zorlen/gltf';
import type { TopLoc_Location, TopoDS_Edge, TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from './instance.ts';
import type { MeshTolerances } from './tessellation.ts';

export interface ShapeEdges {
  /** Flat points in the shape's own frame, in millimetres; two for each segment. */
  readonly lines: readonly number[];
  readonly edgeGroups: readonly EdgeGroup[];
}

type Point = readonly [x: number, y: number, z: number];

/** The edges of a shape that was just meshed at these tolerances, as lines that lie on its mesh. */
export function extractShapeEdges(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  tolerances: MeshTolerances,
): ShapeEdges {
  const lines: number[] = [];
  const edgeGroups: EdgeGroup[] = [];
  if (shape.IsNull()) return { lines, edgeGroups };

  using origin = new oc.TopLoc_Location();
  using unplaced = shape.Located(origin);
  using edges = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(unplaced, oc.TopAbs_ShapeEnum.TopAbs_EDGE, edges);
  for (let index = 1; index <= edges.Extent(); index += 1) {
    using edge = oc.TopoDS.Edge(edges.FindKey(index));
    if (oc.BRep_Tool.Degenerated(edge)) continue; // such as a sphere's pole
    const points = polygonPoints(oc, edge) ?? curvePoints(oc, edge, tolerances);
    const start = lines.length;
    for (const [next, end] of points.slice(1).entries()) lines.push(...points[next]!, ...end);
    edgeGroups.push({ start, count: lines.length - start, edgeId: edgeGroups.length });
  }
  return { lines, edgeGroups };
}

/** The edge's own vertices of the mesh; nothing for an edge without a meshed face. */
function polygonPoints(oc: OpenCascadeInstance, edge: TopoDS_Edge): Point[] | undefined {
  using location = new oc.TopLoc_Location();
  using found = oc.BRep_Tool.PolygonOnTriangulation(edge, location);
  const { P: polygon, T: triangulation } = found;
  if (!polygon || !triangulation) return undefined;
  const place = locationTransform(location);
  return Array.from({ length: polygon.NbNodes() }, (_, index) => {
    using node = triangulation.Node(polygon.Node(index + 1));
    return place([node.X(), node.Y(), node.Z()]);
  });
}

function locationTransform(location: TopLoc_Location): (point: Point) => Point {
  if (location.IsIdentity()) return (point) => point;
  using transformation = location.Transformation();
  const [a, b, c] = [1, 2, 3].map((row) =>
    [1, 2, 3, 4].map((column) => transformation.Value(row, column)),
  ) as [Row, Row, Row];
  const along = ([x, y, z]: Point, [byX, byY, byZ, shift]: Row) =>
    byX * x + byY * y + byZ * z + shift;
  return (point) => [along(point, a), along(point, b), along(point, c)];
}

type Row = [byX: number, byY: number, byZ: number, shift: number];

const CURVE_MINIMUM_POINTS = 2;
const CURVE_PARAMETER_TOLERANCE = 1e-9;
const CURVE_MINIMUM_LENGTH = 1e-7; // millimetres

function curvePoints(
  oc: OpenCascadeInstance,
  edge: TopoDS_Edge,
  { linearTolerance, angularTolerance }: MeshTolerances,
): Point[] {
  using curve = new oc.BRepAdaptor_Curve(edge);
  using samples = new oc.GCPnts_TangentialDeflection(
    curve,
    curve.FirstParameter(),
    curve.LastParameter(),
    angularTolerance,
    linearTolerance,
    CURVE_MINIMUM_POINTS,
    CURVE_PARAMETER_TOLERANCE,
    CURVE_MINIMUM_LENGTH,
  );
  return Array.from({ length: samples.NbPoints() }, (_, index) => {
    using point = samples.Value(index + 1);
    return [point.X(), point.Y(), point.Z()];
  });
}
