import { isPlainRecord } from '@zorlen/core';
import type { ReplicadLibrary } from './replicad-library.ts';
import { warnOfModel } from './warnings.ts';

/** Has compounds name what is no part of theirs. */
export function refuseHoldersInCompounds(library: ReplicadLibrary): ReplicadLibrary {
  const makeCompound: typeof library.makeCompound = (shapes) => {
    for (const shape of [shapes].flat()) refuseHolders(shape);
    return library.makeCompound(shapes);
  };
  return { ...library, makeCompound, compoundShapes: makeCompound };
}

/**
 * Names the fault where a shape is wanted and something that holds one is given. OpenCascade only misses an argument, and
 * drawings leave out what has no outline.
 */
export function refuseHolders(given: unknown, joinedBy = 'makeCompound'): void {
  const fault = faultOf(given, joinedBy);
  if (fault) throw new TypeError(fault);
}

/** Warns where `box.cut(inside, groove)` stands in place of two cuts. The library passes over the second shape. */
export function warnOfFurtherShapes(verb: string, further: readonly unknown[]): void {
  const isShape = (one: unknown) =>
    typeof (one as { cut?: unknown } | null | undefined)?.cut === 'function';
  if (!further.some(isShape)) return;
  warnOfModel(
    `${verb}() takes one shape at a time, and the others are left out. Write .${verb}(a).${verb}(b).`,
  );
}

/** Warns of `box.cut[hole]`, which asks the method for a member that is named as the hole, and gives nothing. */
export function warnOfSquareBrackets({ Drawing, Solid }: ReplicadLibrary): void {
  for (const { prototype } of [Drawing, Solid]) {
    for (const verb of ['cut', 'fuse', 'intersect'] as const) {
      Object.defineProperty(prototype[verb], String({}), {
        get: () =>
          warnOfModel(
            `Square brackets call nothing, so this gives no shape. Write .${verb}(a) in place of .${verb}[a].`,
          ),
      });
    }
  }
}

function faultOf(given: unknown, joinedBy: string): string | undefined {
  if (typeof given === 'function') {
    return `This is ${describeUncalled()}.`;
  }
  if (Array.isArray(given)) {
    return `This is a list, not a shape. Take one of its shapes, or join them by ${joinedBy}().`;
  }
  if (isPlainRecord(given) && 'shape' in given) {
    return 'This is a shape with its name or looks. Write ".shape" behind it.';
  }
  return undefined;
}

/** A model that another one imports is a function that gives a shape, and `use` is what is done with that. */
export function describeUncalled(use = ''): string {
  return `a function, not the shape that it gives. Call it, as in "part(defaultParams)${use}" after "import part, { defaultParams } from …"`;
}
