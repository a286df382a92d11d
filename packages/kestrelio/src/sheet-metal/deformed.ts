import type { SpacePiece } from '@zorlen/nurbs-kernel';
import { ModelingError } from '../kernel/errors.ts';
import { k } from '../kernel/module.ts';
import { _crashOf, _isCrash, _isRuntimeError } from '../kernel/native-failures.ts';
import type { Part } from '../bodies/part.ts';
import { kernelCall } from '../kernel/calls.ts';
import type { Region } from './regions.ts';

/** How close fitted faces follow a bend, in millimetres. */
const TOLERANCE = 1e-7;

/** The part with each region sent through a piece of its own. Its faces keep their numbers. */
export function _deformed(
  part: Part,
  regions: readonly Region[],
  pieces: readonly SpacePiece[],
  what: string,
): Part {
  const faces: number[] = [];
  for (const [piece, region] of regions.entries()) {
    for (const face of region.faces) faces[face] = piece;
  }
  const [brep] = kernelCall(what, () =>
    k.deform.deform_brep(part._brep, { pieces, faces, tolerance: TOLERANCE }),
  );
  const result = part._like(brep);
  result._h.imported = part._h.imported;
  return result;
}

/** Runs a step and gives its failure, unless the kernel crashed, the words of the operation. */
export function _explained<Result>(
  step: () => Result,
  explain: (message: string) => string,
): Result {
  try {
    return step();
  } catch (error) {
    if (_isCrash(error)) throw _crashOf(error);
    if (!_isRuntimeError(error)) throw error;
    throw new ModelingError(explain(error.message), { cause: error });
  }
}
