import type { KernelFace } from '@zorlen/nurbs-kernel';
import { _orElse } from '../kernel/fallback.ts';
import { k } from '../kernel/module.ts';
import { Face } from '../topology/face.ts';
import type { Vector } from '../values/vector.ts';
import type { Part } from '../bodies/part.ts';
import '../bodies/classify.ts';

/**
 * What is wrong with the walls of a part that was hollowed inward, in words that follow "a body", or null. The
 * kernel may leave a part solid, or a hole in place of a wall, and its volume doesn't tell.
 */
export function _wallProblem(
  part: Part,
  shell: Part,
  openings: readonly KernelFace[],
  thickness: number,
): string | null {
  const closed = k
    .brep_faces(part._brep)
    .filter((face) => !openings.includes(face))
    .map((face) => new Face(part, face));
  const near = 1e-3 * thickness;
  const within = (body: Part, points: readonly Vector[]) => {
    const places = body._classify(
      points.map((point) => point.toArray()),
      near,
    );
    return points.filter((_, at) => places[at]![0] === 'inside');
  };
  const behind = within(
    part,
    closed.flatMap((face) => placesBehind(face, thickness / 2)),
  );
  if (within(shell, behind).length < behind.length) return 'without a wall in one place';
  const isDeep = (point: Vector) =>
    closed.every(({ _f }) => k.face_closest_point(_f, point.toArray())[2] > DEEP * thickness);
  return within(shell, placesAround(part)).some(isDeep)
    ? 'that is solid where it should be hollow'
    : null;
}

const DEEP = 3; // walls reach farther than their thickness where faces meet in inner corners

/** Places at a depth below a face, spread over it. */
function placesBehind(face: Face, depth: number): Vector[] {
  const [[u0, v0], [u1, v1]] = k.face_uv_domain(face._f);
  const shares = [0.2, 0.5, 0.8];
  const points = shares.flatMap((along) =>
    shares.flatMap((across) => {
      const [u, v] = [u0 + along * (u1 - u0), v0 + across * (v1 - v0)];
      const isOnFace = _orElse(false, () => k.face_classify_uv(face._f, u, v) === 'inside');
      return isOnFace ? [k.face_point_at_uv(face._f, u, v)] : [];
    }),
  );
  return points.flatMap((point) =>
    _orElse([], () => {
      const normal = face.normalAt(point);
      return [normal.mul(-depth).add(point)];
    }),
  );
}

const COUNT = 60;
/** Multiples of these shares fill a box evenly. */
const STEPS = [0.819_172_5, 0.671_043_6, 0.549_700_5] as const;

function placesAround(part: Part): Vector[] {
  const { min, size } = part.bbox();
  return Array.from({ length: COUNT }, (_, at) => {
    const [x, y, z] = STEPS.map((step) => (0.5 + step * at) % 1) as [number, number, number];
    return min.add([x * size.x, y * size.y, z * size.z]);
  });
}
