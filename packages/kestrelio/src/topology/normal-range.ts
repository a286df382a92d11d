import { k } from '../kernel/module.ts';
import { type Vector, _vec } from '../values/vector.ts';
import type { Face } from './face.ts';

type UV = readonly [u: number, v: number];

const GRID = 16; // places along u and along v
const ALONG_EDGE = 16; // places along each edge

/**
 * The lowest and the highest cosine between a face's outward normal and a unit direction. Normals are
 * read all over the face and along its edges, and from the lowest and the highest on to where they
 * are extreme.
 */
export function _normalRange(face: Face, direction: Vector): [lowest: number, highest: number] {
  if (face.geomType === 'plane') {
    const cosine = clampCosine(face.normalAt().dot(direction));
    return [cosine, cosine];
  }
  const cosineAt = ([u, v]: UV) =>
    clampCosine(_vec(k.face_outward_normal_at_uv(face._f, u, v)).dot(direction));
  const places = [...insideOf(face), ...alongEdgesOf(face)];
  const cosines = places.map(cosineAt);
  const refined = [1, -1].map((sign) => {
    const signed = cosines.map((cosine) => cosine * sign);
    const least = Math.min(...signed);
    const start = places[signed.indexOf(least)]!;
    return sign * descend(face, start, (place) => sign * cosineAt(place));
  });
  return refined as [number, number];
}

function insideOf(face: Face): UV[] {
  const [u0, u1, v0, v1] = face._domain();
  const steps = Array.from({ length: GRID }, (_, at) => (at + 0.5) / GRID);
  const places = steps.flatMap((u) =>
    steps.map((v): UV => [u0 + (u1 - u0) * u, v0 + (v1 - v0) * v]),
  );
  return [...places.filter((place) => isOn(face, place)), face._uv(face.interiorPoint())];
}

function alongEdgesOf(face: Face): UV[] {
  return face
    .edges()
    .flatMap((edge) =>
      Array.from({ length: ALONG_EDGE + 1 }, (_, at) => face._uv(edge.pointAt(at / ALONG_EDGE))),
    );
}

const isOn = (face: Face, [u, v]: UV) => k.face_classify_uv(face._f, u, v) !== 'outside';

/** Walks from a place to where `valueAt` is least nearby, in steps that halve, within the face. */
function descend(face: Face, start: UV, valueAt: (place: UV) => number): number {
  const [u0, u1, v0, v1] = face._domain();
  let place = start;
  let value = valueAt(start);
  let [stepU, stepV] = [(u1 - u0) / GRID, (v1 - v0) / GRID];
  for (let halvings = 0; halvings < 24;) {
    const next = [
      [stepU, 0],
      [-stepU, 0],
      [0, stepV],
      [0, -stepV],
    ]
      .map(([du, dv]): UV => [place[0] + du!, place[1] + dv!])
      .filter((one) => one[0] >= u0 && one[0] <= u1 && one[1] >= v0 && one[1] <= v1)
      .filter((one) => isOn(face, one))
      .map((one) => ({ place: one, value: valueAt(one) }))
      .toSorted((one, other) => one.value - other.value)[0];
    if (next && next.value < value) {
      ({ place, value } = next);
    } else {
      stepU /= 2;
      stepV /= 2;
      halvings += 1;
    }
  }
  return value;
}

const clampCosine = (value: number) => Math.min(Math.max(value, -1), 1);
