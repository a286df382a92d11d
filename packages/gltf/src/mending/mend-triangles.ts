import { isEveryEdgePaired } from '../closed-mesh.ts';
import { weldTriangles } from '../weld.ts';
import { bodiesOf, surfaceOf, withoutTwins, type SurfaceBody } from './bodies.ts';
import { isMereGuess, isSurelyRight } from './doubts.ts';
import { areaOf } from './fill-holes.ts';
import { mendSurface } from './mend-surface.ts';
import { openCornersOf } from './open-edges.ts';
import { withoutRepeats } from './repeated-faces.ts';
import { sizeOf, type Surface } from './surface.ts';

const LEAST_VOLUME = 1e-6; // of a cube as long as the surface: faces without a back enclose nothing
const THINNEST = 1e-6; // of the length of the surface: rounded corners don't make a sheet thicker than that

export interface MendedTriangles extends Surface {
  /** It has faces in larger holes that somebody should look at. */
  readonly isGuessed: boolean;
}

/**
 * The triangles of a file as one closed surface, or undefined if they are that already, or too little of it. Three corners
 * for each triangle.
 */
export function mendTriangles(corners: Float32Array): MendedTriangles | undefined {
  if (corners.length % 9 !== 0) return undefined;
  const surface = weldCorners(corners);
  const { positions, triangles } = surface;
  const isWhole = triangles.length * 3 === corners.length;
  const isSound =
    isWhole &&
    (isEveryEdgePaired(triangles, positions.length / 3) ||
      // Bodies that touch have edges in common.
      (openCornersOf(surface).length === 0 && !hasRepeats(surface)));
  if (isSound) {
    const single = withoutTwinBodies(surface);
    return single && { ...single, isGuessed: false };
  }
  const mended = mendSurface(surface);
  if (!mended || isMereGuess(mended)) return undefined;
  const least = LEAST_VOLUME * sizeOf(mended) ** 3;
  const bodies = bodiesOf(mended);
  if (bodies.every(({ volume }) => Math.abs(volume) <= least)) return undefined;
  const solid = withoutSheets(mended, bodies);
  return { ...solid, ...withoutTwinBodies(solid), isGuessed: !isSurelyRight(mended) };
}

/** The surface of triangles that lie one after the other, with three corners each. */
export function weldCorners(corners: Float32Array): Surface {
  const { positions, corners: triangles } = weldTriangles([{ positions: corners }]);
  return { positions, triangles };
}

/** Whether a body is there twice, or each triangle with its back, which programs write so that both sides are seen. */
function hasRepeats(surface: Surface): boolean {
  const { length } = surface.triangles;
  return (
    withoutRepeats(surface).triangles.length * 2 <= length ||
    withoutRepeats(surface, { doBacksCount: false }).triangles.length < length
  );
}

/** A flat face far from the part got a back like any hole, but is no solid that could be cut. */
function withoutSheets(surface: Surface, bodies: readonly SurfaceBody[]): Surface {
  const thinnest = THINNEST * sizeOf(surface);
  const solids = bodies.filter((body) => {
    const area = areaOf(surface.positions, surfaceOf(body).triangles);
    return Math.abs(body.volume) > thinnest * area;
  });
  return solids.length === bodies.length ? surface : joinBodies(surface, solids);
}

/** Bodies that are there a second time, a hair beside the first, are left out. */
function withoutTwinBodies(surface: Surface): Surface | undefined {
  const bodies = bodiesOf(surface);
  const kept = withoutTwins(bodies);
  return kept.length === bodies.length ? undefined : joinBodies(surface, kept);
}

function joinBodies(surface: Surface, bodies: readonly SurfaceBody[]): Surface {
  const triangles = bodies.flatMap((body) => [...surfaceOf(body).triangles]);
  return { ...surface, triangles: Uint32Array.from(triangles) };
}
