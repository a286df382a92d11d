/*
 * Tries the stored choice on real files. `openFolder` makes a temporary folder that is removed
 * when its test ends, and its `open` builds a preference over the one `telemetry.json` there.
 * Because `open` takes a server and an environment, a test can write through one preference and
 * look at the result through another, or in the raw file.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { nodeTelemetryPreference, serverOriginOf } from './preference.ts';

async function openFolder() {
  const configDir = await mkdtemp(join(tmpdir(), 'preference-'));
  onTestFinished(() => rm(configDir, { recursive: true }));
  const path = join(configDir, 'telemetry.json');
  const open = (apiOrigin = 'https://api.example/base', env = {}) =>
    nodeTelemetryPreference({ configDir, apiOrigin, env });
  return { path, open };
}

test('each server has its own choice, and the file keeps what else it has', async () => {
  const { path, open } = await openFolder();
  const preference = open();
  expect(preference.current()).toMatchObject({ preference: 'unset', source: 'default' });
  await writeFile(path, '{"theme":"dark","origins":{"https://b.example":"off"}}');
  // The first `current()` has only just looked at the file. Within that second the next one would
  // still say "unset" if `write` didn't make it look again.
  await preference.write('on');
  expect(preference.current()).toMatchObject({ preference: 'on', explicitOptIn: true });
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({
    theme: 'dark',
    origins: { 'https://b.example': 'off', 'https://api.example': 'on' },
  });
  if (process.platform !== 'win32') expect((await stat(path)).mode & 0o777).toBe(0o600);
  expect(open('https://b.example').current().preference).toBe('off');
  expect(open('https://c.example').current().preference).toBe('unset');
});

// Only an exact "1" after trimming counts for DO_NOT_TRACK, so "true" leaves the stored "on" in
// force. QIV_TELEMETRY can switch off but not on: its "on" doesn't outvote DO_NOT_TRACK.
test.each([
  [{ DO_NOT_TRACK: ' 1 ' }, 'do-not-track'],
  [{ DO_NOT_TRACK: 'true' }, 'config'],
  [{ QIV_TELEMETRY: ' Off' }, 'env'],
  [{ QIV_TELEMETRY: 'on', DO_NOT_TRACK: '1' }, 'do-not-track'],
])('%j is decided by: %s', async (env, source) => {
  const { open } = await openFolder();
  await open().write('on');
  expect(open(undefined, env).current()).toMatchObject({
    source,
    preference: source === 'config' ? 'on' : 'off',
  });
});

test('a choice that can’t be read counts as "off" until there is a new one', async () => {
  const { path, open } = await openFolder();
  await writeFile(path, '{"origins":{"https://api.ex');
  const preference = open();
  expect(preference.current().preference).toBe('off');
  await preference.write('on');
  expect(preference.current().preference).toBe('on');
});

test('an address without a server is none', () => {
  expect(serverOriginOf('https://api.example/base')).toBe('https://api.example');
  // "localhost:3000" does parse, with "localhost:" as its scheme, but its origin is the text
  // "null".
  for (const address of [undefined, '', 'api.example', 'localhost:3000']) {
    expect(serverOriginOf(address)).toBeUndefined();
  }
});
