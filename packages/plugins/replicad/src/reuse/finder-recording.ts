import type { Canonical } from './canonical.ts';

/** A callback that tells a finder what to look for, in the shape that it is given too. */
export type FinderCallback = (finder: Finder, shape?: unknown) => unknown;
type Finder = Record<string, (...values: readonly unknown[]) => Finder>;

interface FinderRecording {
  readonly log: readonly Clause[];
  /** Asks another finder for the same. */
  readonly replay: FinderCallback;
}
type Clause = readonly [name: string, asked: readonly unknown[]];

/** Filters that take values. */
const valueClauses = new Set(
  `inList atAngleWith atDistance containsPoint near withinDistance inBox inShape inDirection ofLength ofCurveType
  ofSurfaceType parallelTo inPlane atPoint ofAngle`.split(/\s+/),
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
  const log: Clause[] = [];
  const steps: ((finder: Finder) => Finder)[] = [];
  let isRecordable = true;

  function ask(name: string, values: readonly unknown[]): void {
    const clause = combinatorClauses.has(name)
      ? recordCombinator(values[0], canonical)
      : recordValues(values, canonical);
    if (!clause) {
      isRecordable = false;
      return;
    }
    log.push([name, clause.log]);
    steps.push((finder) => finder[name]!(...clause.values));
  }

  const recorder: Finder = new Proxy<Finder>(
    {},
    {
      get(_, name) {
        if (typeof name !== 'string' || name === 'then') return undefined; // it is no promise
        const isClause = valueClauses.has(name) || combinatorClauses.has(name);
        if (!isClause) isRecordable = false;
        return (...values: unknown[]) => {
          if (isClause) ask(name, values);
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
  return {
    log,
    replay(finder, shape) {
      const hasClauses = log.every(([name]) => name in finder);
      // Lets the callback itself fail at what its finder doesn't have.
      return hasClauses
        ? steps.reduce((asked, step) => step(asked), finder)
        : callback(finder, shape);
    },
  };
}

interface RecordedClause {
  readonly log: readonly unknown[];
  readonly values: readonly unknown[];
}

function recordValues(
  values: readonly unknown[],
  canonical: (value: unknown) => Canonical,
): RecordedClause | undefined {
  const log = values.map((value) => canonical(value));
  return log.every((text) => typeof text === 'string') ? { log, values } : undefined;
}

function recordCombinator(
  callbacks: unknown,
  canonical: (value: unknown) => Canonical,
): RecordedClause | undefined {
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
    log: nested.map(({ log }) => log),
    values: Array.isArray(callbacks) ? [replays] : replays,
  };
}

/** An object that whatever is done with it sets off. */
function createGuard(alarm: () => never): object {
  return new Proxy({}, new Proxy({}, { get: () => alarm }));
}
