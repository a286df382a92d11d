import type { BrepId } from '@zorlen/nurbs-kernel';
import type { _Body } from '../topology/body.ts';
import { _bodyBytes, _carried } from '../guard/bundle.ts';
import { GUARD_BOOLEANS, _isolated } from '../guard/guard.ts';
import type { ProbeRequest } from '../guard/requests.ts';
import { kernelCall } from '../kernel/calls.ts';
import { BrepHandle } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';

/**
 * A body combined with one tool after the other, as a new kernel body of which nothing is known yet. Where Booleans are
 * guarded, the probe worker does it.
 */
export function _combinedBrep(
  body: _Body,
  tools: readonly _Body[],
  op: number,
  name: string,
  hint: string,
): BrepId {
  const here = () => combineHere(body, tools, op, name, hint);
  if (!GUARD_BOOLEANS) return here();
  const operands = [body, ...tools];
  const request = (): ProbeRequest => ({
    op: 'boolean',
    bodies: operands.map(({ _brep }) => _bodyBytes(_brep)),
    tags: operands.map(({ _brep }) => _carried(_brep)),
    operation: op,
    nonManifold: op === k.BooleanOp.MERGE,
  });
  return _isolated(name, here, request, hint);
}

function combineHere(
  body: _Body,
  tools: readonly _Body[],
  op: number,
  name: string,
  hint: string,
): BrepId {
  using handle = new BrepHandle(body._copyBrep());
  for (const tool of tools) kernelCall(name, () => _combine(handle, tool, op), hint);
  return handle.release();
}

/** Puts the combination of a handle's body and a tool into the handle. The tool stays. */
export function _combine(handle: BrepHandle, tool: _Body, op: number): void {
  const copy = tool._copyBrep(); // the kernel uses its tool up
  try {
    handle.brep = ext.boolean(handle.brep, copy, op);
  } catch (error) {
    ext.delete_brep(copy);
    throw error;
  }
}

/** What of a body lies in front of a sheet, or behind it, as a new kernel body. */
export function _slicedBrep(body: _Body, sheet: _Body, behind: boolean, name: string): BrepId {
  using handle = new BrepHandle(body._copyBrep());
  using tool = new BrepHandle(sheet._copyBrep());
  handle.brep = kernelCall(name, () => ext.slice(handle.brep, tool.brep, behind));
  tool.release(); // the kernel used it up
  return handle.release();
}
