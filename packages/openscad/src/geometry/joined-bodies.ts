import {
  doBodiesMeet,
  doBoxesMeet,
  findOpposites,
  type ExactSurface,
  type FillRim,
  type Surface,
} from '@zorlen/gltf';
import type { Manifold } from 'manifold-3d';
import { bodiesOf } from './bodies.ts';
import { abandonGeometryKernel, exactCornersOf, loadGeometryKernel } from './kernel.ts';
import { createRimFiller } from './mend-faces.ts';
import { createFileMesh, joinedTriangles, OpenMeshError } from './meshes.ts';
import { settleBodies } from './settled-bodies.ts';
import { workUpright } from './upright.ts';

export interface BodyJoiner {
  /** Gives bodies that touch or overlap as one closed surface. Undefined where none do, or where faces are missing. */
  join(surface: Surface): ExactSurface | undefined;
  /** For holes with many corners around them, which have to be closed first. */
  readonly fillRim: FillRim;
}

/** For other kernels. After a failure the library starts anew, so ask for this before each use. */
export async function loadBodyJoiner(): Promise<BodyJoiner> {
  const kernel = await loadGeometryKernel();
  const join: BodyJoiner['join'] = (surface) => {
    try {
      const written = createFileMesh(kernel, surface);
      const bodies = bodiesOf(written.getMesh()); // in the surface, those with a corner in common are one
      const areAlike = bodies.every(({ volume }) => volume > 0 === bodies[0]!.volume > 0);
      if (areAlike && !doBodiesMeet(bodies) && findOpposites(surface.triangles)) {
        written.delete();
        return undefined;
      }
      const joined = workUpright(written, (upright) =>
        withoutSeams(settleBodies(kernel, upright, doBoxesMeet)),
      );
      // With the seven digits of the mesh, JSCAD cuts some turned bodies wrongly.
      const positions = exactCornersOf(joined);
      const triangles = joinedTriangles(joined.getMesh());
      joined.delete();
      return { positions, triangles };
    } catch (error) {
      if (!(error instanceof OpenMeshError)) abandonGeometryKernel(); // such as a full memory
      return undefined;
    }
  };
  return { join, fillRim: createRimFiller(kernel) };
}

const SAME = 1e-6; // the share by which the volume may change

/** Joins triangles of several bodies where they lie in one plane. Takes the solid over. */
function withoutSeams(solid: Manifold): Manifold {
  const original = solid.asOriginal();
  const simple = original.simplify();
  original.delete();
  const volume = solid.volume();
  const isSame = Math.abs(simple.volume() - volume) <= SAME * volume; // the library can lose much
  (isSame ? solid : simple).delete();
  return isSame ? simple : solid;
}
