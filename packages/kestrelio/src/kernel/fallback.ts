import { KernelError } from './errors.ts';
import { _crashOf, _isCrash } from './native-failures.ts';

/**
 * What a step gives, or `otherwise` where the kernel can't do it or refuses a value. Crashes are thrown on, and so is
 * every failure of another kind.
 */
export function _orElse<Result, Other>(otherwise: Other, step: () => Result): Result | Other {
  try {
    return step();
  } catch (error) {
    const isExpected = error instanceof KernelError || error instanceof RangeError;
    if (isExpected && !_isCrash(error)) return otherwise;
    throw _crashOf(error);
  }
}
