import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext, k } from '../kernel/module.ts';
import '../booleans/booleans.ts';
import type { Part } from '../bodies/part.ts';
import type { Face } from '../topology/face.ts';
import { _faceText } from './face-texts.ts';

/** An edit of some faces of a solid. `inside` tells that it fills a cavity, so that its faces look the other way. */
export type SolidEdit = (body: Part, faces: readonly Face[], inside: boolean) => Part;

/**
 * Runs an edit on a part. One with cavities is taken apart into the solid of its outside and those that fill the
 * cavities, each is edited by itself, and the cavities are cut out again.
 */
export function _withCavities(
  part: Part,
  what: string,
  verb: string,
  selection: readonly Face[],
  edit: SolidEdit,
): Part {
  const [outside, ...cavities] = _cavitySolids(part, what);
  if (!outside) return edit(part, selection, false);
  const solids = [outside, ...cavities];
  const chosen = solids.map((): Face[] => []);
  for (const face of selection) {
    const [solid, own] = faceIn(solids, face, part);
    if (!own) {
      throw new ModelingError(
        `${what}: the ${_faceText(face)} lies in no shell of the part (its cavities could not be told apart)`,
      );
    }
    chosen[solid]!.push(own);
  }
  const edited = solids.map((body, at) =>
    chosen[at]!.length > 0 ? edit(body, chosen[at]!, at > 0) : body,
  );
  const [whole, ...holes] = edited as [Part, ...Part[]];
  const result = kernelCall(
    what,
    () => whole.cut(holes),
    'the cavities could not be cut out of the edited part',
  );
  const volumeOf = (body: Part) => body._props(1e-6).volume;
  const expected = volumeOf(whole) - holes.reduce((sum, hole) => sum + volumeOf(hole), 0);
  const isWhole =
    Math.abs(volumeOf(result) - expected) <= 1e-6 * volumeOf(whole) &&
    result.info().voids === cavities.length &&
    k.brep_face_count(result._brep) === k.brep_face_count(part._brep);
  if (isWhole) return part._like(result._h);
  throw new ModelingError(
    `${what}: the ${verb} faces reach a cavity of the part (or a cavity reaches the outside or another cavity); use a smaller change, or a Boolean`,
  );
}

/**
 * The solid that a part's outside bounds, then one for each cavity; none for a part without cavities. A part with
 * something inside a cavity stays whole, and the kernel tells what is wrong with it.
 */
export function _cavitySolids(part: Part, what: string): Part[] {
  const solidsIn = (list: () => readonly (readonly number[])[]) =>
    kernelCall(what, list).map((shells) => shells.map((body) => part._like(body)));
  const cavities = solidsIn(() => ext.void_shells(part._brep));
  if (cavities.length === 0 || cavities.some((shells) => shells.length > 1)) return [];
  const outsides = solidsIn(() => ext.region_shells(part._brep)).map(([outer]) => outer!);
  const outside =
    outsides.length === 1
      ? outsides[0]!
      : part._like(kernelCall(what, () => ext.combine(outsides.map(({ _brep }) => _brep))));
  return [outside, ...cavities.map(([wall]) => wall!)];
}

function faceIn(
  solids: readonly Part[],
  face: Face,
  part: Part,
): readonly [solid: number, own: Face | undefined] {
  const point = face.interiorPoint();
  const tolerance = 1e-7 * Math.max(part._extent(), 1);
  const slack = 1e-6 * Math.max(face.area, 1e-12) + 1e-12;
  for (const [at, solid] of solids.entries()) {
    const own = solid
      .faces()
      .find(
        (one) =>
          one.geomType === face.geomType &&
          Math.abs(one.area - face.area) <= slack &&
          one.distanceTo(point) <= tolerance,
      );
    if (own) return [at, own];
  }
  return [-1, undefined];
}
