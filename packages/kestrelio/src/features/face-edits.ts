/*
 * Moves or offsets chosen faces of a part while the faces around them are extended or trimmed to
 * meet them. Both entry points check the part and the selection first, answer a change of nothing
 * with a copy, and otherwise run inside a scope, where _withCavities hands bodies to a callback
 * that calls _edit. _edit asks the kernel for the change and turns a refusal into a message. A
 * shape that does come back is tested for gaps, face count, solidity and, where it is known, the
 * direction of its volume before it is returned.
 */
import type { FaceEditRecord } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import type { FaceSelection } from '../bodies/selection.ts';
import { Face } from '../topology/face.ts';
import { _finite } from '../values/checks.ts';
import { Location } from '../values/location.ts';
import { determinantOf } from '../values/matrices.ts';
import { _formatG } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { _withCavities } from './face-cavities.ts';
import { _faceText } from './face-texts.ts';

declare module '../bodies/part.ts' {
  interface Part {
    /** The part with faces shifted or turned, and the faces around them extended or cut back. */
    moveFaces(faces: FaceSelection, by: Location | PointLike): Part;
    /** The part with faces pushed out along their normals, or in by a negative distance. */
    offsetFaces(faces: FaceSelection, distance: number): Part;
  }
}

attachMethods(Part, {
  moveFaces(faces, by) {
    return moveFaces(this, faces, by);
  },
  offsetFaces(faces, distance) {
    return offsetFaces(this, faces, distance);
  },
});

export function moveFaces(part: Part, faces: FaceSelection, by: Location | PointLike): Part {
  const matrix = _moveMatrix(by);
  // The selection is checked before the test for an identity, so an empty one raises an error even
  // where the move is zero.
  const selection = selected(part, faces, 'moveFaces');
  // Entries are compared exactly: a shift of [0, 0, 0] skips the kernel, while [0, 0, 1e-12] is
  // still sent as an edit.
  if (matrix.every((entry, at) => entry === IDENTITY[at])) return copyOf(part);
  // A move can add or remove material, so null is passed as the direction and _edit skips its
  // volume test.
  return scope(() =>
    _withCavities(part, 'moveFaces', 'moved', selection, (body, own) =>
      _edit(body, 'moveFaces', 'moved', own, { matrices: [matrix], grow: false }, null),
    ),
  );
}

export function offsetFaces(part: Part, faces: FaceSelection, distance: number): Part {
  _finite('offsetFaces', { distance });
  const selection = selected(part, faces, 'offsetFaces');
  if (distance === 0) return copyOf(part);
  return scope(() =>
    _withCavities(part, 'offsetFaces', 'offset', selection, (body, own, inside) => {
      // A body flagged as inside takes the opposite sign: distance 2 becomes -2, and _edit then
      // expects its volume to fall. Where the body stands for a cavity, shrinking it is what makes
      // the part grow there.
      const by = inside ? -distance : distance;
      return _edit(body, 'offsetFaces', 'offset', own, { distances: [by], grow: true }, by > 0);
    }),
  );
}

/**
 * Symmetric, so it reads the same by rows or by columns. Its first twelve entries also serve as
 * the three leading columns of a plain shift.
 */
const IDENTITY = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

function copyOf(part: Part): Part {
  const copy = part._like(part._copyBrep());
  // Set by hand, as in _edit, so that a change of nothing treats the mark like a real one.
  copy._h.imported = part._h.imported;
  return copy;
}

function selected(part: Part, faces: FaceSelection, what: string): Face[] {
  part._requireValid(what);
  const own = part._ownFaces(faces).map((item) => new Face(part, item));
  // Callers can count on at least one face, so the kernel is not asked for an edit of none.
  if (own.length > 0) return own;
  throw new RangeError(`${what}: no faces selected`);
}

/** A move as the kernel takes it: 16 numbers, column by column. */
export function _moveMatrix(by: unknown): readonly number[] {
  if (by instanceof Location) {
    const rows = by._m;
    // The rows start at 0, 4 and 8. Each must have length 1 and stand at right angles to the
    // others, within 1e-9: a scale by 2 gives 4 for a row with itself and is refused.
    const isOrthonormal = [0, 4, 8].every((one) =>
      [0, 4, 8].every((other) => {
        const product = [0, 1, 2].reduce((sum, at) => sum + rows[one + at]! * rows[other + at]!, 0);
        return Math.abs(product - (one === other ? 1 : 0)) <= 1e-9;
      }),
    );
    // A mirror has orthonormal rows too, so only the sign of the determinant tells it from a
    // rotation.
    if (!(rows.every(Number.isFinite) && isOrthonormal && determinantOf(rows) > 0)) {
      throw new RangeError(
        'moveFaces: the location must be a rotation and a translation (no scale, no mirror)',
      );
    }
    // Turns rows into columns: entries 12, 13 and 14 read rows[3], rows[7] and rows[11], which
    // puts the translation in the last column.
    return Array.from({ length: 16 }, (_, at) => rows[(at % 4) * 4 + Math.floor(at / 4)]!);
  }
  if (!(by instanceof Vector || Array.isArray(by) || ArrayBuffer.isView(by))) {
    const kind = by === null ? 'null' : typeof by;
    throw new TypeError(`moveFaces: by must be a Location or a vector, not ${kind}`);
  }
  const shift = _vec(by as PointLike).toArray();
  if (!shift.every(Number.isFinite)) throw new RangeError('moveFaces: the vector must be finite');
  // For [1, 2, 3] the last column becomes 1, 2, 3, 1.
  return [...IDENTITY.slice(0, 12), ...shift, 1];
}

