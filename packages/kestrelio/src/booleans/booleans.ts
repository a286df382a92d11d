import type { BrepId } from '@zorlen/nurbs-kernel';
import { type BodySelection, _bodies, _disjointBatches } from '../bodies/operands.ts';
import type { _Body } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { type BrepHandle, scope } from '../kernel/handles.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { ext, k } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { _typeName } from '../values/text.ts';
import { _looksLost } from './problems.ts';
import './retries.ts';
import { _combinedBrep } from './steps.ts';

declare module '../bodies/part.ts' {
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
      const tools = partsAmong(_bodies(others, name), name);
      const result = combined(this, tools, op, name);
      if (op === DIFFERENCE) return result;
      const folds = new Set([...result._folds, ...tools.flatMap((tool) => tool._folds)]);
      return folds.size === result._folds.length ? result : result._shared({ _folds: [...folds] });
    });
  },

  _runBoolean(tools, op, name) {
    return _combinedBrep(this, tools, op, name, TOUCHING_HINT);
  },
});

const TOUCHING_HINT = 'the operands may touch only in a degenerate way, or an operand is broken';

function partsAmong(bodies: readonly _Body[], name: string): Part[] {
  return bodies.map((body) => {
    if (body instanceof Part) return body;
    throw new TypeError(
      `${name} takes parts, not a ${_typeName(body)}: a sheet has no volume, so thicken it first`,
    );
  });
}

const isEmpty = (body: _Body) => k.brep_face_count(body._brep) === 0;

function combined(part: Part, given: readonly Part[], op: number, name: string): Part {
  if (op === INTERSECTION) {
    const nothing = [part, ...given].find(isEmpty);
    return nothing ? part._like(nothing._copyBrep()) : tryAll(part, given, op, name);
  }
  const tools = given.filter((tool) => !isEmpty(tool));
  if (!isEmpty(part)) return tryAll(part, tools, op, name);
  const [first, ...rest] = tools;
  if (!first || op === DIFFERENCE) return part;
  return tryAll(resultOf(part, [first], first._copyBrep()), rest, op, name);
}

/** All tools at once, then one after the other, and for a single one what is known to help the kernel. */
function tryAll(part: Part, tools: readonly Part[], op: number, name: string): Part {
  if (tools.length === 0) return part;
  const batches = op === INTERSECTION ? tools : _disjointBatches(tools).map(asOneTool);
  const first = attempt(part, tools, op, name, batches);
  if (first instanceof Part) return first;
  if (tools.length > 1) {
    return tools.reduce<Part>((before, tool) => combined(before, [tool], op, name), part);
  }
  const rescued =
    part._seamRetry(tools, op, name) ??
    part._nurbsRetry(tools, op, name) ??
    part._swappedRetry(tools[0]!, op, name);
  if (rescued) return resultOf(part, tools, rescued._h);
  throw first;
}

/** Bodies that lie apart from each other as one tool: the kernel then looks at the part only once. */
function asOneTool(tools: readonly Part[]): Part {
  if (tools.length === 1) return tools[0]!;
  return Part._wrap(ext.combine(tools.map((tool) => tool._brep)));
}

/** A result that may be handed on, or what to throw if no other way works either. */
function attempt(
  part: Part,
  tools: readonly Part[],
  op: number,
  name: string,
  batches: readonly Part[],
): Part | ModelingError {
  try {
    const result = resultOf(part, tools, part._runBoolean(batches, op, name));
    const looksLost = (one: Part) => _orElse(true, () => _looksLost(one, part, tools, op));
    if (tools.length === 1 && looksLost(result)) {
      // With threads, this takes less time than to find out whether it is necessary.
      const divided = part._threadRetry(tools[0]!, op, name, looksLost);
      if (divided) return resultOf(part, tools, divided._h);
    }
    const problem = _orElse('broken', () => part._booleanProblem(result, tools, op));
    if (problem === null) return result;
    // Where an operand is broken itself, this fails and says how to mend it.
    for (const operand of [part, ...tools]) operand._quickVolume();
    const hint = [part, ...tools].some(({ _h }) => _h.merged) ? MERGED_HINT : MOVING_HINT;
    return new ModelingError(`${name}: the kernel gave a body that is ${problem}; ${hint}`);
  } catch (error) {
    if (error instanceof KernelError && !_isCrash(error)) return error;
    throw _crashOf(error);
  }
}

const MOVING_HINT = 'move one of the bodies a little, or combine them in smaller steps';
const MERGED_HINT = 'merge parts last, or combine the cells() of a merged part one by one';

function resultOf(part: Part, tools: readonly Part[], body: BrepId | BrepHandle): Part {
  const result = part._like(body);
  result._h.imported = [part, ...tools].some(({ _h }) => _h.imported);
  return result;
}
