import { EventEmitter } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import type { MessageBox, ShellPort, WebDownload, WebView } from '@zorlen/desktop-shell';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import type { MemoryShell, MemoryWindow } from '@zorlen/desktop-shell/memory';
import { createBrowserBridge } from '@zorlen/page-channels';
import type { BrowserSnapshot, QivBrowser } from '@zorlen/page-channels';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { browserAddress } from './browser-address.ts';
import { installBrowserHost } from './browser-host.ts';

/** A page whose loads end when the test says so. */
class PlayedView extends EventEmitter {
  place = {
    url: 'about:blank',
    title: '',
    isLoading: false,
    canGoBack: false,
    canGoForward: false,
  };
  readonly loads: (PromiseWithResolvers<void> & { readonly url: string })[] = [];
  size: unknown;
  port: ShellPort | undefined;
  isClosed = false;

  load(url: string): Promise<void> {
    const load = Promise.withResolvers<void>();
    this.loads.push({ ...load, url });
    return load.promise;
  }

  arrive(title = 'A page'): void {
    const { url, resolve } = this.loads.at(-1)!;
    this.place = { ...this.place, url, title };
    resolve();
  }

  async resize(size: unknown): Promise<void> {
    this.size = size;
  }

  show(port: ShellPort): void {
    this.port = port;
    port.start();
  }

  async stop(): Promise<void> {
    this.loads.at(-1)!.reject(new Error('net::ERR_ABORTED'));
  }

  async close(): Promise<void> {
    this.isClosed = true;
  }

  capture = async (): Promise<Uint8Array> => Uint8Array.of(0xff, 0xd8);
  print = async (): Promise<Uint8Array> => Buffer.from('%PDF');
}

class PlayedDownload extends EventEmitter implements WebDownload {
  readonly name: string;
  received = 0;
  total = 0;
  state: WebDownload['state'] = 'progressing';
  path: string | undefined;

  constructor(name = 'drawing.dxf') {
    super();
    this.name = name;
  }

  saveAs(path: string): void {
    this.path = path;
  }

  cancel = (): void => this.end('cancelled');

  end(state: WebDownload['state']): void {
    this.state = state;
    this.emit('progress');
  }
}

let folder: string;
let shell: MemoryShell;
let window: MemoryWindow;
let browser: QivBrowser;
let views: PlayedView[];
let pushed: BrowserSnapshot | undefined;
let clearing: PromiseWithResolvers<void>;
let suggested: (string | undefined)[];
let boxes: MessageBox[];
/** The button that is pressed where a box has it. */
let pressed: string;
let printers: string[];
let printed: string[];
let saved: string[];

async function start(): Promise<void> {
  shell = createMemoryShell({
    page(bridge) {
      browser = createBrowserBridge(bridge, () => 2);
      browser.subscribe((snapshot) => (pushed = snapshot));
    },
    webViews: {
      async open() {
        const view = new PlayedView();
        views.push(view);
        return view as unknown as WebView;
      },
      clearData: () => clearing.promise,
    },
    dialogs: {
      async save(dialog) {
        suggested.push(dialog.suggested);
        return join(folder, 'chosen');
      },
      async message(box) {
        boxes.push(box);
        const index = box.buttons.indexOf(pressed);
        return index === -1 ? box.buttons.length - 1 : index;
      },
    },
    system: {
      printers: async () => printers,
      print: async (pdf, printer) => void printed.push(`${Buffer.from(pdf)} on ${printer}`),
    },
  });
  installBrowserHost({
    shell,
    saved: (path) => void saved.push(path),
    log: { log() {} },
    profilePath: join(folder, 'browser.json'),
  });
  window = await shell.openWindow({ route: '/', preload: '', arguments: [] });
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-browser-'));
  [views, suggested, boxes, pushed] = [[], [], [], undefined];
  [printers, printed, saved, pressed] = [[], [], [], ''];
  clearing = Promise.withResolvers();
  await start();
});
afterEach(async () => {
  await shell.close();
  rmSync(folder, { recursive: true });
});

