import { readStl, type OpenCascadeInstance } from '@zorlen/opencascade';
import { loadBodyJoiner } from '@zorlen/openscad/joined-bodies';
import type { ReplicadLibrary } from './replicad-library.ts';
import { warnOfModel } from './warnings.ts';

const holesClosed =
  'The surface of an imported STL file has holes. They were closed with flat faces: look whether that is right.';

/** Reads STL files as solids. The library expects a closed shell from OpenCascade, which gives it single triangles. */
export function createStlImport({ cast, getOC }: ReplicadLibrary): ReplicadLibrary['importSTL'] {
  return async function importSTL(file) {
    using solids = readStl(
      getOC() as OpenCascadeInstance,
      new Uint8Array(await file.arrayBuffer()),
      await loadBodyJoiner(),
      () => warnOfModel(holesClosed),
    );
    return cast(solids);
  };
}
