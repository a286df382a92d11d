import { _bodies, type BodySelection } from '../bodies/operands.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { _combinedBrep } from '../booleans/steps.ts';
import { Part } from '../bodies/part.ts';

declare module '../bodies/part.ts' {
  interface Part {
    /**
     * This part and others as one part of cells that share the faces between them, as simulations of several
     * materials need it. Where parts overlap, the overlap is a cell of its own.
     */
    merge(...others: BodySelection[]): Part;
  }
}

declare module '../kernel/handles.ts' {
  interface MergeRecord {
    readonly parts: readonly Part[];
    /** The parts that each cell lies in, once that was asked for. */
    cells: readonly (readonly Part[])[] | null;
  }
}

const HINT = 'the parts may only touch along an edge or at a point';
export const _IN_PLACE = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

attachMethods(Part, {
  merge(...others) {
    return scope(() => {
      const tools = _bodies(others, 'merge').map((tool) => {
        if (tool instanceof Part) return tool;
        throw new TypeError(`merge takes parts, not a ${_typeName(tool)}`);
      });
      if (tools.length === 0) throw new RangeError('merge needs another part');
      const { name, color } = this;
      const body = _combinedBrep(this, tools, k.BooleanOp.MERGE, 'merge', HINT);
      const merged = Part._wrap(body, { name, color });
      const parts = [this, ...tools];
      const problem = _mergeProblem(merged, parts);
      if (problem !== null) {
        throw new ModelingError(
          `merge: the kernel returned a result ${problem}; a seam of one part that lies tangent to another can do this: turn that part about its axis or move it a little`,
        );
      }
      merged._h.imported = parts.some(({ _h }) => _h.imported);
      merged._h.merged = merged._h.keep({ parts, placement: _IN_PLACE, cells: null });
      return merged;
    });
  },
});

/** What is wrong with the volume of a merged part, in words that follow "a result", or null. */
export function _mergeProblem(merged: Part, parts: readonly Part[]): string | null {
  const volumes = _orElse(null, () => parts.map((part) => part._props().volume));
  if (volumes === null) return null;
  const volume = _orElse(null, () => merged._props().volume);
  if (volume === null) return 'whose volume cannot be integrated';
  const largest = Math.max(...volumes);
  const sum = volumes.reduce((total, one) => total + one, 0);
  const text = `of volume ${_formatG(volume)}`;
  if (volume < 0.999 * largest) {
    return `${text}, less than that of the largest part (${_formatG(largest)})`;
  }
  if (volume > 1.001 * sum) {
    return `${text}, more than that of all parts together (${_formatG(sum)})`;
  }
  return null;
}
