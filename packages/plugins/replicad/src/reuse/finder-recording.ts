import { Opaque, type Canonical } from './canonical.ts';

/** A callback that tells a finder what to look for, in the shape that it is given too. */
export type FinderCallback = (finder: Finder, shape?: unknown) => unknown;
type Finder = Record<string, (...values: readonly unknown[]) => Finder>;

interface FinderRecording {
  /** The clauses and what they ask for, unless that has no name, such as a filter of the model's own. */
  readonly log: readonly (readonly [name: string, asked: readonly unknown[]])[] | undefined;
  /** Asks another finder for the same. */
  readonly replay: FinderCallback;
}

interface Clause {
  readonly name: string;
  readonly values: readonly unknown[];
  readonly asked: readonly unknown[] | undefined;
}

/** Filters that take values. */
const valueClauses = new Set(
  `inList atAngleWith atDistance containsPoint near withinDistance inBox inShape inDirection ofLength ofCurveType
  ofSurfaceType parallelTo inPlane atPoint ofAngle when`.split(/\s+/),
);
/** Filters that take callbacks for finders of their own, alone or in a list. */
const combinatorClauses = new Set(['and', 'either', 'not']);

/**
 * Finds out what a callback looks for without a shape; nothing, if that depends on the shape. Use the replay in its
 * place: another run could read what has changed since, or count the runs.
 */
export function recordFinder(
  callback: FinderCallback,
  canonical: (value: unknown) => Canonical,
): FinderRecording | undefined {
  if (callback.length > 1) return undefined; // it reads its shape, and may count how often it runs
  const clauses: Clause[] = [];
  let isRecordable = true;

  const recorder: Finder = new Proxy<Finder>(
    {},
    {
      get(_, name) {
        if (typeof name !== 'string' || name === 'then') return undefined; // it is no promise
        const record = valueClauses.has(name)
          ? recordValues
          : combinatorClauses.has(name)
            ? recordCombinator
            : undefined;
        if (!record) isRecordable = false;
        return (...values: unknown[]) => {
          const clause = record?.(values, canonical);
          if (clause) clauses.push({ name, ...clause });
          else isRecordable = false;
          return recorder;
        };
      },
    },
  );
  const shape = createGuard(() => {
    isRecordable = false;
    throw new Error('A recorded finder callback read its shape.');
  });

  try {
    if (callback(recorder, shape) !== recorder || !isRecordable) return undefined;
  } catch {
    return undefined;
  }
  // A value may have changed since, such as a vector that was turned after the finder was asked for it.
  const hasChanged = ({ asked = [], values }: Clause) =>
    asked.some((text, index) => typeof text === 'string' && text !== canonical(values[index]));
  if (clauses.some(hasChanged)) return undefined;
  return {
    log: clauses.every(({ asked }) => asked)
      ? clauses.map(({ name, asked }) => [name, asked!])
      : undefined,
    replay(finder, shape) {
      const hasClauses = clauses.every(({ name }) => name in finder);
      // Lets the callback itself fail at what its finder doesn't have.
      return hasClauses
        ? clauses.reduce((asked, { name, values }) => asked[name]!(...values), finder)
        : callback(finder, shape);
    },
  };
}

type ClauseContent = Omit<Clause, 'name'>;

function recordValues(
  values: readonly unknown[],
  canonical: (value: unknown) => Canonical,
): ClauseContent | undefined {
  const texts = values.map((value) => canonical(value));
  if (texts.some((text) => text instanceof Opaque)) return undefined;
  return { values, asked: texts.every((text) => typeof text === 'string') ? texts : undefined };
}

function recordCombinator(
  [callbacks]: readonly unknown[],
  canonical: (value: unknown) => Canonical,
): ClauseContent | undefined {
  const nested = [callbacks]
    .flat()
    .map((callback) =>
      typeof callback === 'function'
        ? recordFinder(callback as FinderCallback, canonical)
        : undefined,
    );
  if (!nested.every((recording) => recording !== undefined)) return undefined;
  const replays = nested.map(({ replay }) => replay);
  return {
    values: Array.isArray(callbacks) ? [replays] : replays,
    asked: nested.every(({ log }) => log) ? nested.map(({ log }) => log) : undefined,
  };
}

/** An object that whatever is done with it sets off. */
function createGuard(alarm: () => never): object {
  return new Proxy({}, new Proxy({}, { get: () => alarm }));
}