/** What is done to the faces: one matrix or distance for all, or one for each. */
export interface FaceChange {
  readonly matrices?: readonly (readonly number[])[];
  readonly distances?: readonly number[];
  /** Whether rounds between the faces go along. */
  readonly grow: boolean;
}

/** Degrees between the normals of faces that run smoothly into each other. */
export const _TANGENCY = 1;

/**
 * The kernel's face edit with the tests of its result. `grows` tells whether the volume must go up or down, where that is
 * known. `fix` is the advice for faces that would come apart.
 */
export function _edit(
  part: Part,
  what: string,
  verb: string,
  faces: readonly Face[],
  { matrices, distances, grow }: FaceChange,
  grows: boolean | null,
  fix: string | null = null,
): Part {
  // The order matters: the kernel's answer names a face by its place in this list, and refusal
  // looks that place up in faces.
  const items = faces.map(({ _f }) => _f);
  const answer = kernelCall(what, () =>
    ext.edit_faces(part._brep, items, matrices ?? null, distances ?? null, grow, _TANGENCY),
  );
  const { brep } = answer;
  if (brep === null) throw new ModelingError(refusal(part, what, verb, faces, answer, fix));
  const result = part._like(brep);
  result._h.imported = part._h.imported;
  const gap = _excessGap(answer);
  if (gap !== null) {
    throw new ModelingError(
      `${what}: the kernel returned a part whose edges leave its faces (by up to ${_formatG(gap, 2)}); a face around the ${verb} ones may not reach them, or the change is too large`,
    );
  }
  // Extending and trimming must keep the number of faces: a box that comes back with 5 faces
  // instead of 6 is refused even if it is a proper solid.
  if (k.brep_face_count(brep) !== k.brep_face_count(part._brep)) {
    throw new ModelingError(
      `${what}: the ${verb} faces change which faces of the part meet (a face vanishes, or ${verb} faces run into other faces); use a smaller change, or a Boolean`,
    );
  }
  const problem = result._solidProblem();
  if (problem !== null) {
    throw new ModelingError(
      `${what}: the kernel returned a body that is ${problem}; use a smaller change`,
    );
  }
  if (grows !== null) _requireDirection(part, result, what, grows);
  return result;
}

/** How far edges lie off their faces, where that is more than the part had before; else null. */
export function _excessGap({ gaps, gaps_before, tolerance }: FaceEditRecord): number | null {
  // With tolerance 0.001 and an earlier gap of 0.002, up to 0.02 is allowed: a widest gap of 0.03
  // is returned, one of 0.01 gives null. Counting the earlier gaps keeps a part that was already
  // loose editable.
  const widest = Math.max(0, ...gaps);
  const allowed = 10 * Math.max(tolerance, ...gaps_before);
  return widest > allowed ? widest : null;
}

/** Refuses a result whose volume went the wrong way. */
export function _requireDirection(part: Part, result: Part, what: string, grows: boolean): void {
  const [before, after] = [part._quickVolume(), result._quickVolume()];
  // Positive when the volume moved against the expected direction. From 1000 with grows set,
  // 999.95 passes because the limit is 0.1, while 999.8 is refused; an unchanged volume passes
  // too.
  const wrongWay = grows ? before - after : after - before;
  if (wrongWay <= 1e-4 * Math.abs(before)) return;
  throw new ModelingError(
    `${what}: the kernel returned a body whose volume went the wrong way (${_formatG(before)} -> ${_formatG(after)}); use a smaller ${what === 'draft' ? 'angle' : 'change'}`,
  );
}

function refusal(
  part: Part,
  what: string,
  verb: string,
  faces: readonly Face[],
  { error, face: place, other: otherItem, added }: FaceEditRecord,
  fix: string | null,
): string {
  // Places past the selected faces count on into added: with 2 faces selected, place 3 is
  // added[1]. A place found in neither list is worded as plain 'face'.
  const extra = added[place - faces.length];
  const face = _faceText(faces[place] ?? (extra ? new Face(part, extra) : null));
  const other = _faceText(otherItem && new Face(part, otherItem));
  switch (error) {
    case 'void':
      return `${what}: the part has a body inside a cavity (a closed void inside it), and the kernel's face edit drops cavities; edit the parts one by one (part.solids()) and combine them afterwards`;
    // Only this case and the next use fix, because their advice depends on how the caller lets
    // faces be chosen.
    case 'tangent':
      return `${what}: the ${other} meets the ${verb} ${face} tangentially, so it must be ${verb} with it (the kernel keeps tangent faces together); ${fix ?? 'add it to the faces'}`;
    case 'conflict':
      return `${what}: the ${other} meets the ${face} tangentially, but they are ${verb} differently; ${fix ?? `faces that meet tangentially (a round and the faces it joins) must be ${verb} alike`}`;
    case 'alone':
      return `${what}: the ${face} meets no other face (a void or a body of one face); the kernel rebuilds the faces around an edited face, and there are none: fill it and cut the new one instead`;
    case 'collapse':
      return `${what}: the ${face} would shrink to nothing (its radius reaches 0); use a smaller distance`;
    case 'offset':
      return `${what}: the kernel could not offset the ${face}`;
    case 'kernel':
      return `${what}: the kernel could not rebuild the part around the ${verb} faces; the faces around them may not reach them (extend or trim), or the change is too large`;
    case 'open':
      return `${what}: the ${verb} faces do not close the part again: a face around them vanishes, or ${verb} faces run into each other; use a smaller change`;
    default:
      return `${what}: the ${face} could not be prepared (${error})`;
  }
}
