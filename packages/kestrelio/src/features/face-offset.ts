/*
 * Grows or shrinks a whole part by a distance. A part in several pieces or with cavities is taken
 * apart by offsetEachSolid, which calls offset on the single solids and combines the results with
 * Booleans. For any other part the kernel builds a closed wall on one side of its skin, and the
 * solid bounded by the far side of that wall is the result. Either way the result is checked
 * before it is returned, and a failed check raises a KernelError with the same hint.
 */
import { _offsetProblem } from '../bodies/verdicts.ts';
import { _bodyBytes, _carried } from '../guard/bundle.ts';
import { _isolated } from '../guard/guard.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { KernelError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import { _sharpOffsetReach } from '../parts/wall-room.ts';
import { BoundBox } from '../values/box.ts';
import { _finite } from '../values/checks.ts';
import { _cavitySolids } from './face-cavities.ts';

export interface PartOffsetOptions {
  /** What becomes of edges that faces leave: arcs around them, or the faces extended until they meet. */
  corners?: 'round' | 'sharp';
}
declareOptions<PartOffsetOptions>('Part.offset', 1, ['corners']);

declare module '../bodies/part.ts' {
  interface Part {
    /** The part grown on all sides by a distance, or shrunk by a negative one. */
    offset(distance: number, options?: PartOffsetOptions | null): Part;
  }
}

const HINT = 'the distance may be larger than the part allows';

attachMethods(Part, {
  offset(distance, options) {
    _opts('Part.offset', options, arguments.length);
    const { corners = 'round' } = options ?? {};
    _finite('offset', { distance });
    if (corners !== 'round' && corners !== 'sharp') {
      throw new RangeError(`offset: corners is 'round' or 'sharp', not '${String(corners)}'`);
    }
    this._requireValid('offset');
    // A wall of thickness 0 has no far side to take, so zero ends here, though only after the
    // options and the part were checked.
    if (distance === 0) return this._shared();
    return scope(() => {
      const composed = offsetEachSolid(this, distance, options);
      if (composed) return composed;
      const outward = distance > 0;
      // The two closures below state the same operation, one as a call and one as a record, so a
      // change to either must be made in both.
      const wall = {
        openings: [],
        thickness: Math.abs(distance),
        outward,
        sharp: corners === 'sharp',
      };
      // The kernel makes the wall between the part and what is wanted.
      const shell = _isolated(
        'offset',
        () => ext.shell_brep(this._brep, [], wall.thickness, outward, wall.sharp),
        () => ({
          op: 'shell_brep',
          bodies: [_bodyBytes(this._brep)],
          tags: [_carried(this._brep)],
          ...wall,
        }),
        HINT,
      );
      const solids = _cavitySolids(this._like(shell), 'offset');
      // Growing takes the solid within the wall's outer skin, at place 0. Shrinking takes the
      // hollow that the wall encloses, at place 1.
      const result = solids[outward ? 0 : 1];
      const problem = result
        ? problemOf(this, result, distance, wall.sharp)
        : 'a body without walls';
      if (result && problem === null) {
        kernelCall('offset', () => ext.hand_on_faces(this._brep, result._brep, distance));
        return result;
      }
      throw new KernelError('offset', `kernel result is ${problem}`, null, HINT);
    });
  },
});

/** For a part of several pieces, or with cavities, which get narrower where the part grows; null for any other. */
function offsetEachSolid(
  part: Part,
  distance: number,
  options: PartOffsetOptions | null | undefined,
): Part | null {
  const pieces = part.solids();
  const areApart = pieces.length > 1;
  // For one piece, the outer body comes first and its cavities follow. An empty list gives null,
  // which ends the recursion and sends offset on to the kernel.
  const [first, ...others] = areApart ? pieces : _cavitySolids(part, 'offset');
  if (!first) return null;
  const whole = first.offset(distance, options);
  // For distance 2, separate pieces each grow by 2, while a cavity is offset by -2 before it is
  // cut out.
  const rest = others.map((solid) => solid.offset(areApart ? distance : -distance, options));
  const result = areApart ? whole.fuse(rest) : whole.cut(rest);
  const problem = result._solidProblem();
  if (problem === null) return part._like(result._h);
  throw new KernelError('offset', `kernel result is ${problem}`, null, HINT);
}

function problemOf(part: Part, result: Part, distance: number, sharp: boolean): string | null {
  const { min, max, diagonal } = part.bbox();
  // Only growth widens the box: x from 0 to 10 becomes -2 to 12 for distance 2, but stays 0 to 10
  // for -2.
  const grown = Math.max(distance, 0);
  return _offsetProblem(
    result,
    new BoundBox(min.sub([grown, grown, grown]), max.add([grown, grown, grown])),
    1e-6 * Math.max(diagonal, 1),
    part._props(1e-4).volume,
    distance < 0,
    // Sharp corners of slanted faces reach farther than the faces move.
    sharp && distance > 0 ? () => (_sharpOffsetReach(part) - 1) * distance + 1e-6 : null,
  );
}
