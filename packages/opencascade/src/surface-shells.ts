import { createGroups, mendSurface, subtract, vectorAt, type Surface } from '@zorlen/gltf';
import { cross, type Vector } from '@zorlen/kinematics/vectors';
import type { TopoDS_Edge, TopoDS_Shell, TopoDS_Vertex } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from './instance.ts';

const LEAST_HEIGHT = 1e-5; // mm; OpenCascade takes what is nearer than 1e-7 mm for one point

/**
 * The shells of a surface, where two triangles that have an edge in common run along it in opposite directions. Triangles
 * that stand alone are left out. The scope takes care of the shells. Gives nothing where a triangle is too thin for a face,
 * and others can't meet in its place.
 */
export function makeShells(
  oc: OpenCascadeInstance,
  whole: Surface,
  scope: DisposableStack,
): TopoDS_Shell[] | undefined {
  const surface = withoutSlivers(whole);
  if (!surface) return undefined;
  const { positions, triangles } = surface;
  using parts = new DisposableStack();
  using builder = new oc.TopoDS_Builder();
  const vertices = new Map<number, TopoDS_Vertex>();
  const vertexOf = (corner: number) =>
    vertices.getOrInsertComputed(corner, () => {
      using point = new oc.gp_Pnt(...vectorAt(positions, corner));
      using maker = new oc.BRepBuilderAPI_MakeVertex(point);
      return parts.use(maker.Vertex());
    });

  const cornerCount = positions.length / 3;
  const edges = new Map<number, { readonly edge: TopoDS_Edge; readonly triangle: number }>();
  const groups = createGroups(triangles.length / 3);
  const joined = new Set<number>();
  const edgeBetween = (from: number, to: number, triangle: number) => {
    const known = edges.get(to * cornerCount + from);
    if (known) {
      groups.join(known.triangle, triangle);
      joined.add(known.triangle).add(triangle);
      using reversed = known.edge.Reversed();
      return oc.TopoDS.Edge(reversed);
    }
    using maker = new oc.BRepBuilderAPI_MakeEdge(vertexOf(from), vertexOf(to));
    const edge = parts.use(maker.Edge());
    edges.set(from * cornerCount + to, { edge, triangle });
    return oc.TopoDS.Edge(edge);
  };

  const faces = [];
  for (let first = 0; first < triangles.length; first += 3) {
    const [a, b, c] = triangles.subarray(first, first + 3) as unknown as [number, number, number];
    const normal = normalOf(surface, first);
    if (!normal) return undefined;
    using ab = edgeBetween(a, b, first / 3);
    using bc = edgeBetween(b, c, first / 3);
    using ca = edgeBetween(c, a, first / 3);
    using wireMaker = new oc.BRepBuilderAPI_MakeWire(ab, bc, ca);
    using wire = wireMaker.Wire();
    using origin = new oc.gp_Pnt(...vectorAt(positions, a));
    using direction = new oc.gp_Dir(...normal);
    using plane = new oc.gp_Pln(origin, direction);
    using faceMaker = new oc.BRepBuilderAPI_MakeFace(plane, wire, false);
    faces.push(parts.use(faceMaker.Face()));
  }

  const shells = new Map<number, TopoDS_Shell>();
  for (const [triangle, face] of faces.entries()) {
    if (!joined.has(triangle)) continue;
    const shell = shells.getOrInsertComputed(groups.groupOf(triangle), () => {
      const made = scope.use(new oc.TopoDS_Shell());
      builder.MakeShell(made);
      return made;
    });
    builder.Add(shell, face);
  }
  for (const shell of shells.values()) shell.Closed(oc.BRep_Tool.IsClosed(shell));
  return [...shells.values()];
}

/** Lets the neighbours of triangles that are too thin for a face meet in their place. */
function withoutSlivers(surface: Surface): Surface | undefined {
  const { positions, triangles } = surface;
  const thick = triangles.filter((_, corner) => normalOf(surface, corner - (corner % 3)));
  if (thick.length === triangles.length) return surface;
  const mended = mendSurface({ positions, triangles: thick });
  return mended?.fillings.length === 0 ? mended : undefined;
}

/** Where a triangle looks, unless it is too thin for a face. */
function normalOf({ positions, triangles }: Surface, first: number): Vector | undefined {
  const cornerAt = (corner: number) => vectorAt(positions, triangles[corner]!);
  const [a, b, c] = [cornerAt(first), cornerAt(first + 1), cornerAt(first + 2)];
  const [toB, toC] = [subtract(b, a), subtract(c, a)];
  const normal = cross(toB, toC);
  const longest = Math.max(...[toB, toC, subtract(c, b)].map((side) => Math.hypot(...side)));
  return Math.hypot(...normal) < LEAST_HEIGHT * longest ? undefined : normal;
}
