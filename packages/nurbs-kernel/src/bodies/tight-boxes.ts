/*
 * Finds least boxes by starting from the box of the rims and adding places inside faces that reach
 * beyond it. A face is sampled only in directions where its bulge passes that box. The farthest
 * sample in such a direction then climbs the surface, and the place it reaches counts if it is
 * still on the face. Boxes of whole bodies are remembered, those of single faces are computed
 * anew.
 */
import { boxOfPoints, type Box } from '../curves/box.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { Surface } from '../surfaces/data.ts';
import { evaluateSurface } from '../surfaces/evaluate.ts';
import { dot, type Vector } from '../vectors.ts';
import { boxOfRim, boxOfRims, bulgeOf, directions, joinBoxes } from './boxes.ts';
import type { BodyData, FaceData } from './data.ts';
import { regionOf, type UV } from './uv-region.ts';

const known = new WeakMap<BodyData, Box>();

/** The least box around a body. */
export function tightBoxOfBody(data: BodyData): Box {
  // Kept for as long as the data itself lives. A body whose data changed in place would still get
  // its old box.
  return known.getOrInsertComputed(data, () => {
    const rims = boxOfRims(data);
    // Faces are measured against the rims of the whole body, so one that bulges less than the
    // others reach needs no samples.
    return joinBoxes([rims, ...data.faces.map((face) => boxOfFarPlaces(face, rims))]);
  });
}

/** The least box around one of its faces. */
export function tightBoxOfFace(data: BodyData, index: number): Box {
  const face = data.faces[index]!;
  const rim = boxOfRim(data, face);
  return joinBoxes([rim, boxOfFarPlaces(face, rim)]);
}

/** Places inside the face that lie farther out than the given box. */
function boxOfFarPlaces(face: FaceData, box: Box): Box {
  const bulge = bulgeOf(face);
  const open = directions.filter(
    (direction) => reachOf(bulge, direction) > reachOf(box, direction),
  );
  if (open.length === 0) return boxOfPoints([]);
  const samples = samplesOf(face);
  return boxOfPoints(open.flatMap((direction) => farthestPlace(face, direction, samples)));
}

const reachOf = (points: readonly Vector[], direction: Vector): number =>
  Math.max(...points.map((point) => dot(point, direction)));

interface Sample {
  readonly at: UV;
  readonly point: Vector;
}

const SAMPLES = 8; // along u and along v, at least

/** Places spread over the inside of a face. */
function samplesOf(face: FaceData): Sample[] {
  const { surface } = face;
  const { box, classify } = regionOf(face);
  const [us, vs] = (['u', 'v'] as const).map((axis) => {
    const breaks = surfaceBreaks(surface, axis, box[axis]);
    // The steps are shared out among the spans between breaks and rounded up: 4 breaks make 3
    // spans of 3 steps, so 9 in all. Taking the middle of each step keeps samples off the breaks.
    const steps = Math.ceil(SAMPLES / (breaks.length - 1));
    return breaks
      .slice(1)
      .flatMap((to, span) =>
        Array.from(
          { length: steps },
          (_, step) => breaks[span]! + ((step + 0.5) / steps) * (to - breaks[span]!),
        ),
      );
  });
  return us!.flatMap((u) =>
    vs!.flatMap((v) =>
      classify(u, v) === 'outside'
        ? []
        : [{ at: [u, v] as const, point: evaluateSurface(surface, u, v, 1).point }],
    ),
  );
}

/** The sample that lies farthest, and where it gets to by climbing, if that is still on the face. */
function farthestPlace(face: FaceData, direction: Vector, samples: readonly Sample[]): Vector[] {
  const [best] = samples.toSorted((a, b) => dot(b.point, direction) - dot(a.point, direction));
  // A face too narrow for the grid to hit has no samples and adds nothing.
  if (!best) return [];
  const top = climb(face.surface, direction, best);
  // Climbing knows only the surface, not the borders of the face, so its result may lie outside.
  const isOnFace = regionOf(face).classify(...top.at) !== 'outside';
  return isOnFace ? [best.point, top.point] : [best.point];
}

/** Newton's method for the farthest place along a direction, in steps that always gain something. */
function climb(surface: Surface, direction: Vector, start: Sample): Sample {
  let best = start;
  for (let round = 0; round < 30; round += 1) {
    const [u, v] = best.at;
    const here = evaluateSurface(surface, u, v, 2);
    const [gu, gv] = [dot(here.u, direction), dot(here.v, direction)];
    const [uu, uv, vv] = [here.uu, here.uv, here.vv].map((second) => dot(second, direction));
    const determinant = uu! * vv! - uv! * uv!;
    // Curving down in every direction, which is when Newton's step leads towards a top. Elsewhere
    // it could lead to a saddle or a bottom, so the step follows the slope instead.
    const isHill = uu! + vv! < 0 && determinant > 0;
    // For a height of 1 − u² − v² at u = 0.5, v = 0, the slope is −1 and both second derivatives
    // are −2, so du = −2 / 4 = −0.5, right onto the top. In the other case, `|| 1` avoids dividing
    // by zero where a derivative vanishes, as at a pole.
    let [du, dv] = isHill
      ? [(uv! * gv - vv! * gu) / determinant, (uv! * gu - uu! * gv) / determinant]
      : [gu / (dot(here.u, here.u) || 1), gv / (dot(here.v, here.v) || 1)];
    const height = dot(best.point, direction);
    let next: Sample | undefined;
    // Tries the full step, then halves it, down to 1/512. Only a strict gain counts, so the climb
    // ends at a top, where no step gains any more.
    for (let halvings = 0; halvings < 10 && !next; halvings += 1) {
      const { point } = evaluateSurface(surface, u + du, v + dv, 1);
      if (dot(point, direction) > height) next = { at: [u + du, v + dv], point };
      du /= 2;
      dv /= 2;
    }
    if (!next) return best;
    best = next;
  }
  return best;
}
