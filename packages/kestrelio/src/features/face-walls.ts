/*
 * Gives chosen walls of a hollowed part a thickness of their own. wallThicknesses turns the
 * caller's pairs into one entry for each face. shellWalls takes the part already hollowed with a
 * common thickness, finds the face on the far side of each differing wall through across, and
 * offsets those faces by the difference with _edit. For a closed shell the edit works on the solid
 * beyond the wall, and the wall itself is then made by a Boolean and tested by its volume.
 */
import type { KernelFace } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { k } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import type { FaceSelection } from '../bodies/selection.ts';
import type { WallSelection } from '../parts/shelling.ts';
import { Face } from '../topology/face.ts';
import { _finite, _isIterable } from '../values/checks.ts';
import { _formatG } from '../values/text.ts';
import { type Vector, _vec } from '../values/vector.ts';
import { _cavitySolids } from './face-cavities.ts';
import { _edit } from './face-edits.ts';
import { _faceText } from './face-texts.ts';

export interface Wall {
  readonly face: Face;
  readonly thickness: number;
}

declare module '../bodies/part.ts' {
  interface Part {
    _wallThicknesses(walls: WallSelection, openings: readonly KernelFace[]): Wall[];
    _shellWalls(shelled: Part, walls: readonly Wall[], shell: ShellWalls): Part;
  }
}

// Hollowing parts belongs to the core, and asks for these only when walls are given.
attachMethods(Part, {
  _wallThicknesses(walls, openings) {
    return wallThicknesses(this, walls, openings);
  },
  _shellWalls(shelled, walls, shell) {
    return shellWalls(this, shelled, walls, shell);
  },
});

/** The chosen walls of a part, each face once. */
function wallThicknesses(part: Part, walls: unknown, openings: readonly KernelFace[]): Wall[] {
  // A Map yields such pairs when iterated. A value that cannot be iterated becomes [null], so it
  // fails the pair test below with the same message.
  const pairs = _isIterable(walls) ? [...walls] : [null];
  const found = new Map<KernelFace, Wall>();
  for (const pair of pairs) {
    if (!Array.isArray(pair) || pair.length !== 2) {
      throw new TypeError(
        'shell: walls takes [faces, thickness] pairs, or a Map of faces to thicknesses',
      );
    }
    const [selection, given] = pair as [FaceSelection, number];
    _finite('shell', { 'thickness of a wall': given });
    const thickness = Math.abs(given);
    if (thickness === 0) throw new RangeError("shell: a wall's thickness must not be zero");
    for (const item of part._ownFaces(selection)) {
      const face = new Face(part, item);
      if (openings.includes(item)) {
        throw new RangeError(`shell: the ${_faceText(face)} is an opening; it has no wall`);
      }
      const known = found.get(item);
      if (known && known.thickness !== thickness) {
        throw new RangeError(
          `shell: the ${_faceText(face)} is given two wall thicknesses (${_formatG(known.thickness)} and ${_formatG(thickness)})`,
        );
      }
      // A face selected again with the same thickness keeps its first entry; 2 and -2 agree, since
      // the sign was dropped above.
      found.set(item, known ?? { face, thickness });
    }
  }
  return [...found.values()];
}

export interface ShellWalls {
  readonly thickness: number;
  readonly outward: boolean;
  /** Whether there is no opening, and so a cavity. */
  readonly closed: boolean;
}

