/*
 * Runs `answerPlaces` on a real temporary folder with an in-memory shell, to check what outlives a
 * restart. Each call of `openPage` stands for a new start of the application, and all that the
 * starts of one test share is the file at `path`.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import { createPageRequests, type PageRequests } from '@zorlen/page-channels';
import { expect, onTestFinished, test } from 'vitest';
import { answerPlaces } from './places.ts';

/**
 * The channel is answered before the window opens, so the page's first question finds its handler.
 * The home root is among the registry's roots although it must not turn up as a place.
 */
async function openPage(path: string, chosen: string[] = []): Promise<PageRequests> {
  const page = Promise.withResolvers<PageRequests>();
  const shell = createMemoryShell({ page: (bridge) => page.resolve(createPageRequests(bridge)) });
  onTestFinished(() => shell.close());
  const registry = { roots: () => ['/home/Qiv', ...chosen] };
  const log = { log: () => {} };
  answerPlaces({ shell, log, path, registry, homeRoot: '/home/Qiv', retryMilliseconds: 1 });
  await shell.openWindow({ route: '/', preload: '', arguments: [] });
  return page.promise;
}

test('the next start knows what the person has worked on, also when it couldn’t be written at first', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-places-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Nobody has made `data` yet, so writing fails until the test makes it.
  const path = join(folder, 'data', 'places.json');
  const page = await openPage(path);
  expect(await page.controlPlaces()).toBe(undefined);
  const lid = { root: '/lid', entry: 'lid.ts' };
  await expect(page.controlPlaces({ keep: lid })).rejects.toThrow();
  // Both calls reject, yet both changes stay in memory, so the retry after a millisecond can write
  // them together.
  await expect(page.controlPlaces({ keep: { root: '/box' } })).rejects.toThrow();

  mkdirSync(join(folder, 'data')); // as when somebody makes room on a full disk
  await expect.poll(() => readFileSync(path, 'utf8')).toContain('/lid');
  const next = await openPage(path);
  const recent = [{ root: '/box' }, lid];
  expect(await next.controlPlaces()).toEqual({ last: { root: '/box' }, recent });
  const forgotten = { last: { root: '/box' }, recent: [lid] };
  // Forgetting takes `/box` off the list, but it stays `last` until the page closes it.
  expect(await next.controlPlaces({ forget: '/box' })).toEqual(forgotten);
  expect(await (await openPage(path)).controlPlaces()).toEqual(forgotten);
  await next.controlPlaces({ close: true });
  expect(await (await openPage(path)).controlPlaces()).toEqual({ recent: [lid] });
});

test('after an update from a version without a list, the folders that were chosen then are on it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-places-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'places.json');
  const page = await openPage(path, ['/vase', '/lid', '/shelf']);
  expect(await page.controlPlaces()).toBe(undefined); // so that the page hands over what the browser kept
  const lid = { root: '/lid', entry: 'lid.ts' };
  await page.controlPlaces({ keep: lid });
  // The roots end with the latest, so the list begins as shelf, lid, vase. Keeping `/lid` moves it
  // to the front and gives it its entry.
  const recent = [lid, { root: '/shelf' }, { root: '/vase' }];
  expect(await page.controlPlaces()).toEqual({ last: lid, recent });
  await page.controlPlaces({ forget: '/vase' });
  const next = await openPage(path, ['/vase', '/lid', '/shelf']);
  // Now there is a file, so the registry's roots no longer count and `/vase` doesn't come back.
  expect((await next.controlPlaces())?.recent).toEqual([lid, { root: '/shelf' }]);
});
