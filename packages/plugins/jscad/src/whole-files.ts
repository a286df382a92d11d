import type { Modeling } from './modeling.ts';

/** The solids of one file. What a model makes of the list by `map` or `filter` is one, too, but not a list that it writes. */
export class FileSolids extends Array<unknown> {}

type Call = (...args: readonly unknown[]) => unknown;

/**
 * The library whose Booleans take the solids of a file as one thing. Its own take each as an operand: of several that lie
 * apart, `subtract(require('./kit.stl'), hole)` would give the first one alone.
 */
export function withWholeFiles(library: Modeling): Modeling {
  const union = library.booleans.union as Call;
  const toWhole = (operand: unknown): unknown => {
    if (!Array.isArray(operand)) return operand;
    const isFile = operand instanceof FileSolids && operand.length > 1;
    return isFile ? union(...operand) : operand.map(toWhole);
  };
  const ofWholes =
    (combine: Call): Call =>
    (...operands) => {
      const isFileAlone = operands.length === 1 && operands[0] instanceof FileSolids;
      return combine(...(isFileAlone ? operands : operands.map(toWhole)));
    };
  const keepTogether =
    (change: Call): Call =>
    (...args) => {
      const result = change(...args);
      const solids = args.at(-1);
      const areSame =
        solids instanceof FileSolids && Array.isArray(result) && result.length === solids.length;
      return areSame ? FileSolids.from(result) : result;
    };
  const { booleans, colors, transforms } = library as unknown as Record<
    string,
    Record<string, Call>
  >;
  const changed = {
    booleans: {
      ...booleans,
      subtract: ofWholes(booleans!['subtract']!),
      intersect: ofWholes(booleans!['intersect']!),
    },
    colors: { ...colors, colorize: keepTogether(colors!['colorize']!) },
    transforms: Object.fromEntries(
      Object.entries(transforms!).map(([name, change]) => [name, keepTogether(change)]),
    ),
  };
  return { ...library, ...(changed as unknown as Partial<Modeling>) };
}