/** A part that was hollowed with walls of one thickness, with some of them made thicker or thinner. */
function shellWalls(
  part: Part,
  shelled: Part,
  walls: readonly Wall[],
  { thickness, outward, closed }: ShellWalls,
): Part {
  // A closed shell lies between the part and this body: the cavity, or what is around the part.
  const body = closed ? _cavitySolids(shelled, 'shell')[outward ? 0 : 1]! : shelled;
  // Tells whether the far face looks the same way as the wall's own face. With an opening and an
  // inward wall, the inner skin looks into the hollow, against the part's outward normal, hence
  // -1.
  const facing = outward || closed ? 1 : -1;
  // In a closed inward shell the edited body is the cavity, so a thicker wall means a smaller
  // body: going from 2 to 3 offsets the cavity's face by -1.
  const sign = closed && !outward ? -1 : 1;
  const offsets = new Map<KernelFace, { readonly face: Face; readonly by: number }>();
  for (const wall of walls) {
    if (wall.thickness === thickness) continue;
    const face = across(body, wall.face, outward ? thickness : -thickness, facing);
    if (!offsets.has(face._f)) {
      offsets.set(face._f, { face, by: sign * (wall.thickness - thickness) });
    }
  }
  if (offsets.size === 0) return shelled;
  const changes = [...offsets.values()];
  const isUp = changes.map(({ by }) => by > 0);
  // The volume has a known direction only when all changes share a sign. With 1 and -0.5 it
  // depends on the areas, so null turns that test off.
  const grows = new Set(isUp).size === 1 ? isUp[0]! : null;
  const edited = _edit(
    body,
    'shell',
    'offset',
    changes.map(({ face }) => face),
    { distances: changes.map(({ by }) => by), grow: false },
    grows,
    'walls that meet smoothly need one thickness: give the faces of the part that run into this wall tangentially (rounds) the same thickness, or use corners="sharp" where the shell rounds its corners',
  );
  if (!closed) return edited;
  const result = kernelCall(
    'shell',
    () => (outward ? edited.cut(part) : part.cut(edited)),
    'the cavity could not be cut out of the part',
  );
  const [own, other, between] = [part, edited, result].map((one) => one._props(1e-6).volume) as [
    number,
    number,
    number,
  ];
  // The volumes differ by this much only if one body lies wholly inside the other. A part of 1000
  // with a cavity of 512 must leave 488, within 0.01; a cavity that broke through the skin would
  // leave more.
  const expected = Math.abs(other - own);
  if (Math.abs(between - expected) <= 1e-5 * Math.max(own, other)) return part._like(result._h);
  throw new ModelingError(
    `shell: the walls of their own thickness came out as a body of volume ${_formatG(between, 10)}, where the part and its offset differ by ${_formatG(expected, 10)}`,
  );
}

/** The face of the hollowed body on the other side of a face's wall. */
function across(body: Part, face: Face, reach: number, facing: number): Face {
  // Grows with the body: an extent of 200 allows 0.0002, and below 1 the limit stays at 1e-6.
  const tolerance = 1e-6 * Math.max(body._extent(), 1);
  const candidates = body.faces();
  for (const [point, normal] of pointsAndNormals(face)) {
    const target = point.add(normal.mul(reach));
    const found = candidates.filter(
      (one) =>
        one.distanceTo(target) <= tolerance && one.normalAt(target).dot(normal) * facing > 0.999999,
    );
    // Exactly one face must fit by distance and direction. None, or several that meet at the
    // target, sends the search on to the next place.
    if (found.length === 1) return found[0]!;
  }
  throw new ModelingError(
    `shell: the wall of the ${_faceText(face)} has no face of its own across it in the shelled part (its faces there were merged or trimmed away); give it the common thickness`,
  );
}

const SHARES = [0.25, 0.5, 0.75];

/** Places on the face, the middle first, with the outward normal at each. */
function pointsAndNormals(face: Face): (readonly [Vector, Vector])[] {
  const [u0, u1, v0, v1] = face._domain();
  const grid = SHARES.flatMap((i) => SHARES.map((j) => [i, j] as const));
  // Entry 4 of the 3 by 3 grid is [0.5, 0.5]; toSpliced drops it from a copy so that it is not
  // tried twice.
  const middleFirst = [grid[4]!, ...grid.toSpliced(4, 1)];
  const places: (readonly [Vector, Vector])[] = [];
  _orElse(undefined, () => {
    for (const [i, j] of middleFirst) {
      const [u, v] = [u0 + i * (u1 - u0), v0 + j * (v1 - v0)];
      // The domain is a rectangle that a trimmed face may not fill, so places in holes or beyond
      // its edges are skipped.
      if (k.face_classify_uv(face._f, u, v) !== 'inside') continue;
      places.push([
        _vec(k.face_point_at_uv(face._f, u, v)),
        _vec(k.face_outward_normal_at_uv(face._f, u, v)),
      ]);
    }
  });
  // Added last and without a condition, so the list has an entry even if no grid place lies on the
  // face.
  const inside = face.interiorPoint();
  return [...places, [inside, face.normalAt(inside)]];
}
