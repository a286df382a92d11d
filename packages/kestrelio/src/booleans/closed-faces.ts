import { _orElse } from '../kernel/fallback.ts';
import { ext, k } from '../kernel/module.ts';
import type { Part } from '../bodies/part.ts';
import '../bodies/classify.ts';

const { UNION, DIFFERENCE } = k.BooleanOp;

const MAX_PLACES = 400; // of all operands; they take a hundredth of the time that rings take to be combined

const SLIVER = 0.01; // of an operand's size

type Point = readonly [number, number, number];

/**
 * Whether places on the balls and rings of the operands are elsewhere in a Boolean's result than they have to be. Two rings
 * may cross in several places, of which the kernel sometimes finds one. Such faces have hardly any corners to tell it by.
 */
export function _misplacesRounds(
  result: Part,
  part: Part,
  tools: readonly Part[],
  op: number,
): boolean {
  const operands = [part, ...tools];
  const places = operands.flatMap((owner) =>
    placesOnClosedFaces(owner, MAX_PLACES / operands.length).map((point) => ({ owner, point })),
  );
  if (places.length === 0) return false;
  const points = places.map(({ point }) => point);
  // Where surfaces all but touch, the kernel may be off by a sliver, which is no reason to refuse a result.
  const found = operands.map((operand) => operand._classify(points, SLIVER * operand._extent()));
  const near = Math.max(1e-4 * Math.max(...operands.map((one) => one._extent())), 1e-5);
  const isOn = (place: string) => place !== 'inside' && place !== 'outside';
  return result._classify(points, near).some(([place], at) => {
    // Each other operand leaves one side of its surface as it is, and covers or takes away what is on the other.
    const sides = operands.flatMap((other, index) => {
      if (other === places[at]!.owner) return [];
      const [side] = found[index]![at]!;
      if (isOn(side)) return 'unknown';
      const isLeft = op === UNION || (op === DIFFERENCE && other !== part) ? 'outside' : 'inside';
      return side === isLeft ? 'left' : 'changed';
    });
    if (sides.includes('changed')) return place !== (op === UNION ? 'inside' : 'outside');
    return !sides.includes('unknown') && !isOn(place);
  });
}

/** Places spread over the faces that close in themselves in both directions. */
function placesOnClosedFaces(part: Part, most: number): Point[] {
  const closed = k
    .brep_faces(part._brep)
    .filter((face) => ['sphere', 'torus'].includes(ext.surface_data(k.face_surface(face)).kind));
  const rows = Math.floor(Math.sqrt(most / closed.length / 2));
  return closed.flatMap((face) => {
    const [[u0, v0], [u1, v1]] = k.face_uv_domain(face);
    return Array.from({ length: 2 * rows * rows }, (_, at): Point[] => {
      const u = u0 + ((Math.floor(at / rows) + 0.5) / (2 * rows)) * (u1 - u0);
      const v = v0 + (((at % rows) + 0.5) / rows) * (v1 - v0);
      const isOnFace = _orElse(false, () => k.face_classify_uv(face, u, v) === 'inside');
      return isOnFace ? [k.face_point_at_uv(face, u, v)] : [];
    }).flat();
  });
}
