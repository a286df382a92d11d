import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from './load-library.ts';
import { explore } from './subshapes.ts';

const PATH = '/import.stl'; // in OpenCascade's memory

/** Reads STL files as solids. The library expects a closed shell from OpenCascade, which gives it single triangles. */
export function createStlImport(library: ReplicadLibrary): ReplicadLibrary['importSTL'] {
  const { cast, getOC } = library;

  return async function importSTL(file) {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const oc = getOC();
    using triangles = new oc.TopoDS_Shape();
    using reader = new oc.StlAPI_Reader();
    oc.FS.writeFile(PATH, bytes);
    try {
      if (!reader.Read(triangles, PATH)) throw new Error('This is no STL file with triangles.');
    } finally {
      oc.FS.unlink(PATH);
    }

    using sewing = new oc.BRepBuilderAPI_Sewing();
    sewing.Add(triangles);
    sewing.Perform();
    using sewn = sewing.SewedShape();
    using unifier = new oc.ShapeUpgrade_UnifySameDomain(sewn, true, true, false);
    unifier.Build();
    using surface = unifier.Shape();
    return makeSolids(surface);
  };

  function makeSolids(surface: AnyShape['wrapped']): AnyShape {
    const oc = getOC();
    using maker = new oc.BRepBuilderAPI_MakeSolid();
    let shellCount = 0;
    for (const shell of explore(library, surface, 'shells')) {
      maker.Add(oc.TopoDS.Shell(shell));
      shellCount += 1;
    }
    using solid = maker.Solid();
    if (shellCount === 1) {
      oc.BRepLib.OrientClosedSolid(solid);
      return cast(solid);
    }
    using fixer = new oc.ShapeFix_Solid(solid); // tells hollows from solids of their own
    fixer.Perform();
    using solids = fixer.Shape();
    return cast(solids);
  }
}
