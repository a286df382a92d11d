import type { _Body } from '../bodies/body.ts';
import { attachMethods } from '../kernel/attach-methods.ts';
import { k } from '../kernel/module.ts';
import { Part, _TRUSTED } from './part.ts';

declare module './part.ts' {
  interface Part {
    /** What is wrong with a result of this part and the tools, in words that follow "a body that is", or null. */
    _booleanProblem(result: Part, tools: readonly _Body[], op: number): string | null;
  }
}

const { UNION, INTERSECTION } = k.BooleanOp;

attachMethods(Part, {
  _booleanProblem(result, tools, op) {
    if (k.brep_face_count(result._brep) === 0) return op === UNION ? 'empty' : null;
    const problem = result._shapeProblem();
    const isSound = (body: _Body) =>
      body instanceof Part && (body._h.sound >= _TRUSTED || body._solidProblem() === null);
    if (problem !== null || ![this, ...tools].every(isSound)) {
      return problem ?? result._solidProblem();
    }
    const found = _volumeProblem(result, this, tools as readonly Part[], op);
    if (found === null) result._h.sound = Math.max(result._h.sound, _TRUSTED);
    return found;
  },
});

// Volumes for these tests are measured roughly.
const SLACK = 1e-3;

/** Whether the volume of a result lies outside of what the operands allow. */
export function _volumeProblem(
  result: Part,
  part: Part,
  tools: readonly Part[],
  op: number,
): string | null {
  const volume = result._quickVolume();
  const own = part._quickVolume();
  const others = tools.map((tool) => tool._quickVolume());
  const sum = others.reduce((total, other) => total + other, 0);
  const [least, most] =
    op === UNION
      ? [Math.max(own, ...others) * (1 - SLACK), (own + sum) * (1 + SLACK)]
      : op === INTERSECTION
        ? [0, Math.min(own, ...others) * (1 + SLACK)]
        : [own - sum - SLACK * own, own * (1 + SLACK)];
  if (volume < least) return 'smaller than the operands allow';
  return volume > most ? 'larger than the operands allow' : null;
}
