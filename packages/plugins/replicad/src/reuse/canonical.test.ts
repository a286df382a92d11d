/*
 * Checks how values become texts that can serve as names, and how the callbacks given to finders
 * are recorded through these texts. A value without a text gives an Opaque with the reason. A
 * recording has one of three outcomes: a log and a replay, a replay alone, or nothing at all. The
 * tests share one library and one sphere that has a name.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { loadReplicadLibrary } from '../library/load-library.ts';
import { callback, createCanonical, Opaque } from './canonical.ts';
import { recordFinder, type FinderCallback } from './finder-recording.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const known = library.makeSphere(1);
const canonical = createCanonical({
  library,
  // The sphere is known by identity, not by form: another one of the same radius counts as
  // untracked.
  idOf: (value) => (value === known ? 'ball' : undefined),
});

test('values have texts by what they are', () => {
  // This is the longest text that is written out; with one character more, a hash takes its place.
  const text = 'x'.repeat(128);
  // An array that contains itself must end in a refusal and not in endless recursion.
  const endless: unknown[] = [];
  endless.push(endless);
  const plane = new library.Plane([1, 2, 3], [0, 1, 0], [0, 0, 1]);
  // The expected texts keep apart what is easily mixed up: 0 and -0, null and undefined. Members
  // are sorted by name, so the order in which an object was built does not count.
  for (const [value, expected] of [
    [[0, -0, 0.1 + 0.2, NaN], '[0,-0,0.30000000000000004,NaN]'],
    [{ b: true, a: [null, undefined] }, '{"a":[n,u],"b":T}'],
    [text, JSON.stringify(text)],
    [`${text}x`, expect.stringMatching(/^s#[0-9a-f]{64}$/)],
    [new Uint8Array([0, 0, 128, 63]), expect.stringMatching(/^Uint8Array#[0-9a-f]{64}$/)],
    [{ shape: known, at: new library.Vector([1, -0, 2]) }, '{"at":V(1,-0,2),"shape":#ball}'],
    [plane, 'P(V(1,2,3);V(0,1,0);V(0,0,1))'],
    [Object.assign(plane.clone(), { origin: [1, 2, 4] }), 'P([1,2,4];V(0,1,0);V(0,0,1))'],
    [Object.defineProperty({}, 'radius', { value: 1 }), new Opaque('hidden member')],
    [
      {
        get radius() {
          return 1;
        },
      },
      new Opaque('hidden member'),
    ],
    [endless, new Opaque('too deep')],
    [() => 1, callback],
    [[() => 1], new Opaque('function in array')],
    [{ a: { b: () => 1 } }, new Opaque('function in object')],
    [[library.makeSphere(1)], new Opaque('untracked Solid')],
    [1n, new Opaque('type bigint')],
  ] as const) {
    expect(canonical(value)).toEqual(expected);
  }
  // On a little-endian machine the number 1 as a 32-bit float has just these four bytes, so the
  // text must tell the type of the array as well.
  expect(canonical(new Float32Array([1]))).not.toBe(canonical(new Uint8Array([0, 0, 128, 63])));
});

test('a callback is known by what it asks a finder for, and is not run again', () => {
  // The count is also an argument of the recorded call, so the log shows the value from the one
  // run.
  let runs = 0;
  const recording = recordFinder((finder) => {
    runs += 1;
    return finder['either']!([(f: typeof finder) => f['inPlane']!('XY', runs)])['inShape']!(known);
  }, canonical);
  expect(recording?.log).toEqual([
    ['either', [[['inPlane', ['"XY"', '1']]]]],
    ['inShape', ['#ball']],
  ]);
  const asked: unknown[] = [];
  // Answers to any method name and notes the calls, so that the replay can be watched without a
  // real finder.
  const finder = new Proxy(
    {},
    {
      has: () => true,
      get:
        (_, name) =>
        (...values: unknown[]) => {
          // Nested filters run before the name of their own call is noted, which is why inPlane
          // comes ahead of either. Flattening reaches those that are passed within an array.
          for (const nested of values.flat()) if (typeof nested === 'function') nested(finder);
          asked.push(name);
          return finder;
        },
    },
  );
  expect(recording?.replay(finder)).toBe(finder);
  expect([runs, asked]).toEqual([1, ['inPlane', 'either', 'inShape']]);
});

test.for<[what: string, FinderCallback]>([
  ['filters', (finder) => finder['when']!(() => true)],
  ['has a nested filter', (finder) => finder['not']!((f: typeof finder) => f['when']!(() => true))],
  ['measures', (finder) => finder['ofLength']!(() => true)],
])('a callback that %s by itself has no name, but is not run again', ([, find]) => {
  // A predicate has no text, so the log is missing, but the calls can still be replayed with the
  // same function.
  expect(recordFinder(find, canonical)).toEqual({ log: undefined, replay: expect.any(Function) });
});

test.for<[what: string, FinderCallback]>([
  ['reads the shape', (finder, shape) => finder['inPlane']!('XY', (shape as { z: number }).z)],
  ['passes the shape on', (finder, shape) => finder['inShape']!(shape)],
  [
    'hides that it read the shape',
    (finder, shape) => {
      // The callback swallows whatever error the access raises, so the recording must remember the
      // access itself.
      try {
        Object.keys(shape as object);
      } catch {
        // goes on
      }
      return finder;
    },
  ],
  [
    'changes what it has asked for',
    (finder) => {
      // The array changes after it was passed, so what the finder was asked and what the array
      // holds at the end differ.
      const corner = [0, 0, 0];
      finder['containsPoint']!(corner);
      corner[0] = 1;
      return finder;
    },
  ],
  ['gives another finder', (finder) => ({ finder })],
  [
    'fails',
    () => {
      throw new Error('no');
    },
  ],
])('a callback that %s can only be run', ([, find]) => {
  // Here even the replay is missing, unlike with the predicates above.
  expect(recordFinder(find, canonical)).toBeUndefined();
});
