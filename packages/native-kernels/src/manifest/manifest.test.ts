import { expect, test } from 'vitest';
import { parsePluginDeployment } from './plugin-deployment.ts';

const pin = `sha256-${Buffer.alloc(32).toString('base64')}`;
const linux = { runtime: 'native', os: 'linux', arch: 'x64', libc: 'glibc' };
const file = {
  name: 'python.tar.gz',
  integrity: pin,
  byteLength: 10,
  format: 'tar.gz',
  origin: { kind: 'url', urls: ['https://example.com/python.tar.gz'] },
  destination: 'python',
};
const variant = { target: linux, files: [file] };
const kernels = { solid: { requires: ['python'], extensions: ['solid.py'] } };
const manifest = { schemaVersion: 1, dependencies: { python: [variant] }, kernels };

const withVariants = (...variants: unknown[]) => ({
  ...manifest,
  dependencies: { python: variants },
});
const withTarget = (target: unknown) => withVariants({ ...variant, target });
const withFile = (changes: object) =>
  withVariants({ ...variant, files: [{ ...file, ...changes }] });

test('reads a manifest as it stands, without its comment', () => {
  const wheel = { format: 'wheel', destination: 'venv/lib/python3.12/site-packages' };
  for (const sound of [
    manifest,
    withFile({ format: 'raw', destination: '.' }),
    withFile({ stripComponents: 0, unpackedByteLength: 20 }),
    withFile(wheel),
    withVariants(variant, { ...variant, target: { ...linux, minimumLibcVersion: '2.28' } }),
    withTarget({ runtime: 'browser', threads: true }),
  ]) {
    expect(parsePluginDeployment({ '//': 'Pins.', ...sound })).toEqual(sound);
  }
});

const a = 'dependencies.python[0]';
test.each<[unknown, string, string]>([
  [{ ...manifest, schemaVersion: '1' }, 'schemaVersion', 'is "1"; this host reads schema 1'],
  [{ ...manifest, extra: 1 }, 'extra', 'is not a member'],
  [{ ...manifest, '//': 1 }, '//', 'must be a comment string'],
  [{ ...manifest, dependencies: {} }, 'dependencies', 'at least one dependency'],
  [{ ...manifest, kernels: {} }, 'kernels', 'at least one kernel'],
  [
    { ...manifest, kernels: { solid: { ...kernels.solid, requires: ['toString'] } } },
    'kernels.solid.requires[0]',
    'names "toString", which dependencies does not declare',
  ],
  [withVariants({ ...variant, payloads: [] }), `${a}.payloads`, 'was renamed to "files"'],
  [withVariants(variant, variant), 'dependencies.python[1].target', `repeats ${a}.target`],
  [withVariants({ ...variant, files: [file, file] }), `${a}.files[1].name`, 'repeats'],
  [withTarget({ ...linux, libc: undefined }), `${a}.target.libc`, 'is required for a Linux target'],
  [withTarget({ ...linux, os: 'darwin' }), `${a}.target.libc`, 'is not a member'],
  [withTarget({ runtime: 'browser', threads: 'yes' }), `${a}.target.threads`, 'must be a boolean'],
  [withFile({ name: '../a' }), `${a}.files[0].name`, 'must be a dependency file name'],
  [withFile({ integrity: `${pin} ${pin}` }), `${a}.files[0].integrity`, 'SRI string'],
  [withFile({ byteLength: 0 }), `${a}.files[0].byteLength`, 'positive integer'],
  [withFile({ destination: '.' }), `${a}.files[0].destination`, 'escapes the closure root'],
  [withFile({ destination: 'a/../b' }), `${a}.files[0].destination`, 'escapes the closure root'],
  [withFile({ destination: 'C:/x' }), `${a}.files[0].destination`, 'escapes the closure root'],
  [
    withFile({ format: 'wheel', destination: 'venv/site-packages' }),
    `${a}.files[0].destination`,
    'is not a site-packages directory',
  ],
  [withFile({ stripComponents: -1 }), `${a}.files[0].stripComponents`, 'non-negative integer'],
  [
    withFile({ format: 'raw', stripComponents: 1 }),
    `${a}.files[0].stripComponents`,
    'applies only to tar.gz and zip',
  ],
  ...['http://example.com/a', 'https://ada:secret@example.com/a'].map(
    (url): [unknown, string, string] => [
      withFile({ origin: { kind: 'url', urls: [url] } }),
      `${a}.files[0].origin.urls[0]`,
      'is not an https URL without credentials',
    ],
  ),
])('refuses %j at %s', (wrong, field, text) => {
  const parse = () => parsePluginDeployment(JSON.parse(JSON.stringify(wrong)), 'solid.json');
  expect(parse).toThrow(expect.objectContaining({ code: 'MANIFEST_INVALID', field }));
  expect(parse).toThrow(`solid.json: ${field} `);
  expect(parse).toThrow(text);
});
