/*
 * Checks the choice of a variant and the reading of a host with tables of short names instead of
 * real machines. targetOf and hostOf turn such names into the objects that selectVariant takes,
 * and expected targets are built the same way as offered ones. The probes of readHostIndicators
 * are replaced by fixed answers, so the results don't depend on the computer that runs the tests.
 */
import { expect, test } from 'vitest';
import type { VariantTarget } from '../contract.ts';
import { readHostIndicators, type HostIndicators } from './host-indicators.ts';
import { selectVariant, type VariantOptions } from './select-variant.ts';

/** A target by its key, such as "linux-x64-glibc 2.28". */
function targetOf(name: string): VariantTarget {
  // Without a part after the space there is no floor, and the minimum is left out of the target
  // altogether.
  const [key = '', floor] = name.split(' ');
  const [os, arch, libc] = key.split('-');
  // In "browser-threads" the second part lands in arch, and its mere presence turns threads on.
  if (os === 'browser') return { runtime: 'browser', ...(arch && { threads: true }) };
  const minimum = os === 'linux' ? 'minimumLibcVersion' : 'minimumOsVersion';
  const target = {
    runtime: 'native',
    os,
    arch,
    ...(libc && { libc }),
    ...(floor && { [minimum]: floor }),
  };
  return target as VariantTarget;
}

/**
 * Reads names like targetOf, but the number is the version the host has, not the least one needed.
 * "linux-x64" gives a host whose C library can't be told.
 */
function hostOf(name: string): HostIndicators {
  const [key = '', version] = name.split(' ');
  const [os, arch, libc] = key.split('-');
  const versionName = os === 'linux' ? 'libcVersion' : 'osVersion';
  // Windows stands for the host without threads, which the last row of the first table needs.
  return {
    os,
    arch,
    ...(libc && { libc }),
    ...(version && { [versionName]: version }),
    translated: false,
    wasm: { threads: os !== 'win32' },
  } as HostIndicators;
}

const [glibc, oldGlibc, newGlibc] = ['', ' 2.17', ' 2.28'].map(
  (floor) => `linux-x64-glibc${floor}`,
);
const musl = 'linux-x64-musl';

// Each row holds the host, the offered targets, the options and the expected outcome. Versions
// must compare by their numbers: 2.9 lies below 2.17, although as text it would come after it.
// Both floors then fail, and the lowest one, 2.17, is the nearest.
test.each<[string, (string | undefined)[], VariantOptions, object]>([
  ['linux-x64-glibc 2.31', [oldGlibc, glibc, newGlibc], {}, { variant: newGlibc }],
  ['linux-x64-glibc 2.20', [oldGlibc, newGlibc], {}, { variant: oldGlibc }],
  ['linux-x64-glibc 2.9', [newGlibc, oldGlibc], {}, { axis: 'libcVersion', nearest: oldGlibc }],
  ['linux-x64-musl', [glibc], {}, { axis: 'libc', nearest: glibc }],
  ['linux-x64', [glibc], {}, { axis: 'libc', nearest: glibc }],
  ['linux-arm64-glibc', [glibc], {}, { axis: 'arch', nearest: glibc }],
  ['darwin-arm64 14.5', ['darwin-x64 11.0'], {}, { variant: 'darwin-x64 11.0', emulated: true }],
  ['darwin-arm64', ['darwin-x64'], { emulation: false }, { axis: 'arch', nearest: 'darwin-x64' }],
  ['darwin-arm64', [glibc], {}, { axis: 'os', nearest: glibc }],
  ['linux-x64-glibc', [`${musl} 1.2`, `${musl} 1.1`], { target: musl }, { variant: `${musl} 1.1` }],
  ['linux-x64-glibc', [glibc], { target: 'darwin-x64' }, { axis: 'os', nearest: glibc }],
  ['linux-x64-glibc', ['browser'], {}, { axis: 'runtime', nearest: 'browser' }],
  [
    'linux-x64-glibc',
    ['browser', 'browser-threads'],
    { runtime: 'browser' },
    { variant: 'browser-threads' },
  ],
  [
    'win32-x64',
    ['browser-threads'],
    { runtime: 'browser' },
    { axis: 'runtime', nearest: 'browser-threads' },
  ],
])('%s chooses among %j with %j', (host, targets, options, expected) => {
  const variants = targets.map((name) => ({ target: targetOf(name!), files: [] }));
  const found = selectVariant(variants, hostOf(host), options);
  // A row that names a variant expects a selection, and one without expects a refusal. What
  // remains, such as axis or emulated, is compared as it stands.
  const { variant, nearest, ...rest } = expected as { variant?: string; nearest?: string };
  expect(found).toMatchObject({
    status: variant ? 'selected' : 'unsupported',
    ...(variant && { variant: { target: targetOf(variant) } }),
    ...(nearest && { nearest: targetOf(nearest) }),
    ...rest,
  });
});

const glibcReport = { glibcVersion: '2.36', sharedObjects: [] };
const muslReport = { sharedObjects: ['/lib/ld-musl-x86_64.so.1'] };
// Rows without text make ldd unreadable, so that the report has to tell the C library. The row
// with text has a report without a version, and so expects none.
test.each([
  [
    { platform: 'linux', report: () => glibcReport },
    { libc: 'glibc', libcVersion: '2.36' },
  ],
  [{ platform: 'linux', report: () => muslReport }, { libc: 'musl' }],
  [{ platform: 'linux', text: 'part of the GNU C Library' }, { libc: 'glibc' }],
  [
    { platform: 'darwin', release: '23.1.0' },
    { osVersion: '14.0', translated: false },
  ],
  [{ platform: 'darwin', release: '19.6.0' }, { os: 'darwin' }],
  [
    { platform: 'darwin', text: '<key>ProductVersion</key>\n\t<string>14.5</string>', said: '1' },
    { osVersion: '14.5', translated: true },
  ],
  [{ platform: 'win32', release: '10.0.22631' }, { osVersion: '10.0.22631' }],
])('a computer of which is known %j', async ({ text, said, ...known }: any, expected) => {
  // The row's own values are spread last and replace the defaults. Every path gets the same text
  // and every command the same answer.
  const indicators = await readHostIndicators({
    arch: 'x64',
    release: '',
    threads: true,
    readText: async () => text,
    execute: async () => said,
    report: () => ({ sharedObjects: [] }),
    ...known,
  });
  expect(indicators).toMatchObject(expected);
  // toMatchObject accepts further properties, so the absence of a version has to be checked apart.
  if (known.release === '19.6.0') expect(indicators).not.toHaveProperty('osVersion');
});

test('there is nothing for other computers', async () => {
  // The processor is a supported one, so that only the platform can lead to undefined.
  const probes = { platform: 'freebsd', arch: 'x64', release: '', threads: true };
  const ask = async () => undefined;
  const asked = { readText: ask, execute: ask, report: () => glibcReport };
  expect(await readHostIndicators({ ...probes, ...asked })).toBeUndefined();
});
