import type { Bindings, OpenCascadeInstance } from '../instance.ts';
import { createBinTools } from './brep-files.ts';
import { createIndexedMapClass, createTopExp } from './indexed-shape-map.ts';
import { createPrototypeMeshExtractor } from './prototype-meshes.ts';
import { createShapeIdentityInspector } from './shape-identity.ts';

/** Completes a build in place. What it has itself stays. */
export function addExtensions(bindings: Bindings): OpenCascadeInstance {
  const oc = bindings as {
    -readonly [Name in keyof OpenCascadeInstance]: OpenCascadeInstance[Name];
  };
  oc.TopTools_IndexedMapOfShape ??= createIndexedMapClass(oc);
  oc.TopExp ??= createTopExp(oc);
  oc.ReplicadShapeIdentity ??= createShapeIdentityInspector(oc);
  oc.ReplicadPrototypeMeshExtractor ??= createPrototypeMeshExtractor(oc);
  // A build that doesn't know the format's versions can't write a given one either.
  if (!oc.BinTools_FormatVersion) {
    oc.BinTools = createBinTools(oc);
    oc.BinTools_FormatVersion = {
      BinTools_FormatVersion_CURRENT: 'BinTools_FormatVersion_CURRENT',
    };
  }
  return oc;
}
