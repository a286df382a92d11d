import type { _Body } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import {
  _asCurves,
  _curvesOf,
  _seenAlong,
  _sweptOnto,
  _trimWithCurves,
} from '../sheets/trimming.ts';
import { Shape } from '../topology/shape.ts';
import type { Edges } from '../topology/wire.ts';
import type { Axis } from '../values/axis.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { type PointLike, _direction } from '../values/vector.ts';
import { Part } from '../bodies/part.ts';

export interface ImprintOptions {
  /** The direction in which curves move onto the part; without it they lie on its faces already. */
  direction?: Axis | PointLike | null;
  /** Whether only those faces are divided that the curves reach first. */
  nearest?: boolean;
}
declareOptions<ImprintOptions>('Part.imprint', 1, ['direction', 'nearest']);

declare module '../bodies/part.ts' {
  interface Part {
    /** The same part with its faces divided along curves, or where the faces of another body cross them. */
    imprint(tool: Edges | _Body, options?: ImprintOptions | null): Part;
    /** The part with its faces divided by a body, or null where none was. */
    _imprinted(tool: _Body): Part | null;
    _imprintedCurves(tool: Edges, direction: Axis | PointLike | null, nearest: boolean): Part;
  }
}

attachMethods(Part, {
  imprint(tool, options) {
    _opts('Part.imprint', options, arguments.length);
    const curves = _asCurves(tool);
    if (curves) {
      const { direction = null, nearest = false } = options ?? {};
      return this._imprintedCurves(curves, direction, nearest);
    }
    if (!(tool instanceof Shape && tool._isBody())) {
      throw new TypeError(`imprint takes curves or a body, not a ${_typeName(tool)}`);
    }
    return this._imprinted(tool) ?? this;
  },

  _imprinted(tool) {
    return scope(() => {
      const hint = "the tool may only touch the part's faces, or run along one of its edges";
      const result = wrapped(
        this,
        kernelCall('imprint', () => ext.imprint_brep(this._brep, tool._brep), hint),
      );
      if (!hasMoreFaces(result, this)) return null;
      const problem = result._solidProblem() ?? volumeProblem(this, result);
      if (problem === null) return result;
      throw new ModelingError(
        `imprint: the kernel returned a body ${problem}; move the tool a little, so that its surface crosses the part's faces rather than running along them`,
      );
    });
  },

  _imprintedCurves(tool, direction, nearest) {
    return scope(() => {
      let edges = _curvesOf(tool, 'imprint');
      if (direction !== null) {
        const along = _direction(direction, 'imprint');
        edges = _sweptOnto(this, edges, along).filter(
          (edge) => !nearest || _seenAlong(this, edge, along),
        );
        if (edges.length === 0) {
          throw new ModelingError('imprint: the curves, moved along the direction, miss the part');
        }
      }
      const result = wrapped(this, _trimWithCurves(this, edges, null, 'imprint'));
      if (!hasMoreFaces(result, this)) {
        throw new ModelingError(
          'imprint: the curves split no face: each must run across a face from border to border, or close a loop on it',
        );
      }
      const problem = result._solidProblem();
      const [before, after] = [this.volume, result.volume];
      if (
        problem === null &&
        Math.abs(after - before) <= 1e-6 * Math.max(Math.abs(before), 1e-12)
      ) {
        return result;
      }
      const what =
        problem ?? `of another volume (${_formatG(after)} instead of ${_formatG(before)})`;
      throw new ModelingError(`imprint: the kernel returned a body that is ${what}`);
    });
  },
});

function wrapped(part: Part, body: number): Part {
  const result = part._like(body);
  result._h.imported = part._h.imported;
  return result;
}

const hasMoreFaces = (result: Part, part: Part) =>
  k.brep_face_count(result._brep) > k.brep_face_count(part._brep);

function volumeProblem(part: Part, result: Part): string | null {
  return _orElse('a body whose volume cannot be integrated', () => {
    const [before, after] = [part._props(), result._props()];
    const slack = Math.max(1e-6, 10 * Math.max(before.gaps, after.gaps));
    if (Math.abs(after.volume - before.volume) <= slack * before.volume) return null;
    const [now, then] = [after.volume, before.volume].map((volume) => _formatG(volume, 10));
    return `of another volume (${now}, the part has ${then})`;
  });
}
