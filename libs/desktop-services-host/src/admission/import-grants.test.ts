/*
 * Drives a page's wait for its import grant with fake timers: a late list, another owner, no owner
 * and entries that are no grants.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ImportGrants } from './import-grants.ts';

const source = { path: '/parts', kind: 'directory', identity: { dev: '1', ino: '2' } } as const;
const grant = { ...source, grant: 'g', owner: 'page' };

vi.useFakeTimers();
afterEach(() => vi.useRealTimers());

test('gives a source to the page that it was chosen for, also when the list comes late', async () => {
  const grants = new ImportGrants();
  const found = grants.find('g', 'page');
  const foundByOther = grants.find('g', 'other');
  await vi.advanceTimersByTimeAsync(1000);
  grants.publish([]);
  // The empty list woke the waits without ending them, and at 1500 of 2000 ms the grant still
  // comes in time.
  await vi.advanceTimersByTimeAsync(500);
  grants.publish([{ ...grant, secret: 'not handed on' }]);
  expect(await found).toEqual(source);
  expect(await foundByOther).toBeUndefined();
  expect(await grants.find('g', undefined)).toBeUndefined();

  for (const malformed of [
    { ...grant, path: 'parts' },
    { ...grant, kind: 'link' },
    { ...grant, identity: { dev: 1, ino: '2' } },
    { ...grant, owner: undefined },
    null,
  ]) {
    grants.publish([malformed]);
    const missing = grants.find('g', 'page');
    // A dropped entry looks like one not yet published, so the whole wait has to pass.
    await vi.advanceTimersByTimeAsync(2000);
    expect(await missing).toBeUndefined();
  }
});
