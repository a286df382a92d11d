import { readDxfEntities } from '@zorlen/openscad/dxf';
import type { Modeling, Outline, Path } from './modeling.ts';

const MEETING = 1e-3; // ends that are nearer meet: programs write whole ellipses as 0 to 6.283185

/** Faces and meshes, which only the library's reader knows. */
const solids = /^[ \t]*(?:3DFACE|MESH)[ \t]*\r?$/m;

/**
 * The lines of a drawing, of the types that the library's reader gives: it joins polylines with each other, places no blocks,
 * and leaves out splines and parts of ellipses. Nothing for a file that needs that reader.
 */
export function dxfShapes(
  { geometries: { geom2, path2 }, maths }: Modeling,
  file: Uint8Array,
): (Outline | Path)[] | undefined {
  if (solids.test(new TextDecoder('latin1').decode(file))) return undefined;
  return readDxfEntities(file, sidesOf).flatMap(({ type, color, paths }) =>
    paths.flatMap((path) => {
      const [[x, y], [u, v]] = [path[0]!, path.at(-1)!];
      const closed = path.length > 2 && Math.hypot(u - x, v - y) < MEETING;
      const points = closed ? path.slice(0, -1) : path;
      const isRound = closed && (type === 'CIRCLE' || type === 'ELLIPSE');
      if (!isRound) return path2.fromPoints({ closed }, points);
      // What is seen from behind runs clockwise, and solids of that are inside out.
      const corners = maths.utils.area(points) < 0 ? points.toReversed() : points;
      return { ...geom2.fromPoints(corners), ...(color !== undefined && { color: rgba(color) }) };
    }),
  );
}

/**
 * Circles up to 36 mm are within 0.01 mm. Small ones have 48 sides nevertheless, since models enlarge drawings in inches, and
 * drawings their blocks. A multiple of four keeps a hole as wide as it was drawn.
 */
function sidesOf(radius: number): number {
  return Math.min(96, Math.max(48, 4 * Math.ceil(5.6 * Math.sqrt(radius))));
}

function rgba(color: number): [number, number, number, number] {
  return [(color >> 16) / 255, ((color >> 8) & 255) / 255, (color & 255) / 255, 1];
}
