import { k } from '../kernel/module.ts';
import { tessellate } from '../meshes/tessellation.ts';
import type { Part } from '../bodies/part.ts';
import { Face } from '../topology/face.ts';
import { Vector } from '../values/vector.ts';
import type { _BendGeom } from './find-bends.ts';
import type { Region } from './regions.ts';

/**
 * How much the material of a bend grows when it is laid flat. The layer at `neutral` from the axis keeps its length,
 * so material at a distance r changes by neutral / r. That adds up to an integral over the faces of the bend, of how
 * far each looks away from the axis, and so needs no flat part to compare with.
 */
export function _flatVolumeGain(
  part: Part,
  { faces }: Region,
  bend: _BendGeom,
  neutral: number,
): number {
  const items = k.brep_faces(part._brep);
  return faces
    .map((index) => new Face(part, items[index]!))
    .reduce((sum, face) => {
      const slope = slopeOf(face, bend);
      if (slope === 0) return sum;
      if (slope !== null && face.geomType === 'cylinder') {
        return sum + slope * (neutral - face.radius / 2) * face.area;
      }
      return sum + integrated(face, bend, neutral);
    }, 0);
}

/** 1 for a face that looks away from the axis all over, −1 towards it, 0 past it; else null. */
function slopeOf(face: Face, bend: _BendGeom): number | null {
  const points = [face.interiorPoint(), ...face.edges().map((edge) => edge.center())];
  const slopes = points.map((point) => face.normalAt(point).dot(awayFrom(bend, point)[0]));
  const wanted = Math.round(slopes[0]!);
  return slopes.every((slope) => Math.abs(slope - wanted) <= 1e-6) ? wanted : null;
}

function awayFrom({ origin, axis }: _BendGeom, point: Vector): [direction: Vector, far: number] {
  const offset = point.sub(origin);
  const away = offset.sub(axis.mul(offset.dot(axis)));
  return [away.normalized(), away.length];
}

/** The integral over the triangles of a face, for the walls of holes that were drilled through a finished bend. */
function integrated(face: Face, bend: _BendGeom, neutral: number): number {
  using mesh = tessellate(face, 1e-4 * bend.thickness);
  const { vertices, triangles } = mesh;
  const pointAt = (corner: number) => {
    const at = 3 * triangles[corner]!;
    return new Vector(vertices[at]!, vertices[at + 1]!, vertices[at + 2]!);
  };
  const flowAt = (point: Vector): Vector => {
    const [away, far] = awayFrom(bend, point);
    return away.mul(neutral - far / 2);
  };
  let sum = 0;
  for (let at = 0; at < triangles.length; at += 3) {
    const corners = [pointAt(at), pointAt(at + 1), pointAt(at + 2)] as const;
    for (const [a, b, c] of smallTriangles(corners, bend.thickness / 4)) {
      const flow = flowAt(a.add(b).div(2))
        .add(flowAt(b.add(c).div(2)))
        .add(flowAt(c.add(a).div(2)));
      sum += flow.dot(b.sub(a).cross(c.sub(a))) / 6;
    }
  }
  return sum;
}

type Triangle = readonly [Vector, Vector, Vector];

/** Walls are straight along the hole, so their triangles can be as long as that, whatever the tolerance. */
function smallTriangles([a, b, c]: Triangle, longest: number): readonly Triangle[] {
  const [ab, bc, ca] = [a.distanceTo(b), b.distanceTo(c), c.distanceTo(a)];
  if (Math.max(ab, bc, ca) <= longest) return [[a, b, c]];
  if (ab < bc || ab < ca) return smallTriangles(bc >= ca ? [b, c, a] : [c, a, b], longest);
  const middle = a.add(b).div(2);
  return [...smallTriangles([a, middle, c], longest), ...smallTriangles([middle, b, c], longest)];
}
