import { readDxfEntities } from '@zorlen/openscad/dxf';
import type { Modeling, Outline, Path } from './modeling.ts';

const SIDES = 96; // of a circle: one of 24 mm is 0.01 mm narrower between its sides

/** Faces and meshes, which only the library's reader knows. */
const solids = /^[ \t]*(?:3DFACE|MESH)[ \t]*\r?$|^[ \t]*AcDbPoly(?:gon|Face)Mesh/m;

/**
 * The lines of a drawing, of the types that the library's reader gives: it joins polylines with each other, places no blocks,
 * and leaves out splines and parts of ellipses. Nothing for a file with solids.
 */
export function dxfShapes(
  { geometries: { geom2, path2 } }: Modeling,
  text: string,
): (Outline | Path)[] | undefined {
  if (solids.test(text)) return undefined;
  const entities = readDxfEntities(new TextEncoder().encode(text), () => SIDES);
  return entities.flatMap(({ type, paths }) =>
    paths.flatMap((path) => {
      if (path.length < 2) return [];
      const [[x, y], [u, v]] = [path[0]!, path.at(-1)!];
      const closed = path.length > 2 && Math.hypot(u - x, v - y) < 1e-6;
      const points = closed ? path.slice(0, -1) : path;
      const isRound = closed && (type === 'CIRCLE' || type === 'ELLIPSE');
      return isRound ? geom2.fromPoints(points) : path2.fromPoints({ closed }, points);
    }),
  );
}
