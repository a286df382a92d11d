import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import type { Notice } from '../ports/notices.ts';
import { PortRegistry } from '../ports/registry.ts';
import type { LinkReceiver } from '../wire/links.ts';
import { askPage } from './ask-page.ts';
import { LinkWindow } from './link-window.ts';
import { PageChannels } from './page-channels.ts';

test('a page that sends what it likes breaks nothing, and speaks for no port that it was not given', async () => {
  const [registry, channels] = [new PortRegistry(), new PageChannels()];
  const notices: Notice[] = [];
  const holder = { tell: (notice: Notice) => notices.push(notice) };
  registry.report(holder, { type: 'create', channel: 'foreign' });

  const page = new LinkWindow({ registry, channels }, '/', () => '');
  const opened = Promise.withResolvers<LinkReceiver>();
  page.accept((receiver) => {
    opened.resolve(receiver);
    return { send() {}, end() {} };
  });
  const answer = askPage(channels, page, 'question', undefined);
  const { receive } = await opened.promise;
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
  assert.equal(await answer, undefined);
  assert.deepEqual(notices, []);
  registry.report(holder, { type: 'drop', end: 'foreign0' });
  assert.deepEqual(notices, [{ type: 'gone', end: 'foreign1' }]);
});

test('a page hangs once it answers no more, but not while it loads', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
    const page = new LinkWindow(surroundings, '/', () => '');
    const events: string[] = [];
    page.on('unresponsive', () => events.push('unresponsive'));
    const answers = page.answers();
    vi.advanceTimersByTime(60_000);
    assert.equal(await answers, false); // whoever wants to ask it looks for another page
    assert.deepEqual(events, []);

    page.accept(() => ({ send() {}, end() {} }));
    assert.equal(await page.answers(), true);
    vi.advanceTimersByTime(60_000);
    assert.equal(await page.answers(), false);
    assert.deepEqual(events, ['unresponsive']);
    await page.close();
  } finally {
    vi.useRealTimers();
  }
});

test('a browser on another computer is lost while it is silent, though its tunnel keeps the connection', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
    const relayed = (address: string) => address;
    const page = new LinkWindow(surroundings, '/', () => '', relayed);
    let tab: LinkReceiver;
    page.accept((receiver) => ((tab = receiver), { send() {}, end() {} }));
    assert.equal(page.isLost, false);
    vi.advanceTimersByTime(60_000);
    assert.equal(page.isLost, true);
    tab!.receive({ data: { type: 'pong' }, parts: [], ports: [] });
    assert.equal(page.isLost, false);
  } finally {
    vi.useRealTimers();
  }
});

test('a link’s window stays open while a tab that was replaced could go on', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
    const page = new LinkWindow(surroundings, '/', () => '');
    const tabs: LinkReceiver[] = [];
    const openTab = () => page.accept((tab) => (tabs.push(tab), { send() {}, end() {} }));
    const replaced = new EventTarget();
    openTab();
    openTab();
    page.replacedWaits(replaced as never);
    tabs[1]!.closed();
    vi.advanceTimersByTime(60_000);
    assert.equal(page.isClosed, false);

    replaced.dispatchEvent(new Event('close')); // as it loads anew
    openTab();
    vi.advanceTimersByTime(60_000);
    assert.equal(page.isClosed, false);

    tabs[2]!.closed();
    vi.advanceTimersByTime(60_000);
    assert.equal(page.isClosed, true);
  } finally {
    vi.useRealTimers();
  }
});

test('a link’s window waits for a replaced tab on another computer, too, whose network is gone', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
    const relayed = (address: string) => address;
    const page = new LinkWindow(surroundings, '/', () => '', relayed);
    let tab: LinkReceiver;
    page.accept((receiver) => ((tab = receiver), { send() {}, end() {} }));
    const replaced = new EventTarget();
    page.replacedWaits(replaced as never);
    tab!.closed();
    replaced.dispatchEvent(Object.assign(new Event('close'), { code: 1006 }));
    vi.advanceTimersByTime(60_000);
    assert.equal(page.isClosed, false);
  } finally {
    vi.useRealTimers();
  }
});

test('a link’s window waits for a browser on another computer whose network is gone', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const isClosedAfterLoss = (relayed?: (address: string) => string) => {
      const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
      const page = new LinkWindow(surroundings, '/', () => '', relayed);
      const tabs: LinkReceiver[] = [];
      const openTab = () => page.accept((tab) => (tabs.push(tab), { send() {}, end() {} }));
      openTab();
      tabs[0]!.closed(true);
      vi.advanceTimersByTime(60_000);
      if (page.isClosed) return true;
      assert.equal(page.isLost, true); // so whoever quits doesn't wait for it
      openTab(); // the network is back, and the person closes the tab
      tabs[1]!.closed();
      vi.advanceTimersByTime(60_000);
      assert.equal(page.isClosed, true);
      return false;
    };
    assert.equal(
      isClosedAfterLoss((address) => address),
      false,
    );
    assert.equal(isClosedAfterLoss(), true);
  } finally {
    vi.useRealTimers();
  }
});