/** Opens a tab at an address, and gives its id and view once it loads. */
async function open(input: string): Promise<[id: string, view: PlayedView]> {
  const count = views.length;
  const { activeTabId } = await browser.command({ kind: 'new-tab', input });
  await eventually(() => expect(views[count]?.loads).toHaveLength(1));
  return [activeTabId!, views[count]!];
}
const snapshot = () => browser.command({ kind: 'snapshot' });
const viewport = (tabId: string, leaseId: string, visible = true) =>
  browser.command({
    kind: 'viewport',
    tabId,
    leaseId,
    visible,
    x: 0,
    y: 0,
    width: 400.5,
    height: 300,
  });

test('a page is printed where the person wants it', async () => {
  const [tabId, view] = await open('example.com');
  view.arrive();
  const print = () => browser.command({ kind: 'action', tabId, action: 'print' });
  printers = ['Office', 'Laser'];
  await print(); // and thinks better of it
  pressed = 'Laser';
  await print();
  expect([printed, suggested]).toEqual([['%PDF on Laser'], []]);

  pressed = 'Into a PDF file …';
  await print();
  printers = []; // then nothing is asked
  await print();
  expect([suggested, boxes.length]).toEqual([['page.pdf', 'page.pdf'], 3]);
  expect(readFileSync(join(folder, 'chosen'), 'utf8')).toBe('%PDF');

  [printers, pressed] = [['Laser'], 'Laser'];
  view.print = async () => Promise.reject(new Error('Too long'));
  await expect(print()).rejects.toThrow('Printing could not be completed.');
});

test('what a person types becomes an address or a search', () => {
  const expected = {
    ' LocalHost:8080/a ': 'http://localhost:8080/a',
    '127.0.0.1': 'http://127.0.0.1/',
    '[::1]:80/x': 'http://[::1]/x',
    'example.com': 'https://example.com/',
    'http://example.com': 'http://example.com/',
    'M3 thread': 'https://duckduckgo.com/?q=M3+thread',
    stepper: 'https://duckduckgo.com/?q=stepper',
    '1.2.3.4.5': 'https://duckduckgo.com/?q=1.2.3.4.5',
  };
  for (const [input, address] of Object.entries(expected)) {
    expect(browserAddress(input, 'none')).toBe(address);
  }
  expect(browserAddress('M3 & M4', 'google')).toBe('https://www.google.com/search?q=M3+%26+M4');
  for (const input of ['', ' \n ', 'a\0b', 'x'.repeat(8193)]) {
    expect(() => browserAddress(input, '')).toThrow('Enter a web address or search term.');
  }
  for (const input of [
    'file:///etc/passwd',
    'javascript:alert(1)',
    'ftp://example.com/',
    'mailto:somebody@example.com',
    'https://me:secret@example.com',
  ]) {
    expect(() => browserAddress(input, '')).toThrow('Only http and https web addresses');
  }
  expect(() => browserAddress('me@example.com', '')).toThrow('without a username or password');
});

