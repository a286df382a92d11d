/*
 * Writes solids as one STL file along two routes. The binary route meshes each solid separately,
 * joins the arrays and also returns the ids of solids whose mesh is broken. The ASCII route puts
 * all shapes into one compound, which OpenCascade writes to a scratch file, and returns the
 * contents alone.
 */
import {
  extractPlacedFaces,
  makeCompound,
  meshEachFace,
  type ShapeFaces,
  withScratchFile,
} from '@zorlen/opencascade';
import { writeStl } from '@zorlen/voxels';
import type { SceneFile } from '../../wire/engine-connection.ts';
import { OfflineEngineError } from '../errors.ts';
import type { OpenCascadeInstance } from '../native-types.ts';
import type { ExportSolid } from './coordinates.ts';
import { isBrokenSolid } from './solid-mesh.ts';
import { meshTolerances } from './tolerances.ts';

/** Writes all solids as the triangles of one file. */
export function exportStl(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  isAscii: boolean,
): Pick<SceneFile, 'contents' | 'brokenSolids'> {
  const tolerances = meshTolerances(oc, solids, 'export');
  if (!isAscii) {
    const meshes = solids.map(({ shape }) => extractPlacedFaces(oc, shape, tolerances));
    const { vertices, triangles } = joined(meshes);
    if (triangles.length === 0) throw failure();
    // The meshes stand in the order of the solids, so the same position finds the mesh of each.
    const broken = solids.filter(({ shape }, at) => isBrokenSolid(oc, shape, meshes[at]!));
    return { contents: writeStl(vertices, triangles), brokenSolids: broken.map(({ id }) => id) };
  }
  const whole = makeCompound(
    oc,
    solids.map(({ shape }) => shape),
  );
  // StlAPI writes the triangulation that the shape already carries, so meshing has to come before
  // Write.
  meshEachFace(oc, whole, tolerances);
  const contents = withScratchFile(oc, (path) => {
    if (!oc.StlAPI.Write(whole, path, isAscii)) throw failure();
    return oc.FS.readFile(path);
  });
  return { contents };
}

const failure = () => new OfflineEngineError('STL export failed', 'internal_engine');

function joined(meshes: readonly Pick<ShapeFaces, 'vertices' | 'triangles'>[]) {
  const sizeOf = (of: 'vertices' | 'triangles') =>
    meshes.reduce((sum, mesh) => sum + mesh[of].length, 0);
  const vertices = new Float32Array(sizeOf('vertices'));
  const triangles = new Uint32Array(sizeOf('triangles'));
  let [vertexAt, triangleAt] = [0, 0];
  for (const mesh of meshes) {
    // Three floats make a vertex: after a mesh of 24 floats, first is 8, and index 0 of the next
    // mesh becomes 8.
    const first = vertexAt / 3;
    vertices.set(mesh.vertices, vertexAt);
    triangles.set(
      mesh.triangles.map((vertex) => first + vertex),
      triangleAt,
    );
    vertexAt += mesh.vertices.length;
    triangleAt += mesh.triangles.length;
  }
  return { vertices, triangles };
}
