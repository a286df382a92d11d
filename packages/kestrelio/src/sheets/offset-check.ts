/*
 * Judges an offset sheet by measuring from sample points on its faces back to the sheet it came
 * from. _sheetOffsetProblem returns the first fault as a phrase that callers build into their own
 * message, or null. Bounding boxes of the source faces are computed once and let nearestFace skip
 * most exact distance measurements when there are many faces.
 */
import { ext, k } from '../kernel/module.ts';
import type { Face } from '../topology/face.ts';
import { BoundBox } from '../values/box.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import { Vector, _vec } from '../values/vector.ts';
import type { Shell } from '../bodies/shell.ts';

/**
 * What is wrong with a sheet as the offset of another by a distance, or null. Nothing may lie nearer than the distance,
 * or on the other side, and every face must come that near somewhere.
 */
export function _sheetOffsetProblem(sheet: Shell, result: Shell, by: number): string | null {
  const faces = result.faces();
  if (faces.length === 0) return 'no faces';
  const wanted = Math.abs(by);
  // Grows with the sheet or the distance, whichever is larger, and is never below 1e-6.
  const tolerance = 1e-6 * Math.max(sheet._extent(), wanted, 1);
  const sources = sheet.faces().map((face) => ({ face, box: boxOf(face) }));
  for (const face of faces) {
    let nearest = Infinity;
    for (const sample of _faceSamples(face)) {
      const [source, distance] = nearestFace(sources, sample);
      nearest = Math.min(nearest, distance);
      if (distance < wanted - tolerance) {
        return `a face ${_formatG(distance)} from the sheet, nearer than ${_formatG(wanted)}, at ${_fmtPoint(sample)}`;
      }
      const foot = _vec(k.face_closest_point(source._f, sample.toArray())[0]);
      // The dot product is the signed height over the source face. With `by` = -2, a sample 2
      // below gives -2 * -2 = 4 and passes, while one 2 above gives -4 and is refused.
      if (sample.sub(foot).dot(source.normalAt(foot)) * by < 0) {
        return `a face on the other side of the sheet, at ${_fmtPoint(sample)}`;
      }
    }
    // Faces extended to meet at a sharp corner have points farther away than the distance, so a
    // single sample that comes near enough will do.
    if (nearest >= wanted + tolerance) {
      return `a face that lies nowhere at ${_formatG(wanted)} from the sheet (it comes no nearer than ${_formatG(nearest)})`;
    }
  }
  return null;
}

/** Some points on a face: one well inside, and up to four more. */
export function _faceSamples(face: Face): Vector[] {
  const samples = [face.interiorPoint()];
  const [u0, u1, v0, v1] = face._domain();
  try {
    for (const a of [0.25, 0.75]) {
      for (const b of [0.25, 0.75]) {
        const [u, v] = [u0 + a * (u1 - u0), v0 + b * (v1 - v0)];
        // The quarter points of the parameter range can fall into a hole or outside the trimmed
        // border, where they say nothing about the face.
        if (k.face_classify_uv(face._f, u, v) === 'inside') {
          samples.push(_vec(ext.face_point_at_uv(face._f, u, v)));
        }
      }
    }
  } catch (error) {
    if (error instanceof TypeError) throw error; // fewer samples are no failure
  }
  return samples;
}

interface Source {
  readonly face: Face;
  readonly box: BoundBox;
}

/**
 * Needs at least one source. Faces are tried in the order of their box distances, and on a tie the
 * one tried first stays.
 */
function nearestFace(sources: readonly Source[], point: Vector): readonly [Face, number] {
  const nearestFirst = sources
    .map(({ face, box }) => ({ face, least: distanceToBox(box, point) }))
    .toSorted((one, other) => one.least - other.least);
  let best: readonly [Face, number] = [nearestFirst[0]!.face, Infinity];
  for (const { face, least } of nearestFirst) {
    // A face is never nearer than its box. Once the best distance is 3 and the next box is 4 away,
    // neither it nor any later one can win.
    if (least > best[1]) break;
    const distance = face.distanceTo(point);
    if (distance < best[1]) best = [face, distance];
  }
  return best;
}

function boxOf(face: Face): BoundBox {
  const box = k.face_bounding_box(face._f, false);
  return new BoundBox(box.slice(0, 3), box.slice(3));
}

/**
 * Along an axis with a range of 0 to 10, a point at 13 is 3 beyond and one at 7 is 0 beyond.
 * Overshoots of 3 and 4 along two axes make a distance of 5.
 */
function distanceToBox({ min, max }: BoundBox, { x, y, z }: Vector): number {
  const beyond = (at: number, low: number, high: number) => Math.max(low - at, at - high, 0);
  return Math.hypot(beyond(x, min.x, max.x), beyond(y, min.y, max.y), beyond(z, min.z, max.z));
}
