import { isEveryEdgePaired } from '../closed-mesh.ts';
import { weldTriangles } from '../weld.ts';
import { bodiesOf, lengthOf, surfaceOf, withoutTwins, type SurfaceBody } from './bodies.ts';
import { areaOf, type FilledSurface, type FillRim } from './fill-holes.ts';
import { mendSurface } from './mend-surface.ts';
import { openCornersOf } from './open-edges.ts';
import { withoutRepeats } from './repeated-faces.ts';
import { measureSurface, type Surface } from './surface.ts';

const LEAST_VOLUME = 1e-6; // of a cube as long as the body: faces without a back enclose nothing
const THIN = 1e-3; // the share of its length up to which a sheet with a back may be thick on average: scans are rough

export interface MendedTriangles extends Surface {
  /** It has faces in larger holes that somebody should look at. */
  readonly isGuessed: boolean;
}

/**
 * The triangles of a file as one closed surface, or undefined if they are that already, or too little of it. Three corners
 * for each triangle.
 */
export function mendTriangles(
  corners: Float32Array,
  fillLongRim?: FillRim,
): MendedTriangles | undefined {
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
  const filled = mendSurface(surface, fillLongRim);
  if (!filled) return undefined;
  const mended = withoutSheets(filled);
  const isSolid = (body: SurfaceBody) => Math.abs(body.volume) > LEAST_VOLUME * lengthOf(body) ** 3;
  if (!bodiesOf(mended).some(isSolid)) return undefined;
  return { ...mended, ...withoutTwinBodies(mended), isGuessed: !isSurelyRight(mended) };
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

/**
 * A sheet beside the part, such as the table below a scan, got a back like any hole, but is no solid that could be cut. Its
 * volume alone wouldn't tell: two equal blocks that touch have none together where one is inside out.
 */
function withoutSheets(filled: FilledSurface): FilledSurface {
  const { positions, triangles, fillings } = filled;
  const firstBack = triangles.length - fillings.flatMap((filling) => filling.triangles).length;
  const bodies = bodiesOf(filled);
  const solids = bodies.filter((body) => {
    const faces = surfaceOf(filled, [body]).triangles;
    const end = body.triangles.filter((first) => first < firstBack).length * 3;
    const [front, back] = [faces.subarray(0, end), faces.subarray(end)];
    const area = areaOf(positions, front);
    const isThick = Math.abs(body.volume) > THIN * lengthOf(body) * area;
    return isThick || areaOf(positions, back) < area / 2;
  });
  if (solids.length === bodies.length) return filled;
  const kept = surfaceOf(filled, solids);
  const corners = new Set(kept.triangles);
  return { ...kept, fillings: fillings.filter(({ rim }) => corners.has(rim[0]!)) };
}

const SURELY_FLAT = 0.02; // of the surface: what is larger may be open on purpose

/** Whether the surface lacked so little that nobody needs to look at what closes it. */
function isSurelyRight({ positions, triangles, fillings }: FilledSurface): boolean {
  if (fillings.every(({ rim }) => rim.length === 3)) return true;
  const added = fillings.flatMap((filling) => filling.triangles);
  return areaOf(positions, added) <= SURELY_FLAT * measureSurface({ positions, triangles }).area;
}

/** Bodies that are there a second time, a hair beside the first, are left out. */
function withoutTwinBodies(surface: Surface): Surface | undefined {
  const bodies = bodiesOf(surface);
  const kept = withoutTwins(bodies);
  return kept.length === bodies.length ? undefined : surfaceOf(surface, kept);
}
