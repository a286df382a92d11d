/*
 * Drives windows over hand-made links instead of real connections. The tests play the browser
 * through the `LinkReceiver` that `accept` hands out: `receive` brings a message and `closed` ends
 * the connection. Faked timers make a minute pass at once, intervals in the tests of silence and
 * timeouts in those of closed tabs.
 */
import assert from 'node:assert/strict';
import { afterEach, test, vi } from 'vitest';
import type { Notice } from '../ports/notices.ts';
import { PortRegistry } from '../ports/registry.ts';
import type { LinkReceiver } from '../wire/links.ts';
import { askPage } from './ask-page.ts';
import { LinkWindow } from './link-window.ts';
import { PageChannels } from './page-channels.ts';

afterEach(() => void vi.useRealTimers());

/** How the page of a browser on another computer reaches this one's ports. */
const elsewhere = (address: string) => address;

function createWindow(relayed?: typeof elsewhere) {
  const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
  const page = new LinkWindow(surroundings, '/', () => '', relayed);
  const openTab = (): LinkReceiver => {
    let tab: LinkReceiver;
    // `accept` calls this back before it returns, so `tab` is set by the time it is given out.
    page.accept((receiver) => ((tab = receiver), { send() {}, end() {} }));
    return tab!;
  };
  return { page, openTab };
}

test('a page that sends what it likes breaks nothing, and speaks for no port that it was not given', async () => {
  const [registry, channels] = [new PortRegistry(), new PageChannels()];
  const notices: Notice[] = [];
  const holder = { tell: (notice: Notice) => notices.push(notice) };
  // The channel has the ends `foreign0` and `foreign1`, both held by `holder` and neither by the
  // page.
  registry.report(holder, { type: 'create', channel: 'foreign' });

  const page = new LinkWindow({ registry, channels }, '/', () => '');
  const opened = Promise.withResolvers<LinkReceiver>();
  page.accept((receiver) => {
    opened.resolve(receiver);
    return { send() {}, end() {} };
  });
  const answer = askPage(channels, page, 'question', undefined);
  const { receive } = await opened.promise;
  // `place` without its fields still leaves strings, as both go through `String`. `attach` and
  // `drop` fail the check of who holds the end, and `hold` and `ship` have no case in the window's
  // switch.
  for (const data of [
    null,
    5,
    { type: 'send', channel: '~answer' },
    { type: 'place' },
    { type: 'create', channel: 'foreign' },
    { type: 'attach', end: 'foreign0' },
    { type: 'drop', end: 'foreign0' },
    { type: 'hold', ticket: 'foreign0.1' },
    { type: 'ship', ticket: 'foreign1.1', via: 'foreign0' },
  ]) {
    receive({ data, parts: [], ports: [] });
  }
  assert.equal(typeof page.title, 'string');
  await page.close();
  // The question was never answered, so closing the page has to settle it, with undefined.
  assert.equal(await answer, undefined);
  assert.deepEqual(notices, []);
  // The true holder's drop still brings the notice for the other end, which shows that the page's
  // own `drop` of `foreign0` changed nothing.
  registry.report(holder, { type: 'drop', end: 'foreign0' });
  assert.deepEqual(notices, [{ type: 'gone', end: 'foreign1' }]);
});

test('a page hangs once it answers no more, but not while it loads', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { page } = createWindow();
  const events: string[] = [];
  page.on('unresponsive', () => events.push('unresponsive'));
  // No document has connected, so this waits until the hang watch gives up and settles it.
  const answers = page.answers();
  vi.advanceTimersByTime(60_000);
  assert.equal(await answers, false); // whoever wants to ask it looks for another page
  assert.deepEqual(events, []);

  page.accept(() => ({ send() {}, end() {} }));
  assert.equal(await page.answers(), true);
  vi.advanceTimersByTime(60_000);
  // The link swallowed the pings and no pong came, so this time the silence counts as a hang and
  // the event is emitted.
  assert.equal(await page.answers(), false);
  assert.deepEqual(events, ['unresponsive']);
  await page.close();
});

test('a browser on another computer is lost while it is silent, though its tunnel keeps the connection', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { page, openTab } = createWindow(elsewhere);
  const tab = openTab();
  assert.equal(page.isLost, false);
  vi.advanceTimersByTime(60_000);
  assert.equal(page.isLost, true);
  // One pong is enough to undo the loss, on the same connection.
  tab.receive({ data: { type: 'pong' }, parts: [], ports: [] });
  assert.equal(page.isLost, false);
});

test('a link’s window stays open while a tab that was replaced could go on', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { page, openTab } = createWindow();
  const replaced = new EventTarget();
  openTab();
  const second = openTab();
  // `second` took the first tab's place, and `replaced` stands for the connection that the first
  // tab still has.
  page.replacedWaits(replaced as never);
  second.closed();
  vi.advanceTimersByTime(60_000);
  assert.equal(page.isClosed, false);

  replaced.dispatchEvent(new Event('close')); // as it loads anew
  const anew = openTab();
  vi.advanceTimersByTime(60_000);
  assert.equal(page.isClosed, false);

  // Now neither a tab nor a waiting connection is left, so the window closes within the minute.
  anew.closed();
  vi.advanceTimersByTime(60_000);
  assert.equal(page.isClosed, true);
});

test('a link’s window waits for a replaced tab on another computer, too, whose network is gone', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { page, openTab } = createWindow(elsewhere);
  const tab = openTab();
  const replaced = new EventTarget();
  page.replacedWaits(replaced as never);
  tab.closed();
  // Code 1006 means that the connection broke without a closing handshake, so the tab may still be
  // there. The close event in the test before has no code.
  replaced.dispatchEvent(Object.assign(new Event('close'), { code: 1006 }));
  vi.advanceTimersByTime(60_000);
  assert.equal(page.isClosed, false);
});

test('a link’s window waits for a browser on another computer whose network is gone', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const isClosedAfterLoss = (relayed?: typeof elsewhere) => {
    const { page, openTab } = createWindow(relayed);
    // `true` reports a connection lost without a word of the browser; the plain `closed()` below
    // is an ordinary end.
    openTab().closed(true);
    vi.advanceTimersByTime(60_000);
    if (page.isClosed) return true;
    assert.equal(page.isLost, true); // so whoever quits doesn't wait for it
    openTab().closed(); // the network is back, and the person closes the tab
    vi.advanceTimersByTime(60_000);
    assert.equal(page.isClosed, true);
    return false;
  };
  assert.equal(isClosedAfterLoss(elsewhere), false);
  assert.equal(isClosedAfterLoss(), true);
});
