import { ModelingError } from '../kernel/errors.ts';
import type { Part } from './part.ts';

/** The part if it is a sound solid; `what` names the operation that made it, and `hint` tells what to change. */
export function _requireSolid(part: Part, what: string, hint?: string | null): Part {
  const problem = part._solidProblem();
  if (problem === null) return part;
  throw new ModelingError(`${what}: the result is ${problem}${hint ? ` (${hint})` : ''}`);
}