describe('a tab', () => {
  test('tells where it is, also when its page leads on', async () => {
    const [id, view] = await open('example.com');
    const asked = { id, url: 'https://example.com/', isLoading: true };
    expect(pushed).toMatchObject({ activeTabId: id, tabs: [asked] });
    view.emit('changed'); // still of the page before
    expect((await snapshot()).tabs).toMatchObject([asked]);
    view.arrive('Example');
    await eventually(() =>
      expect(pushed!.tabs).toMatchObject([{ ...asked, title: 'Example', isLoading: false }]),
    );
    view.place = { ...view.place, url: 'https://example.com/next', canGoBack: true };
    view.emit('changed');
    await eventually(() =>
      expect(pushed!.tabs).toMatchObject([{ url: 'https://example.com/next', canGoBack: true }]),
    );
  });

  test('tells that a page did not come, unless it was stopped or another one is asked for', async () => {
    const [tabId, view] = await open('example.com');
    await browser.command({ kind: 'action', tabId, action: 'stop' });
    await browser.command({ kind: 'navigate', tabId, input: 'example.org' });
    await browser.command({ kind: 'navigate', tabId, input: 'example.net' });
    await eventually(() => expect(view.loads).toHaveLength(3));
    view.loads[1]!.reject(new Error('net::ERR_TIMED_OUT'));
    const { tabs } = await snapshot();
    expect(tabs).toMatchObject([{ url: 'https://example.net/', isLoading: true }]);
    expect(tabs[0]!.error).toBeUndefined();

    view.loads[2]!.reject(new Error('net::ERR_NAME_NOT_RESOLVED'));
    const error = 'Couldn’t load this page. Check the address and your connection, then reload.';
    await eventually(() => expect(pushed!.tabs).toMatchObject([{ error, isLoading: false }]));
    await browser.command({ kind: 'action', tabId, action: 'reload' });
    expect(view.loads.at(-1)!.url).toBe('https://example.net/');
    view.loads.at(-1)!.reject(new Error('net::ERR_INVALID_AUTH_CREDENTIALS'));
    await eventually(() => expect(pushed!.tabs[0]!.error).toContain('a name and a password'));
  });

  test('is seen by whoever showed it last', async () => {
    const [tabId, view] = await open('example.com');
    const [first, second] = [randomUuid(), randomUuid()];
    const ports: MessagePort[] = [];
    browser.onView(first, (port) => ports.push(port));
    browser.onView(second, (port) => ports.push(port));
    await Promise.all([viewport(tabId, first), viewport(tabId, first)]);
    expect(view.size).toMatchObject({ width: 400, height: 300, pixelRatio: 2 });
    await viewport(tabId, second);
    await eventually(() => expect(ports).toHaveLength(2));
    await viewport(tabId, first, false);
    const told: unknown[] = [];
    ports[1]!.addEventListener('message', ({ data }) => told.push(data));
    ports[1]!.start();
    const { port } = view;
    port?.postMessage('a frame');
    await eventually(() => expect(told).toEqual(['a frame']));
    const closed = new Promise((resolve) => ports[1]!.addEventListener('close', resolve));
    await browser.command({ kind: 'detach', leaseId: second });
    await closed;
  });

  test('gives its place to the first one that is left, and all end with the page', async () => {
    const [first] = await open('a.example');
    const [second] = await open('b.example');
    const [third, view] = await open('c.example');
    const { activeTabId } = await browser.command({ kind: 'close-tab', tabId: third });
    expect(activeTabId).toBe(first);
    await eventually(() => expect(view.isClosed).toBe(true));
    await expect(browser.command({ kind: 'select-tab', tabId: third })).rejects.toThrow(
      'This browser tab is closed.',
    );
    await browser.command({ kind: 'select-tab', tabId: second });
    await window.reload();
    await eventually(() => expect(views.every(({ isClosed }) => isClosed)).toBe(true));
    expect(await snapshot()).toMatchObject({ tabs: [] });
  });

  test('opens what its page opens, but no address that holds a password', async () => {
    const [, view] = await open('example.com');
    view.emit('popup', 'https://me:secret@example.com/');
    view.emit('popup', 'https://example.com/manual.pdf');
    await eventually(() => expect(views).toHaveLength(2));
    expect((await snapshot()).tabs.map(({ url }) => url)).toEqual([
      'https://example.com/',
      'https://example.com/manual.pdf',
    ]);
  });

  test('can be kept from asking on and on', async () => {
    const [tabId, view] = await open('example.com');
    const answers: boolean[] = [];
    const ask = async (kind: string) => {
      const count = answers.length + 1;
      view.emit('question', {
        kind,
        message: 'Sure?',
        answer: (accept: boolean) => answers.push(accept),
      });
      await eventually(() => expect(answers).toHaveLength(count));
    };
    await ask('confirm'); // hidden
    await viewport(tabId, randomUuid());
    for (const kind of ['prompt', 'confirm', 'alert', 'alert']) await ask(kind);
    expect(boxes.map(({ message, buttons }) => [message, buttons])).toEqual([
      ['example.com says:', ['OK', 'Cancel']],
      ['example.com says:', ['OK', 'Silence this tab']],
    ]);
  });

  test('is pictured only as long as it stays where it is', async () => {
    const [tabId, view] = await open('example.com');
    view.arrive();
    const capture = () => browser.command({ kind: 'capture-preview', tabId });
    const url = 'https://example.com/';
    expect(await capture()).toMatchObject({
      preview: { tabId, url, dataUrl: 'data:image/jpeg;base64,/9g=' },
    });
    view.capture = async () => {
      await browser.command({ kind: 'navigate', tabId, input: 'example.org' });
      return Uint8Array.of(1);
    };
    expect(await capture()).not.toHaveProperty('preview');
  });
});

