import { plainStl } from '@zorlen/gltf';
import type { TopoDS_Shape, TopoDS_Shell } from 'replicad-opencascadejs';
import { withScratchFile } from './brep-bytes.ts';
import { measureVolume } from './booleans/measures.ts';
import { joinCrossingBodies, type Body } from './crossing-bodies.ts';
import { roughBoundsOf } from './exact-bounds.ts';
import { exploreShapes } from './explore-shapes.ts';
import type { OpenCascadeInstance } from './instance.ts';

/** The solids of an STL file, with triangles joined to flat faces. The caller owns them. */
export function readStl(oc: OpenCascadeInstance, bytes: Uint8Array): TopoDS_Shape {
  using triangles = new oc.TopoDS_Shape();
  using reader = new oc.StlAPI_Reader();
  const isRead = withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, plainStl(bytes)); // its reader breaks down at a second block without a title
    return reader.Read(triangles, path);
  });
  if (!isRead) throw new Error('This is no STL file with triangles.');

  using sewing = new oc.BRepBuilderAPI_Sewing();
  sewing.Add(triangles);
  sewing.Perform();
  using sewn = sewing.SewedShape();
  using unifier = new oc.ShapeUpgrade_UnifySameDomain(sewn, true, true, false);
  unifier.Build();
  using surface = unifier.Shape();
  return makeSolids(oc, surface);
}

function makeSolids(oc: OpenCascadeInstance, surface: TopoDS_Shape): TopoDS_Shape {
  using scope = new DisposableStack();
  const shells = Array.from(exploreShapes(oc, surface, 'TopAbs_SHELL'), (shell) =>
    scope.use(oc.TopoDS.Shell(shell)),
  );
  const bodies = shells.map((shell) => makeBody(oc, shell));
  if (bodies.length === 1) return bodies[0]!.solid;
  for (const { solid } of bodies) scope.use(solid);
  using maker = new oc.BRepBuilderAPI_MakeSolid();
  const areClosed = shells.every((shell) => oc.BRep_Tool.IsClosed(shell));
  const joined = (areClosed ? joinCrossingBodies(oc, bodies, scope) : undefined)?.flatMap((solid) =>
    Array.from(exploreShapes(oc, solid, 'TopAbs_SHELL'), (shell) =>
      scope.use(oc.TopoDS.Shell(shell)),
    ),
  );
  for (const shell of joined ?? shells) maker.Add(shell);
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
