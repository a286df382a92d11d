/*
 * Sends Quick Look requests from a page to the real handler, with a shell in memory in place of
 * the desktop. The tests cover what is shown, what stays on disk, and the refusals. Each one gets
 * a fresh folder, in which the project 'box' is admitted, while 'data' and 'secret' lie outside
 * it.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import { createPageRequests } from '@zorlen/page-channels';
import type { PageRequests, QuickLookRequest } from '@zorlen/page-channels';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createProjectRootRegistry } from '../admission/roots.ts';
import { answerQuickLook } from '../requests/quick-look.ts';
import { parseDisplayName } from './checks.ts';

let folder: string;
let shown: string[];
const at = (name: string) => join(folder, name);
/**
 * The four bytes that begin a ZIP entry and one more, which is all that the check asks for.
 */
const usdz = new Uint8Array([0x50, 0x4b, 3, 4, 9]);

beforeEach(() => {
  // The temporary folder can itself be reached through a link. Files are shown by their real path,
  // so the expected paths must be real too.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-quick-look-')));
  shown = [];
  for (const name of ['box', 'data']) mkdirSync(at(name));
  writeFileSync(at('box/part.step'), '');
  writeFileSync(at('secret'), '');
  // Lies in the project but leads out of it.
  symlinkSync(at('secret'), at('box/link'));
});
afterEach(() => rmSync(folder, { recursive: true }));

async function openPage(platform: NodeJS.Platform) {
  // Set when the shell makes the page for the window, so it can be used once openWindow has
  // finished.
  let page: PageRequests | undefined;
  const shell = createMemoryShell({
    page: (bridge) => void (page = createPageRequests(bridge)),
    system: {
      // The returned function takes the path off again, so the list holds what is open at the
      // moment.
      previewFile(path) {
        shown.push(path);
        return () => shown.splice(shown.indexOf(path), 1);
      },
    },
  });
  const registry = createProjectRootRegistry();
  registry.admit(at('box'));
  const log = { log: () => undefined };
  answerQuickLook({ shell, log, registry, authorityDirectory: at('data'), platform });
  const window = await shell.openWindow({ route: '/', preload: '', arguments: [] });
  return { window, look: (request: QuickLookRequest) => page!.quickLook(request) };
}

test('a page shows files of its project and models that it converted, one at a time', async () => {
  const stale = at('data/quick-look/session-old');
  mkdirSync(stale, { recursive: true });
  // One second after the start of 1970, so the session is far older than the day after which it
  // counts as stale.
  utimesSync(stale, 1, 1);
  const { window, look } = await openPage('darwin');
  expect(await look({ path: at('box/part.step') })).toEqual({ success: true });
  expect(shown).toEqual([at('box/part.step')]);

  // These would be written as Arm.usdz, Leg.usdz and model.usdz. Each replaces the one before, so
  // the last remains.
  for (const displayName of ['../Arm.USDZ', 'Leg', '.usdz']) {
    expect(await look({ bytes: usdz, displayName })).toEqual({ success: true });
  }
  // One session is left: the stale one is gone, and the three models shared a folder.
  const [session, ...others] = readdirSync(at('data/quick-look'));
  expect(others).toEqual([]);
  const generated = at(`data/quick-look/${session}/model.usdz`);
  expect(shown).toEqual([generated]);
  expect(new Uint8Array(readFileSync(generated))).toEqual(usdz);

  expect(await look({ action: 'close' })).toEqual({ success: true });
  expect(shown).toEqual([]);
  // Without a name it is shown as model.usdz. Closing the window must remove both the file and its
  // session folder.
  await look({ bytes: usdz });
  await window.close();
  expect([shown, readdirSync(at('data/quick-look'))]).toEqual([[], []]);
});

// The requests are functions because the folder is not yet known when this table is built.
test.for<[refusal: string, request: () => QuickLookRequest]>([
  ['Quick Look refused an untrusted file path', () => ({ path: at('secret') })],
  ['Quick Look refused an untrusted file path', () => ({ path: 'box/part.step' })],
  ['Quick Look refused a file that escapes its admitted root', () => ({ path: at('box/link') })],
  ['Quick Look path is not a file', () => ({ path: at('box') })],
  [
    'Quick Look displayName must be a non-empty string',
    () => ({ path: at('box/part.step'), displayName: ' ' }),
  ],
  ['Quick Look USDZ must be between 1 and 268435456 bytes', () => ({ bytes: new Uint8Array() })],
  ['Quick Look USDZ does not have a ZIP local-file header', () => ({ bytes: new Uint8Array(9) })],
])('%s', async ([refusal, request]) => {
  const { look } = await openPage('darwin');
  expect(await look(request())).toEqual({ success: false, error: refusal });
  expect(shown).toEqual([]);
});

test('elsewhere than on macOS it is refused', async () => {
  const { look } = await openPage('linux');
  const error = 'Quick Look is available only from the trusted macOS desktop renderer.';
  expect(await look({ path: at('box/part.step') })).toEqual({ success: false, error });
});

test('names for people hold no folders and no control characters, and end', () => {
  // The outer spaces go first, then all up to the last slash, then the control character.
  expect(parseDisplayName(' a/b\u0007c ', 'x')).toBe('bc');
  expect(parseDisplayName('n'.repeat(200), 'x')).toHaveLength(160);
  // Nothing is left after the slash, which is refused and not replaced by the fallback.
  expect(() => parseDisplayName('a/', 'x')).toThrow('empty after sanitization');
});
