import { k } from '../kernel/module.ts';
import { tessellate } from '../meshes/tessellation.ts';
import type { Part } from '../parts/part.ts';
import { Face } from '../topology/face.ts';
import { Vector } from '../values/vector.ts';
import type { _BendGeom } from './find-bends.ts';
import type { Region } from './regions.ts';

/**
 * By how much the material of a bend grows when it is laid flat. The layer at `neutral` from the axis keeps its length,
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

/** For the walls of holes that were drilled through a finished bend. */
function integrated(face: Face, bend: _BendGeom, neutral: number): number {
  using mesh = tessellate(face, 1e-3 * bend.thickness);
  const { vertices, triangles } = mesh;
  const pointAt = (corner: number) => {
    const at = 3 * triangles[corner]!;
    return new Vector(vertices[at]!, vertices[at + 1]!, vertices[at + 2]!);
  };
  let sum = 0;
  for (let at = 0; at < triangles.length; at += 3) {
    const [a, b, c] = [pointAt(at), pointAt(at + 1), pointAt(at + 2)];
    const [away, far] = awayFrom(bend, a.add(b).add(c).div(3));
    const area = b.sub(a).cross(c.sub(a)).div(2);
    sum += (neutral - far / 2) * away.dot(area);
  }
  return sum;
}
