/*
 * Pins down which writes `admitCapacityWrite` lets through and what `measureCapacityDomain`
 * reports. The table works on made-up measurements, so its results don't depend on the disk. The
 * tests after it ask the real file system, and one hands its failed measurement on to the
 * decision.
 */
import { expect, test } from 'vitest';
import {
  admitCapacityWrite,
  measureCapacityDomain,
  revisionReserveFloorBytes as floor,
} from './capacity.ts';

const GB = 1_000_000_000;

test.for([
  ['cache', 'leaves the whole reserve', 10 * GB, 3 * GB, 7 * GB, 0],
  ['cache', 'would take of the reserve', 10 * GB, 3 * GB, 8 * GB, GB],
  ['cache', 'may take all but a quarter of the volume', 49 * GB, 50 * GB, 25 * GB, GB],
  ['cache', 'never takes of the floor', floor, 0, 1, 1],
  ['cache', 'of no bytes is refused all the same', 2 * GB, 3 * GB, 0, GB],
  ['revision', 'may draw the reserve down', 10 * GB, 3 * GB, 9 * GB, 0],
  ['revision', 'leaves the floor', floor + 9, 3 * GB, 10, 1],
] as const)('a %s write %s', ([kind, , freeBytes, reserveBytes, bytes, shortfallBytes]) => {
  // A quarter of 100 GB caps the wanted reserve of 50 GB at 25 GB in the third row: 49 GB free
  // less 25 GB written leaves 24 GB, which is 1 GB short.
  const measurement = { outcome: 'measured', freeBytes, totalBytes: 100 * GB } as const;
  const code = kind === 'cache' ? 'capacity-reserve-exceeded' : 'capacity-floor-exceeded';
  // A shortfall of 0 marks admission in the table, since a refusal comes only with a positive one.
  expect(admitCapacityWrite({ measurement, request: { kind, bytes }, reserveBytes })).toEqual(
    shortfallBytes === 0 ? { decision: 'admit' } : { decision: 'refuse', code, shortfallBytes },
  );
});

test('only revisions land where nothing can be measured', async () => {
  const measurement = await measureCapacityDomain({ kind: 'volume', path: '/nowhere/at/all' });
  const reason = expect.stringMatching(/^statfs failed: ENOENT/);
  expect(measurement).toEqual({ outcome: 'unsupported', reason });
  const decide = (kind: 'cache' | 'revision') =>
    admitCapacityWrite({ measurement, request: { kind, bytes: 1 } });
  expect(decide('revision')).toEqual({ decision: 'admit' });
  expect(decide('cache')).toEqual({ decision: 'refuse', code: 'capacity-unmeasured', reason });
});

test('measures the volume of a path', async () => {
  const measured = await measureCapacityDomain({ kind: 'volume', path: import.meta.dirname });
  if (measured.outcome !== 'measured') throw new Error(measured.reason);
  expect(measured.freeBytes).toBeGreaterThan(0);
  expect(measured.totalBytes).toBeGreaterThanOrEqual(measured.freeBytes);
});

test('refuses a size that is none', () => {
  // Without a measurement a valid revision is admitted, so the throw shows that the size is
  // checked first.
  const measurement = { outcome: 'unsupported', reason: '' } as const;
  for (const bytes of [-1, Number.NaN, Infinity]) {
    const request = { kind: 'revision', bytes } as const;
    expect(() => admitCapacityWrite({ measurement, request })).toThrow(TypeError);
  }
});
