import { plainStl } from '@zorlen/gltf';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { withScratchFile } from './brep-bytes.ts';
import type { Bindings } from './instance.ts';

/** The solids of an STL file, with triangles joined to flat faces. The caller owns them. */
export function readStl(oc: Bindings, bytes: Uint8Array): TopoDS_Shape {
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

function makeSolids(oc: Bindings, surface: TopoDS_Shape): TopoDS_Shape {
  using maker = new oc.BRepBuilderAPI_MakeSolid();
  using explorer = new oc.TopExp_Explorer(surface, 'TopAbs_SHELL');
  let shellCount = 0;
  for (; explorer.More(); explorer.Next()) {
    using part = explorer.Current();
    using shell = oc.TopoDS.Shell(part);
    maker.Add(shell);
    shellCount += 1;
  }
  const solid = maker.Solid();
  if (shellCount === 1) {
    oc.BRepLib.OrientClosedSolid(solid);
    return solid;
  }
  using fixer = new oc.ShapeFix_Solid(solid); // tells hollows from solids of their own
  fixer.Perform();
  solid.delete();
  return fixer.Shape();
}
