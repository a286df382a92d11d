import type { KernelFace } from '@zorlen/nurbs-kernel';
import { _bodyBytes, _carried } from '../guard/bundle.ts';
import { _isolated } from '../guard/guard.ts';
import '../booleans/booleans.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _offsetProblem } from '../bodies/verdicts.ts';
import { Face } from '../topology/face.ts';
import { BoundBox } from '../values/box.ts';
import { _isPositive } from '../values/checks.ts';
import { Part } from '../bodies/part.ts';
import { _orNull } from './bevels.ts';
import { _withHint } from './round-executive.ts';
import type { FaceSelection } from '../bodies/selection.ts';
import { _cutOpenings, _openingsToCut } from './wall-openings.ts';
import {
  _checkRounds,
  _checkWallFits,
  _inwardRays,
  _sharpOffsetReach,
  _shellHint,
  _tightBend,
  _tightRounds,
} from './wall-room.ts';
import { _wallProblem } from './wall-places.ts';

/** Faces whose walls get a thickness of their own, with that thickness. */
export type WallSelection =
  | ReadonlyMap<FaceSelection, number>
  | Iterable<readonly [faces: FaceSelection, thickness: number]>;

export interface ShellOptions {
  /** Whether the walls grow outward from the part's faces, which then become the inside. */
  outward?: boolean;
  /** What walls that grow outward make of the part's edges. */
  corners?: 'sharp' | 'round';
  /** Faces whose walls get a thickness of their own. */
  walls?: WallSelection | null;
}
declareOptions<ShellOptions>('Part.shell', 2, ['outward', 'corners', 'walls']);

declare module '../bodies/part.ts' {
  interface Part {
    /** The part hollowed into walls of one thickness, without any at the given faces. */
    shell(thickness: number, openings?: FaceSelection, options?: ShellOptions | null): Part;
  }
}

attachMethods(Part, {
  shell(thickness, selection = [], options) {
    _opts('Part.shell', options, arguments.length);
    const { outward = false, corners = 'sharp', walls = null } = options ?? {};
    if (!_isPositive(thickness)) throw new RangeError('shell: the thickness must be positive');
    if (!['sharp', 'round'].includes(corners)) {
      throw new RangeError(`shell: corners is 'sharp' or 'round', not '${String(corners)}'`);
    }
    this._requireValid('shell');
    return scope(() => {
      const openings = this._ownFaces(selection);
      if (openings.length === k.brep_face_count(this._brep)) {
        throw new RangeError('shell: leave at least one face closed');
      }
      const ownWalls = walls === null ? [] : this._wallThicknesses(walls, openings);
      const pieces = this.solids();
      if (pieces.length > 1) {
        const result = shellEach(this, pieces, openings, ownWalls, thickness, { outward, corners });
        result._h.corners = corners;
        return this._like(result._h);
      }
      const rays = outward ? [] : _inwardRays(this, openings);
      if (!outward) _checkWallFits(this, thickness, openings, rays);
      const sharp = outward ? null : withoutTightRounds(this, thickness, openings);
      if (sharp) {
        const opened = openings.map((item) => new Face(this, item));
        const own = ownWalls.map(({ face, thickness: wall }) => [[face], wall] as const);
        const walled = sharp.shell(thickness, opened, { ...options, walls: own });
        const result = walled.intersect(this);
        const hollow = sharp.volume - walled.volume;
        if (!(Math.abs(this.volume - hollow - result.volume) <= 1e-4 * this.volume)) {
          throw new ModelingError(
            'shell: the kernel cannot keep rounds that are no wider than the wall; shell the part before rounding it, or use a thinner wall',
          );
        }
        result._h.corners = corners;
        return this._like(result._h);
      }
      _checkRounds(this, thickness, openings, outward);
      const cutAfterwards = _openingsToCut(this, openings, thickness, outward);
      const left = openings.filter((item) => !cutAfterwards.some(({ _f }) => _f === item));
      const isSharp = corners === 'sharp';
      const hint = () => _shellHint(this, left, thickness, rays, outward);
      let shelled: Part;
      try {
        const hollow = hollowed(this, { openings: left, thickness, outward, sharp: isSharp }, hint);
        shelled = _cutOpenings(hollow, cutAfterwards, thickness, outward);
      } catch (error) {
        if (!(error instanceof KernelError) || _isCrash(error)) throw error;
        const other = outward ? null : withoutInside(this, openings, thickness);
        if (!other) throw error;
        shelled = other;
      }
      refuseFolds(this, shelled, openings, thickness, outward);
      const closed = openings.length === 0;
      const result =
        ownWalls.length === 0
          ? shelled
          : this._shellWalls(shelled, ownWalls, { thickness, outward, closed });
      result._h.corners = corners;
      return result;
    });
  },
});

