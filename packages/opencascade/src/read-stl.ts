import {
  bodiesOf,
  doBodiesMeet,
  isClosedTriangleMesh,
  isPlainStl,
  mendTriangles,
  plainStl,
  readStlCorners,
  separateCorners,
  surfaceOf,
  weldCorners,
  writeStlCorners,
  type Surface,
} from '@zorlen/gltf';
import type { TopoDS_Shape, TopoDS_Shell } from 'replicad-opencascadejs';
import { withScratchFile } from './brep-bytes.ts';
import { measureVolume } from './booleans/measures.ts';
import { putTogether } from './booleans/steps.ts';
import { makeClosedShells } from './closed-shells.ts';
import { joinCrossingBodies, type Body } from './crossing-bodies.ts';
import { roughBoundsOf } from './exact-bounds.ts';
import { exploreShapes } from './explore-shapes.ts';
import type { OpenCascadeInstance } from './instance.ts';

/**
 * The solids of an STL file, with triangles joined to flat faces. The caller owns them. Larger holes are closed only where
 * somebody is told of them.
 */
export function readStl(
  oc: OpenCascadeInstance,
  bytes: Uint8Array,
  tellOfHoles?: () => void,
): TopoDS_Shape {
  using scope = new DisposableStack();
  const shells = withoutFaults(plainStl(bytes), tellOfHoles).flatMap((file) =>
    readShells(oc, file, scope),
  );
  return makeSolids(oc, shells, scope);
}

/**
 * Sewing leaves faces out that nearly meet, takes doubled ones for solids of their own, and moves faces of bodies that
 * overlap. So those come as a file for each.
 */
function withoutFaults(bytes: Uint8Array, tellOfHoles?: () => void): Uint8Array[] {
  const corners = readStlCorners(bytes);
  const mended = mendTriangles(corners);
  const isMended = mended !== undefined && (!mended.isGuessed || tellOfHoles !== undefined);
  if (isMended && mended.isGuessed) tellOfHoles?.();
  const surface = isMended ? mended : weldCorners(corners);
  const bodies = bodiesOf(surface);
  const write = (one: Surface) => writeStlCorners(separateCorners(one));
  if (doBodiesMeet(bodies)) return bodies.map((body) => write(surfaceOf(body)));
  return [isMended ? write(mended) : bytes];
}

/** Sewing took 57 s for a lamp's foot of 59,000 triangles, and 3 s for a third of it. */
const MOST_SEWN = 20_000;

/** The closed surfaces of a file, of which the scope takes care. */
function readShells(
  oc: OpenCascadeInstance,
  bytes: Uint8Array,
  scope: DisposableStack,
): TopoDS_Shell[] {
  const surface = weldCorners(readStlCorners(bytes));
  const isLarge = surface.triangles.length / 3 > MOST_SEWN;
  const isClosed =
    isLarge && isClosedTriangleMesh([{ positions: surface.positions, indices: surface.triangles }]);
  using shells = new DisposableStack();
  const made = isClosed ? makeClosedShells(oc, surface, shells) : undefined;
  return (made ?? [sewTriangles(oc, bytes, shells)]).flatMap((shell) =>
    joinFlatFaces(oc, shell, scope),
  );
}

function sewTriangles(
  oc: OpenCascadeInstance,
  bytes: Uint8Array,
  scope: DisposableStack,
): TopoDS_Shape {
  using triangles = new oc.TopoDS_Shape();
  using reader = new oc.StlAPI_Reader();
  const isRead = withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, isPlainStl(bytes) ? markBinary(bytes) : bytes);
    return reader.Read(triangles, path);
  });
  if (!isRead) throw new Error('This is no STL file with triangles.');

  using sewing = new oc.BRepBuilderAPI_Sewing();
  sewing.Add(triangles);
  sewing.Perform();
  return scope.use(sewing.SewedShape());
}

function joinFlatFaces(
  oc: OpenCascadeInstance,
  triangles: TopoDS_Shape,
  scope: DisposableStack,
): TopoDS_Shell[] {
  using unifier = new oc.ShapeUpgrade_UnifySameDomain(triangles, true, true, false);
  unifier.Build();
  using surface = unifier.Shape();
  return Array.from(exploreShapes(oc, surface, 'TopAbs_SHELL'), (shell) =>
    scope.use(oc.TopoDS.Shell(shell)),
  );
}

/**
 * OpenCascade takes a file for a text if its first 134 bytes could be one. They can where triangles have no normals and even
 * sizes, such as 8 mm and 30 mm.
 */
function markBinary(bytes: Uint8Array): Uint8Array {
  const marked = bytes.slice();
  marked[0] = 0xff; // of the title, which nobody reads
  return marked;
}

function makeSolids(
  oc: OpenCascadeInstance,
  shells: readonly TopoDS_Shell[],
  scope: DisposableStack,
): TopoDS_Shape {
  const bodies = shells.map((shell) => makeBody(oc, shell));
  if (bodies.length === 1) return bodies[0]!.solid;
  for (const { solid } of bodies) scope.use(solid);
  const areClosed = shells.every((shell) => oc.BRep_Tool.IsClosed(shell));
  const joined = areClosed ? joinCrossingBodies(oc, bodies, scope) : undefined;
  if (joined) return putTogether(oc, joined).shape;
  using maker = new oc.BRepBuilderAPI_MakeSolid();
  for (const shell of shells) maker.Add(shell);
  using all = maker.Solid();
  using fixer = new oc.ShapeFix_Solid(all); // tells hollows from solids of their own
  fixer.Perform();
  return fixer.Shape();
}

function makeBody(oc: OpenCascadeInstance, shell: TopoDS_Shell): Body {
  using maker = new oc.BRepBuilderAPI_MakeSolid(shell);
  const solid = maker.Solid();
  const { size } = measureVolume(oc, solid);
  oc.BRepLib.OrientClosedSolid(solid);
  return { solid, box: roughBoundsOf(oc, solid), volume: Math.abs(size), isInward: size < 0 };
}
