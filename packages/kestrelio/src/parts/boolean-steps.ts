import type { BrepId } from '@zorlen/nurbs-kernel';
import type { _Body } from '../bodies/body.ts';
import { kernelCall } from '../kernel/calls.ts';
import { BrepHandle } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';

/** A body combined with one tool after the other, as a new kernel body of which nothing is known yet. */
export function _combinedBrep(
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
