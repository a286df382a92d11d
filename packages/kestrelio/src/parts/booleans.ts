import type { BrepId } from '@zorlen/nurbs-kernel';
import { type BodySelection, _bodies, _disjointBatches } from '../bodies/operands.ts';
import type { _Body } from '../bodies/body.ts';
import { attachMethods } from '../kernel/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { BrepHandle, scope } from '../kernel/handles.ts';
import { _isCrash } from '../kernel/native-failures.ts';
import { ext, k } from '../kernel/module.ts';
import { type FoldRecord, Part } from './part.ts';
import './boolean-problems.ts';

declare module './part.ts' {
  interface Part {
    /** This part and others as one. */
    fuse(...others: BodySelection[]): Part;
    /** This part without what others cover. */
    cut(...others: BodySelection[]): Part;
    /** What this part has in common with each of the others. */
    intersect(...others: BodySelection[]): Part;
    /** A Boolean operation with all retries; `name` tells messages what the person called. */
    _boolean(others: BodySelection, op: number, name: string): Part;
    /** One attempt: a new kernel body, of which nothing is known yet. */
    _runBoolean(tools: readonly _Body[], op: number, name: string): BrepId;
  }
}

const { UNION, DIFFERENCE, INTERSECTION } = k.BooleanOp;

attachMethods(Part, {
  fuse(...others) {
    return this._boolean(others, UNION, 'fuse');
  },

  cut(...others) {
    return this._boolean(others, DIFFERENCE, 'cut');
  },

  intersect(...others) {
    return this._boolean(others, INTERSECTION, 'intersect');
  },

  _boolean(others, op, name) {
    return scope(() => {
      const tools = _bodies(others, name);
      const result = combined(this, tools, op, name);
      if (op === DIFFERENCE) return result;
      const folds = new Set<FoldRecord>(result._folds);
      for (const tool of tools)
        if (tool instanceof Part) tool._folds.forEach((one) => folds.add(one));
      return folds.size === result._folds.length ? result : result._shared({ _folds: [...folds] });
    });
  },

  _runBoolean(tools, op, name) {
    return kernelBoolean(this, tools, op, name, TOUCHING_HINT);
  },
});

const TOUCHING_HINT = 'the operands may touch only in a degenerate way, or an operand is broken';

/** All tools at once where that works, else one after the other. */
function combined(part: Part, given: readonly _Body[], op: number, name: string): Part {
  const isEmpty = (body: _Body) => k.brep_face_count(body._brep) === 0;
  if (op === INTERSECTION) {
    const nothing = [part, ...given].find(isEmpty);
    if (nothing) return resultOf(part, given, nothing._copyBrep());
  }
  const tools = given.filter((tool) => !isEmpty(tool));
  if (tools.length === 0) return part;
  if (isEmpty(part)) {
    if (op === DIFFERENCE) return part;
    const [first, ...rest] = tools;
    return combined(resultOf(part, tools, first!._copyBrep()), rest, op, name);
  }

  const batches = op === INTERSECTION ? tools : _disjointBatches(tools).map(asOneTool);
  const first = attempt(part, tools, op, name, () => part._runBoolean(batches, op, name));
  if (!(first instanceof Error)) return first;
  if (tools.length > 1) {
    return tools.reduce<Part>((result, tool) => combined(result, [tool], op, name), part);
  }
  throw first;
}

/** Bodies that lie apart from each other as one tool: the kernel then looks at the part only once. */
function asOneTool(tools: readonly _Body[]): _Body {
  if (tools.length === 1) return tools[0]!;
  return Part._wrap(ext.combine(tools.map((tool) => tool._brep)));
}

/** A result that may be handed on, or what to throw if nothing better is found. */
function attempt(
  part: Part,
  tools: readonly _Body[],
  op: number,
  name: string,
  run: () => BrepId,
): Part | ModelingError {
  try {
    const result = resultOf(part, tools, run());
    const problem = part._booleanProblem(result, tools, op);
    if (problem === null) return result;
    result.dispose();
    return new ModelingError(`${name}: the kernel returned a body that is ${problem}`);
  } catch (error) {
    if (error instanceof KernelError && !_isCrash(error)) return error;
    throw error;
  }
}

function resultOf(part: Part, tools: readonly _Body[], brep: BrepId): Part {
  const result = part._like(brep);
  result._h.imported = [part, ...tools].some(({ _h }) => _h.imported);
  return result;
}

/** The part combined with one tool after the other, as a new kernel body. The tools stay. */
function kernelBoolean(
  part: Part,
  tools: readonly _Body[],
  op: number,
  name: string,
  hint: string,
): BrepId {
  const handle = new BrepHandle(part._copyBrep());
  try {
    for (const tool of tools) kernelCall(name, () => _combine(handle, tool, op), hint);
    return handle.release();
  } finally {
    handle.dispose();
  }
}

/** Puts the combination of a handle's body and a tool into the handle. */
export function _combine(handle: BrepHandle, tool: _Body, op: number): void {
  const copy = tool._copyBrep(); // the kernel uses its tool up
  try {
    handle.brep = ext.boolean(handle.brep, copy, op);
  } catch (error) {
    ext.delete_brep(copy);
    throw error;
  }
}
