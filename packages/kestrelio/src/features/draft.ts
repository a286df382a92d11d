/*
 * Turns selected faces of a part by an angle about a neutral plane, as moulded walls need it.
 * `draft` checks its input, rebinds the selection to the part and hands over to `_withCavities`,
 * which calls `drafted` on the part as it is or, if it has cavities, on the separate solids that
 * have selected faces. `drafted` asks the kernel and then tests the answer in several steps, so
 * that a malformed body ends as a `ModelingError` with advice instead of a result.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { _flattenFaces, type FaceSelection } from '../bodies/selection.ts';
import { Face } from '../topology/face.ts';
import { _asPlane } from '../topology/as-plane.ts';
import type { Shape } from '../topology/shape.ts';
import type { Location } from '../values/location.ts';
import type { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';
import { _withCavities } from './face-cavities.ts';
import { _excessGap, _requireDirection, _TANGENCY } from './face-edits.ts';
import { _faceText } from './face-texts.ts';

declare module '../bodies/part.ts' {
  interface Part {
    /**
     * The part with faces turned by degrees where they cross a plane. Above the plane, on the side of its normal, they
     * lean inward, and below it outward; with a negative angle it is the other way round.
     */
    draft(faces: FaceSelection, angle: number, neutralPlane: Plane | Location | Shape): Part;
  }
}

attachMethods(Part, {
  draft(faces, angle, neutralPlane) {
    return draft(this, faces, angle, neutralPlane);
  },
});

export function draft(
  part: Part,
  faces: FaceSelection,
  angle: number,
  neutralPlane: Plane | Location | Shape,
): Part {
  requireAngle(angle);
  const plane = _asPlane(neutralPlane);
  part._requireValid('draft');
  if (_flattenFaces(faces).length === 0) throw new RangeError('draft: no faces selected');
  const selection = part._ownFaces(faces).map((item) => new Face(part, item));
  // The solid that fills a cavity has its material where the part has none, so its faces look the
  // other way and the angle changes sign. With 5 degrees, a cavity wall is drafted by -5 on the
  // filling solid, which widens the cavity above the plane.
  return scope(() =>
    _withCavities(part, 'draft', 'drafted', selection, (body, own, inside) =>
      drafted(body, own, inside ? -angle : angle, plane),
    ),
  );
}

function requireAngle(angle: unknown): void {
  if (typeof angle !== 'number' || Number.isNaN(angle)) {
    throw new TypeError('draft: the angle must be a number of degrees');
  }
  // Infinite angles fail this comparison too; NaN has been turned away above.
  if (!(Math.abs(angle) < 90)) {
    throw new RangeError(`draft: the angle must be between -90 and 90 degrees (got ${angle})`);
  }
  if (angle === 0) throw new RangeError('draft: the angle is 0; nothing to do');
}

function drafted(part: Part, faces: readonly Face[], angle: number, plane: Plane): Part {
  const answer = kernelCall('draft', () =>
    ext.draft_faces(
      part._brep,
      faces.map(({ _f }) => _f),
      plane.origin.toArray(),
      plane.zDir.toArray(),
      (angle * Math.PI) / 180,
      _TANGENCY,
    ),
  );
  const { brep, error, face: place, other } = answer;
  // On failure the kernel gives an error code and the position of the face at fault in `faces`,
  // sometimes with a neighbour. Either may be absent, and `refusal` then picks a sentence that
  // fits the code.
  if (brep === null) {
    const [face, neighbour] = [faces[place] ?? null, other && new Face(part, other)].map(_faceText);
    throw new ModelingError(`draft: ${refusal(error!, face!, neighbour!)}`);
  }
  const result = part._like(brep);
  result._h.imported = part._h.imported;
  // A body alone does not prove success. The gap at the edges, the number of faces and the state
  // of the solid are tested in turn, and each has its own advice for the caller.
  const gap = _excessGap(answer);
  if (gap !== null) {
    throw new ModelingError(
      `draft: the kernel returned a part whose edges leave its faces (by up to ${_formatG(gap, 2)}); a face that meets a drafted face may have to be drafted too, or the angle is too large`,
    );
  }
  // A draft tilts faces but must neither add nor remove one, so a different count means that the
  // faces now meet in another way.
  if (k.brep_face_count(brep) !== k.brep_face_count(part._brep)) {
    throw new ModelingError(
      'draft: at this angle the drafted faces change which faces of the part meet (a face vanishes or a drafted face runs into another one); use a smaller angle',
    );
  }
  const problem = result._solidProblem();
  if (problem !== null) {
    throw new ModelingError(
      `draft: the kernel returned a body that is ${problem}; use a smaller angle`,
    );
  }
  // The direction is tested only if all drafted faces lie on one and the same side of the plane.
  // Above it, an angle of 5 leans inward and gives false; below it, -1 * 5 < 0 gives true, for a
  // part that grows. With faces on both sides, or one that crosses the plane (0), the change may
  // go either way.
  const [side, ...others] = new Set(faces.map((face) => sideOf(face, plane)));
  if (side && others.length === 0) _requireDirection(part, result, 'draft', side * angle < 0);
  return result;
}

/**
 * The codes 'void', 'kernel' and 'open' concern the part as a whole and use neither text. An
 * unlisted code still reaches the user through the default case.
 */
function refusal(error: string, face: string, other: string): string {
  switch (error) {
    case 'void':
      return 'the part has a body inside a cavity; draft the parts one by one (part.solids()) and combine them afterwards';
    case 'tangent':
      return `the ${other} meets the drafted ${face} tangentially, so it must be drafted with it; add it to the faces, or draft the part before rounding it`;
    case 'conflict':
      return `the ${other} and the ${face} meet tangentially, and would come apart at this angle; draft the part before rounding it`;
    case 'alone':
      return `the ${face} meets no other face, so that it cannot be drafted`;
    case 'flat':
      return `the ${face} is parallel to the neutral plane, or would be, and never crosses it; leave it out, or use a smaller angle`;
    case 'unsupported':
      return `the ${face} cannot be drafted: planes can, and round and curved walls that stand square on the neutral plane; build it with a taper instead (extrude with taper)`;
    case 'collapse':
      return `the ${face} would fold over itself; use a smaller angle`;
    case 'kernel':
      return 'the kernel could not rebuild the part around the drafted faces; a face that meets a drafted face may have to be drafted too, or the angle is too large';
    case 'open':
      return 'the drafted faces do not close the part again (a face vanishes, or drafted faces run into each other); use a smaller angle';
    default:
      return `the ${face} could not be prepared (${error})`;
  }
}

/** 1 for a face above the plane, −1 for one below it, 0 for one that crosses it. */
function sideOf(face: Face, plane: Plane): number {
  const { min, max, diagonal } = face.bbox();
  // Signed heights of the eight corners of the bounding box over the plane. They enclose the
  // heights of the face itself, but for a tilted plane the box may cross it where the face does
  // not, and the answer is then 0.
  const heights = [min.x, max.x].flatMap((x) =>
    [min.y, max.y].flatMap((y) => [min.z, max.z].map((z) => plane.distanceTo([x, y, z]))),
  );
  // Lets a face that starts on the plane count as lying on one side: with a diagonal of 20 its
  // corners may be 2e-8 beyond it.
  const tolerance = 1e-9 * Math.max(1, diagonal);
  if (Math.min(...heights) >= -tolerance) return 1;
  return Math.max(...heights) <= tolerance ? -1 : 0;
}