/** The pieces of a part, each hollowed with its own openings and walls. */
function shellEach(
  part: Part,
  pieces: readonly Part[],
  openings: readonly KernelFace[],
  walls: ReturnType<Part['_wallThicknesses']>,
  thickness: number,
  options: ShellOptions,
): Part {
  const [first, ...others] = pieces.map((piece) =>
    piece.shell(thickness, facesIn(part, piece, openings), {
      ...options,
      walls: walls.flatMap(({ face, thickness: own }) => {
        const faces = facesIn(part, piece, [face._f]);
        return faces.length > 0 ? [[faces, own] as const] : [];
      }),
    }),
  );
  return first!.fuse(others);
}

/** The faces of one piece of a part that lie where some of the part's own do. */
function facesIn(part: Part, piece: Part, items: readonly KernelFace[]): Face[] {
  const tolerance = 1e-7 * Math.max(part._extent(), 1);
  const places = items.map((item) => new Face(part, item).interiorPoint());
  return piece
    .faces()
    .filter((face) => places.some((place) => face.distanceTo(place) <= tolerance));
}

/**
 * The part with sharp edges in place of rounds that no wall fits behind. Hollowed, it has the same inside as the part, and
 * what both have in common is the hollow part. It is null where there are none, or where they can't be taken off.
 */
function withoutTightRounds(
  part: Part,
  thickness: number,
  openings: readonly KernelFace[],
): Part | null {
  const rounds = _tightRounds(part, thickness, openings, false).map(({ face }) => face);
  if (rounds.length === 0) return null;
  try {
    return part.removeFillets(rounds);
  } catch (error) {
    const isExpected = error instanceof ModelingError || error instanceof RangeError;
    if (isExpected && !_isCrash(error)) return null;
    throw _crashOf(error);
  }
}

/**
 * The part without its inside, which is the part with its walls pushed in. This helps where the kernel doesn't find how
 * walls meet, as at a lug that is flush with one side. It is null where faces vanish on the way.
 */
function withoutInside(
  part: Part,
  openings: readonly KernelFace[],
  thickness: number,
): Part | null {
  const faces = k.brep_faces(part._brep);
  const ways = faces.map((face) => (openings.includes(face) ? 0 : -thickness));
  return _orNull(() => {
    const { brep } = kernelCall('shell', () =>
      ext.edit_faces(part._brep, faces, null, ways, false, SMOOTH),
    );
    if (brep === null) return null;
    const inside = Part._wrap(brep);
    const shell = part.cut(inside);
    const expected = part.volume - inside.volume;
    const isRight =
      Math.abs(shell.volume - expected) <= 1e-6 * part.volume &&
      _wallProblem(part, shell, openings, thickness) === null;
    return isRight ? shell : null;
  });
}

const SMOOTH = 0.1; // degrees

/**
 * Refuses walls that cross themselves where the part bends. The kernel makes them without a word. A face that bends as
 * tightly may still have sound walls, so the result decides.
 */
function refuseFolds(
  part: Part,
  shell: Part,
  openings: readonly KernelFace[],
  thickness: number,
  outward: boolean,
): void {
  const bend = _tightBend(part, thickness, openings, outward);
  if (bend === null || ext.check_brep(shell._brep, 1).length === 0) return;
  throw new ModelingError(`shell: ${bend}`);
}

interface Walls {
  readonly openings: ReturnType<Part['_ownFaces']>;
  readonly thickness: number;
  readonly outward: boolean;
  readonly sharp: boolean;
}

/** The kernel's step with the tests of its result. It may crash or never end. */
function hollowed(part: Part, walls: Walls, hint: () => string): Part {
  const { openings, thickness, outward, sharp } = walls;
  const run = () =>
    _isolated(
      'shell',
      () => ext.shell_brep(part._brep, openings, thickness, outward, sharp),
      () => ({
        op: 'shell_brep',
        bodies: [_bodyBytes(part._brep)],
        tags: [_carried(part._brep)],
        ...walls,
        openings: ext.face_indices(part._brep, openings),
      }),
      '',
    );
  let shell: Part;
  try {
    shell = part._like(run());
  } catch (error) {
    if (error instanceof KernelError && !_isCrash(error)) throw _withHint(error, hint());
    throw error;
  }
  shell._h.imported = part._h.imported;
  const { min, max, diagonal } = part.bbox();
  const grown = outward ? thickness : 0;
  const box = new BoundBox(min.sub([grown, grown, grown]), max.add([grown, grown, grown]));
  const problem = _offsetProblem(
    shell,
    box,
    1e-6 * Math.max(diagonal, 1),
    part._props(1e-4).volume,
    outward ? null : true,
    // Sharp corners of slanted faces reach farther than the faces move.
    outward && sharp ? () => (_sharpOffsetReach(part) - 1) * thickness + 1e-6 : null,
  );
  const flaw = problem === null && !outward ? _wallProblem(part, shell, openings, thickness) : null;
  if (problem === null && flaw === null) return shell;
  throw new KernelError('shell', `kernel result is ${problem ?? `a body ${flaw}`}`, null, hint());
}
