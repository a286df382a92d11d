/*
 * Runs the real pip of the system against a tiny wheel made on the spot, so that the arguments,
 * the environment and the reading of pip's complaints are tested together. Each test has a
 * temporary folder and stubbed variables, both undone when it finishes. Where pip3 can't run, the
 * tests are skipped.
 */
import { spawnSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { downloadWheels } from './download-wheels.ts';

const python = '/usr/bin/python3';
const hasPip = canRun('/usr/bin/pip3');

/**
 * Writes the least that pip accepts as a wheel to the path in its first argument.
 */
const packTiny = `
import sys, zipfile
with zipfile.ZipFile(sys.argv[1], "w") as wheel:
    wheel.writestr("tiny.py", "size = 1")
    wheel.writestr("tiny-1.dist-info/METADATA", "Metadata-Version: 2.1\\nName: tiny\\nVersion: 1\\n")
    wheel.writestr("tiny-1.dist-info/WHEEL", "Wheel-Version: 1.0\\nTag: py3-none-any\\n")
    wheel.writestr("tiny-1.dist-info/RECORD", "")`;

test.runIf(hasPip)('pip brings what a lock pins, however the person has set it up', async () => {
  const root = mkdtempSync(join(tmpdir(), 'qiv-wheels-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const name = 'tiny-1-py3-none-any.whl';
  const wheel = join(root, name);
  spawnSync(python, ['-c', packTiny, wheel]);
  const sha256 = hash('sha256', readFileSync(wheel));
  const lock = join(root, 'tiny.lock');
  const settings = join(root, 'pip.conf');
  // With this setting pip refuses to work outside of a virtual environment. The download passes
  // only because downloadWheels sets PIP_REQUIRE_VIRTUALENV itself, and pip ranks variables above
  // its configuration files.
  writeFileSync(settings, '[global]\nrequire-virtualenv = true\n');
  vi.stubEnv('PIP_CONFIG_FILE', settings);
  onTestFinished(() => void vi.unstubAllEnvs());
  const download = (digest: string) => {
    // The lock itself closes the index and names the folder, so the digest is all that differs
    // between the two calls.
    writeFileSync(lock, `--no-index\n--find-links ${root}\ntiny==1 --hash=sha256:${digest}\n`);
    return downloadWheels({ python, lock, folder: join(root, 'made'), sitePackages: 'python/lib' });
  };
  await expect(download('0'.repeat(64))).rejects.toThrow(/DO NOT MATCH/);
  const origin = { kind: 'packagePath', path: `wheels/${name}` };
  expect(await download(sha256)).toMatchObject([{ name, origin }]);
});

test.runIf(hasPip)(
  'a download says in words for people that there is no network, and blames it for nothing else',
  async () => {
    const root = mkdtempSync(join(tmpdir(), 'qiv-wheels-'));
    onTestFinished(() => rmSync(root, { recursive: true }));
    const lock = join(root, 'tiny.lock');
    const digest = '0'.repeat(64);
    writeFileSync(lock, `--index-url http://127.0.0.1:1/\ntiny==1 --hash=sha256:${digest}\n`);
    // Pip writes "after connection broken by" only when it tries again, so without a retry
    // downloadWheels couldn't recognise the lost connection.
    vi.stubEnv('PIP_RETRIES', '1');
    onTestFinished(() => void vi.unstubAllEnvs());
    const download = () =>
      downloadWheels({ python, lock, folder: root, sitePackages: 'python/lib' });
    const message = 'Python’s pip has no connection. Try again when you are online.';
    await expect(download()).rejects.toMatchObject({ code: 'DOWNLOAD_FAILED', message });

    // Another source answers, and has the wrong file.
    spawnSync(python, ['-c', packTiny, join(root, 'tiny-1-py3-none-any.whl')]);
    // Pip still reports the broken index, but now also finds a wheel that the zero digest doesn't
    // fit. The mismatch has to win over the advice to go online.
    vi.stubEnv('PIP_FIND_LINKS', root);
    await expect(download()).rejects.toThrow(/DO NOT MATCH/);
  },
);
