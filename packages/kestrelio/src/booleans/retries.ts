import type { BrepId } from '@zorlen/nurbs-kernel';
import type { _Body } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { _orElse } from '../kernel/fallback.ts';
import { ext, k } from '../kernel/module.ts';
import { BoundBox, _disjoint } from '../values/box.ts';
import { Rot } from '../values/location.ts';
import { type Vector, _vec } from '../values/vector.ts';
import { _dividedWays } from './divided-threads.ts';
import { _volumeProblem } from './problems.ts';
import { Part } from '../bodies/part.ts';

declare module '../bodies/part.ts' {
  interface Part {
    /**
     * The operation again where one of the parts has a thread, which is divided for it; null where that doesn't help. A
     * result that `looksLost` is none.
     */
    _threadRetry(
      tool: Part,
      op: number,
      name: string,
      looksLost: (result: Part) => boolean,
    ): Part | null;
    /**
     * The operation again with NURBS copies of tools that stand beside a hole or a boss, or of all tools where none does;
     * null where that doesn't help.
     */
    _nurbsRetry(tools: readonly Part[], op: number, name: string): Part | null;
    /**
     * The operation again, turned in space, then with NURBS copies, then with seams elsewhere: where a seam touches another
     * operand, the kernel may succeed with other numbers. Null where that doesn't help.
     */
    _seamRetry(tools: readonly Part[], op: number, name: string): Part | null;
    /** A union or an intersection again, the other way round; null where that doesn't help. */
    _swappedRetry(tool: Part, op: number, name: string): Part | null;
  }
}

attachMethods(Part, {
  _threadRetry(tool, op, name, looksLost) {
    for (const run of _dividedWays(this, tool, op, name)) {
      const result = retried(this, [tool], op, run, looksLost);
      if (result) return result;
    }
    return null;
  },

  _nurbsRetry(tools, op, name) {
    const isMarked = tools.map((tool, at) =>
      [this, ...tools.slice(0, at)].some((other) => _parallelRounds(other, tool)),
    );
    const areAllMeant = !isMarked.includes(true);
    return retried(this, tools, op, () => {
      const copies = tools.map((tool, at) => (areAllMeant || isMarked[at] ? tool.toNurbs() : tool));
      return this._runBoolean(copies, op, name);
    });
  },

  _seamRetry(tools, op, name) {
    const operands = [this, ...tools];
    if (operands.every(({ _brep }) => ext.seam_edges(_brep).length === 0)) return null;
    for (const turn of TURNS) {
      const result = retried(this, tools, op, () => {
        const [part, ...others] = operands.map((operand) => operand.moved(turn));
        const turned = part!._like(part!._runBoolean(others, op, name));
        return turned.moved(turn.inverse())._h.release();
      });
      if (result) return result;
    }
    const asNurbs = retried(this, tools, op, () => {
      const copies = tools.map((tool) => tool.toNurbs());
      return this.toNurbs()._runBoolean(copies, op, name);
    });
    if (asNurbs) return asNurbs;
    const turned = (body: Part, angle: number) => body._like(ext.turn_seams(body._brep, angle));
    for (const [own, others] of SEAM_TURNS) {
      const result = retried(this, tools, op, () => {
        const copies = tools.map((tool) => turned(tool, others));
        return turned(this, own)._runBoolean(copies, op, name);
      });
      if (result) return result;
    }
    return null;
  },

  _swappedRetry(tool, op, name) {
    if (op === k.BooleanOp.DIFFERENCE) return null;
    const result = retried(this, [tool], op, () => tool._runBoolean([this], op, name));
    if (!result || k.brep_face_count(result._brep) === 0) return result;
    return result._solidProblem() === null ? result : null;
  },
});

/** Turns far from the angles that models have, and from each other. */
const TURNS = [Rot(11, 23, 37), Rot(50, 60, 70), Rot(123, 77, 201)];

/** Degrees by which the seams of the part and of the tools are turned. */
const SEAM_TURNS = [
  [90, 0],
  [0, 90],
  [90, 90],
  [230, 140],
] as const;

/** Tests more strictly than a first attempt is tested. */
function retried(
  part: Part,
  tools: readonly Part[],
  op: number,
  run: () => BrepId,
  looksLost?: (result: Part) => boolean,
): Part | null {
  const brep = _orElse(null, run);
  if (brep === null) return null;
  const result = part._like(brep);
  if (looksLost?.(result)) return null;
  const isRight = _orElse(
    false,
    () =>
      part._booleanProblem(result, tools, op) === null && !_volumeProblem(result, part, tools, op),
  );
  return isRight ? result : null;
}

interface RoundFace {
  readonly origin: Vector;
  readonly axis: Vector;
  readonly box: BoundBox;
}

/** The cylinders and cones of a body. */
export function _roundFaces(body: _Body): RoundFace[] {
  return k.brep_faces(body._brep).flatMap((face) => {
    const surface = ext.surface_data(k.face_surface(face));
    if (surface.kind !== 'cylinder' && surface.kind !== 'cone') return [];
    const { origin, z_dir } = surface.placement;
    const box = k.face_bounding_box(face, false);
    return {
      origin: _vec(origin),
      axis: _vec(z_dir).normalized(),
      box: new BoundBox(box.slice(0, 3), box.slice(3)),
    };
  });
}

/** Whether a round face of the tool stands beside a parallel one of the part, so that they cross in straight lines. */
export function _parallelRounds(part: _Body, tool: _Body): boolean {
  const standing = _roundFaces(part);
  return (
    standing.length > 0 &&
    _roundFaces(tool).some((one) =>
      standing.some((other) => {
        if (one.axis.cross(other.axis).length > 1e-9) return false;
        const size = one.box.diagonal + other.box.diagonal;
        const apart = other.origin.sub(one.origin).cross(one.axis).length;
        return apart > 1e-9 * (1 + size) && !_disjoint(one.box, other.box, 1e-6 * size);
      }),
    )
  );
}
