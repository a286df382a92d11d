/*
 * Checks which checks of a job stay open as its program begins, and when the work area has to be
 * looked at again. The objects are cut down to the fields that these functions read, hence the
 * casts.
 */
import type { MachineCheck, MachineDirectoryEntry, MachineJob } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { openChecks, workAreaOf } from './attention.ts';

test('what had to be done first is told until somebody presses Play, and what comes later also then', () => {
  const check = { label: '', source: 'computed' } as const;
  const changeBit = { type: 'action', componentId: 'tools', action: 'tool.change' } as const;
  const checks: readonly MachineCheck[] = [
    { ...check, id: 'dialect', state: 'passed' },
    { ...check, id: 'first-bit', state: 'attention', remedy: changeBit },
    { ...check, id: 'tool-changes', state: 'attention' },
  ];
  const idsWhen = (run: object) => {
    const entry = { snapshot: { run } } as unknown as MachineDirectoryEntry;
    return openChecks({ state: 'started', checks }, entry).map(({ id }) => id);
  };
  // The run has no startedAt yet, so changing the first bit is still of use; the passed check is
  // left out.
  expect(idsWhen({ state: 'starting' })).toEqual(['first-bit', 'tool-changes']);
  // With startedAt, the check whose remedy is an action goes. The other has no remedy and stays.
  expect(idsWhen({ state: 'running', startedAt: '2026-01-01' })).toEqual(['tool-changes']);
});

test.for([
  ['milling', true],
  ['fff', false],
])(
  'whether the work area is clear is asked again after a new zero or a way made: %s, %s',
  ([type, isAsked]) => {
    // The snapshot has no run, so just the digest and a blocked check can make two answers differ.
    const areaWith = (setupDigest: string, state: string) =>
      workAreaOf(
        { prepared: { setupDigest }, checks: [{ state }] } as unknown as MachineJob,
        {
          descriptor: { capabilities: { processes: [{ type }] } },
          snapshot: {},
        } as unknown as MachineDirectoryEntry,
      );
    const before = areaWith('G54 here', 'passed');
    expect(areaWith('G54 there', 'passed') !== before).toBe(isAsked);
    expect(areaWith('G54 here', 'blocked') !== before).toBe(isAsked);
    // The answers are strings compared by value, so an unchanged setup doesn't ask again.
    expect(areaWith('G54 here', 'passed')).toBe(before);
  },
);
