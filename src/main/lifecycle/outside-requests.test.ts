/*
 * Passes arguments to `receive`, as a launch would, and checks what becomes of them in a window
 * held in memory. Log, focus, sign-in and page all write into one list of events, whose order
 * tells what happened. `receive` isn't awaited, so the tests ask repeatedly until the expected
 * state is there.
 */
import assert from 'node:assert/strict';
import { eventually } from '@zorlen/core/testing';
import { createPageRequests } from '@zorlen/page-channels';
import { beforeEach, test } from 'vitest';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import type { MemoryWindow } from '@zorlen/desktop-shell/memory';
import { createOutsideRequests } from './outside-requests.ts';
import type { OutsideRequestOptions } from './outside-requests.ts';

let window: MemoryWindow;
let events: unknown[];
let queued: string[];
let isQuitting: boolean;
beforeEach(async () => {
  // The functions below read these variables when they are called, so new arrays for each test
  // reach them as well.
  [events, queued, isQuitting] = [[], [], false];
  const shell = createMemoryShell({
    page(bridge) {
      const page = createPageRequests(bridge);
      page.onNavigate((route) => events.push(route));
      page.onHostHandOff((host) => events.push(host));
    },
  });
  window = await shell.openWindow({ route: '/', preload: '', arguments: [] });
});

const open = (options: Partial<OutsideRequestOptions> = {}) =>
  createOutsideRequests({
    log: { log: (_level, event, detail) => events.push(event, detail) },
    mainWindow: { ensure: async () => window, focus: async () => void events.push('focus') },
    openFiles: {
      enqueue: (paths) => queued.push(...paths),
      // True only once an `.stl` is queued; a queue with nothing but `/gear.step` has nothing to
      // import. The last test relies on this.
      hasPending: () => queued.some((path) => path.endsWith('.stl')),
    },
    signIn: { ready: Promise.resolve(), handleCallback: async () => events.push('signed in') > 0 },
    isSafeMode: false,
    // Read at each call, so that a test can begin and end a quit midway.
    isQuitting: () => isQuitting,
    ...options,
  });

const token = 'abcdefgh';

test('links lead the page somewhere, or send it there', async () => {
  const { receive } = open();
  receive(['--flag', 'qiv://machines/a/b']);
  await eventually(() => assert.equal(events.at(-1), '/machines/a/b'));
  receive([`qiv://host/localhost:80?code=${token}`]);
  const host = { origin: 'http://localhost:80', code: token };
  await eventually(() => assert.deepEqual(events.at(-1), host));
  receive(['QIV://invitations/x']);
  await eventually(() => assert.equal(window.route, '/invitations/x'));
});

test('a refused link is told without what it says', async () => {
  open().receive(['qiv://secret/abc']);
  const detail = { target: 'secret', length: 16 };
  await eventually(() => assert.deepEqual(events, ['deep-link.refused', detail, 'focus']));
});

test('in safe mode only a sign-in goes on', async () => {
  const { receive } = open({ isSafeMode: true });
  receive(['/gear.stl', 'qiv://invitations/x']);
  receive([`qiv://auth/callback?ott=${token}&state=${token}`]);
  // One focus for each `receive`, although the first one brought two arguments that were both
  // ignored.
  await eventually(() => assert.equal(events.filter((event) => event === 'focus').length, 2));
  assert.equal(events.includes('signed in'), true);
  assert.equal(events.includes('deep-link.ignored-in-safe-mode'), true);
  assert.deepEqual([window.route, queued], ['/', []]);
});

test('the last link of a quit is opened if the application stays', async () => {
  const { receive, openHeldLink } = open();
  isQuitting = true;
  receive(['qiv://invitations/first']);
  receive(['qiv://invitations/last']);
  // Both links bring the window forward, but neither is opened yet. Only the last is kept, so
  // `first` is lost.
  await eventually(() => assert.deepEqual(events, ['focus', 'focus']));
  isQuitting = false;
  openHeldLink();
  await eventually(() => assert.equal(window.route, '/invitations/last'));
});

test('opened files are shown by the page that imports them', async () => {
  const { receive } = open();
  receive(['/gear.step']);
  receive(['/gear.stl']);
  await eventually(() => assert.deepEqual(events, ['focus']));
  assert.equal(window.route, '/import?desktop-open=1');
  receive(['/other.stl']);
  // Nothing is expected to change, so asking repeatedly would succeed at once. A turn of the event
  // loop gives a second focus the chance to show up.
  await new Promise(setImmediate);
  assert.deepEqual(events, ['focus']);
});
