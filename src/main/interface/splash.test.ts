/*
 * Covers both halves of the splash: a page in a memory shell sends a picture that keepSplash
 * records, and showSplash decides at the next start whether to show it. The two meet only in the
 * record at `path`, which some tests damage or write themselves. Keeping goes on after the page's
 * call has returned, so the tests poll for the file before they go on.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { contentDigestOf } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import type { Splash } from '@zorlen/desktop-shell';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import { createPageRequests } from '@zorlen/page-channels';
import type { KeptSplash, PageRequests } from '@zorlen/page-channels';
import { beforeEach, onTestFinished, test } from 'vitest';
import { keepSplash, showSplash } from './splash.ts';

const picture: Splash = {
  image: 'data:image/webp;base64,UklGRg==',
  place: { x: 1, y: 2, width: 3, height: 4 },
  window: { width: 5, height: 6 },
  isDark: true,
  ground: 'rgb(1, 2, 3)',
};

let root: string;
let path: string;
let model: string;
let kept: KeptSplash;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'qiv-splash-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  path = join(root, 'splash.json');
  model = join(root, 'box.js');
  writeFileSync(model, 'a box');
  // The digest of box.js matches the file just written, and size.js is recorded as missing and
  // doesn't exist. The folder therefore counts as the same until a test changes either.
  const files = { 'box.js': contentDigestOf(Buffer.from('a box')), 'size.js': 'missing' } as const;
  kept = { root, files, picture };
});

// Each row has a change made between keeping the picture and the next start, and whether the
// picture is still shown after it.
for (const [what, change, isShown] of [
  ['is there at the next start', () => {}, true],
  ['is gone when a file has changed', () => writeFileSync(model, 'a ball'), false],
  ['is gone when a missing file has come', () => writeFileSync(join(root, 'size.js'), ''), false],
  ['is gone when its record is damaged', () => writeFileSync(path, '{"root":'), false],
] as const) {
  test(`the picture of the last model ${what}`, async () => {
    const page = await openPage();
    page.keepSplash(kept);
    await eventually(() => assert.ok(existsSync(path)));
    change();
    assert.deepEqual(await shownAtStart(), isShown ? [picture] : []);
  });
}

test('no picture is shown of a folder that isn’t trusted any more, nor one that a page has dropped', async () => {
  const page = await openPage();
  page.keepSplash(kept);
  await eventually(() => assert.ok(existsSync(path)));
  // This start shows nothing but leaves the record in place, so its removal below is the page's
  // doing.
  assert.deepEqual(await shownAtStart(false), []);
  page.keepSplash();
  await eventually(() => assert.ok(!existsSync(path)));
  assert.deepEqual(await shownAtStart(), []);
});

test('a model that takes long to compare doesn’t hold up the start', async () => {
  // This is above the 64 MiB that showSplash is ready to compare. The digest below is the right
  // one, so only the size can keep the picture back.
  const size = 70 * 1024 * 1024;
  truncateSync(model, 0);
  truncateSync(model, size); // all zeros, of which the disk keeps nothing
  const digest = createHash('sha256').update(Buffer.alloc(size)).digest('hex');
  const record: KeptSplash = { ...kept, files: { 'box.js': `sha256:${digest}` } };
  writeFileSync(path, JSON.stringify(record));
  assert.deepEqual(await shownAtStart(), []);
});

test('no picture is kept once another version may have drawn it', async () => {
  let isUnchanged = true;
  const page = await openPage(async () => isUnchanged);
  page.keepSplash(kept);
  await eventually(() => assert.ok(existsSync(path)));
  // The earlier record has to go as well: a request that may not be kept removes the file instead
  // of leaving the last picture there.
  isUnchanged = false;
  page.keepSplash(kept);
  await eventually(() => assert.ok(!existsSync(path)));
});

/**
 * Listens before the window opens, so that no message of the page is missed, and gives the
 * requests that the page can send.
 */
async function openPage(isProgramUnchanged = async () => true): Promise<PageRequests> {
  const opened = Promise.withResolvers<PageRequests>();
  const shell = createMemoryShell({ page: (bridge) => opened.resolve(createPageRequests(bridge)) });
  keepSplash({ shell, log: { log: () => {} }, path, isProgramUnchanged });
  await shell.openWindow({ route: '/', preload: '', arguments: [] });
  return opened.promise;
}

/**
 * Plays one start and gives the pictures shown in it: one or none. The stub comes after the memory
 * shell's members, so it takes the place of any `showSplash` there.
 */
async function shownAtStart(isTrusted = true): Promise<Splash[]> {
  const shown: Splash[] = [];
  const shell = {
    ...createMemoryShell(),
    showSplash: async (splash: Splash) => void shown.push(splash),
  };
  await showSplash({
    shell,
    registry: { isTrusted: () => isTrusted },
    log: { log: () => {} },
    path,
  });
  return shown;
}