test('downloads go where the person says, a hundred at a time', async () => {
  const [, view] = await open('example.com');
  const items = [new PlayedDownload('..\\..\\x/../autostart.sh')];
  while (items.length < 100) items.push(new PlayedDownload());
  for (const item of items) view.emit('download', item);
  await eventually(() => expect(items[0]!.path).toBe(join(folder, 'chosen')));
  expect(suggested[0]).toBe('autostart.sh');

  const tooMany = new PlayedDownload();
  view.emit('download', tooMany);
  expect(tooMany.state).toBe('cancelled');
  items[0]!.end('completed');
  expect(saved).toEqual([join(folder, 'chosen')]);
  view.emit('download', new PlayedDownload('last.dxf'));
  const { downloads } = await snapshot();
  expect(downloads).toHaveLength(100);
  expect(downloads.at(-1)).toMatchObject({ name: 'last.dxf', state: 'progressing' });

  await browser.command({ kind: 'cancel-download', downloadId: downloads[0]!.id });
  expect(items[1]!.state).toBe('cancelled');
  await window.close();
  await eventually(() => expect(items.at(-1)!.state).toBe('cancelled'));
});

test('history and settings outlive a restart, until they are cleared', async () => {
  const [, view] = await open('example.com');
  view.arrive('Example');
  const history = [{ url: 'https://example.com/', title: 'Example' }];
  await eventually(async () => expect(await snapshot()).toMatchObject({ history }));
  const settings = { searchEngine: 'bing' };
  await browser.command({ kind: 'settings', settings });
  await shell.close();
  await start();
  expect(await snapshot()).toMatchObject({ history, settings, tabs: [] });

  await open('example.com');
  const item = new PlayedDownload();
  views.at(-1)!.emit('download', item);
  expect(await browser.command({ kind: 'clear-data', scope: 'history' })).toMatchObject({
    history: [],
    tabs: [{ url: 'https://example.com/' }],
    downloads: [{ name: 'drawing.dxf' }],
  });
  const cleared = browser.command({ kind: 'clear-data', scope: 'all' });
  await expect(snapshot()).rejects.toThrow('Browsing data is being cleared. Try again shortly.');
  expect(item.state).toBe('cancelled');
  clearing.resolve();
  expect(await cleared).toMatchObject({ tabs: [], downloads: [], settings });
});

test('commands are read strictly', async () => {
  const [tabId] = await open('example.com');
  for (const command of [
    undefined,
    { kind: 'snapshot', more: 1 },
    { kind: 'new-tab', input: 'x'.repeat(8193) },
    { kind: 'zoom', tabId, factor: 3.1 },
    { kind: 'action', tabId, action: 'delete' },
  ]) {
    await expect(browser.command(command as never)).rejects.toThrow();
  }
  await expect(browser.command({ kind: 'action', tabId, action: 'devtools' })).rejects.toThrow(
    'no developer tools',
  );
});
