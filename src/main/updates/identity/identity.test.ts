/*
 * Checks the rules by which a copy decides what it is, where updates come from and which release
 * it may take. The early tests cover tags, versions, names, sources and feeds with plain values.
 * The later ones share a key pair made afresh for each run, the facts of a running app and an
 * installation marker that agrees with them. Most refusals start from a valid value and change one
 * thing, and the expected message shows which rule refused it.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync, sign } from 'node:crypto';
import { describe, test } from 'vitest';
import { desktopArchiveName, desktopArtifactName, linuxInstallation } from './artifacts.ts';
import {
  parseDesktopUpdateDescriptor,
  UpdateClockError,
  verifyDesktopDescriptor,
} from './descriptor.ts';
import { availableUpdate } from './feed.ts';
import { parseDesktopInstallation } from './installation.ts';
import { desktopReleaseIdentity, isNewerVersion } from './release.ts';
import { updateSource } from './source.ts';

test('release tags give a channel and a version, or nothing', () => {
  // A staging version comes from the number at the end of the tag, not from the part before it:
  // 12345 splits into 1, 23 and 45, and 1 becomes 0.0.1.
  for (const [tag, channel, version] of [
    ['desktop@0.0.0', 'production', '0.0.0'],
    ['desktop@9999.99.99', 'production', '9999.99.99'],
    ['desktop-staging@1.2.3-staging.1', 'staging', '0.0.1'],
    ['desktop-staging@7.0.0-staging.12345', 'staging', '1.23.45'],
  ] as const) {
    assert.deepEqual(desktopReleaseIdentity(tag), { channel, version });
  }
  // The last two parts may have at most two digits and the first at most four. Leading zeros, a
  // trailing line break and a staging number of 0 are refused as well.
  for (const tag of [
    'desktop@10000.0.0',
    'desktop@1.100.0',
    'desktop@1.0.100',
    'desktop@01.0.0',
    'desktop@1.0',
    'desktop@1.0.0\n',
    'desktop-staging@1.0.0-staging.0',
    'desktop-staging@1.0.0',
  ]) {
    assert.throws(() => desktopReleaseIdentity(tag), /Invalid desktop release tag/);
  }
});

test('versions are compared by their numbers', () => {
  // As text, 1.10.0 would sort before 1.9.9. A version without three parts is never newer, and
  // nothing is newer than it.
  for (const [candidate, current, isNewer] of [
    ['1.10.0', '1.9.9', true],
    ['2.0.0', '1.99.99', true],
    ['1.9.9', '1.10.0', false],
    ['1.0.0', '1.0.0', false],
    ['1.1', '1.0.0', false],
    ['1.1.0', '1.0', false],
  ] as const) {
    assert.equal(isNewerVersion(candidate, current), isNewer, `${candidate} over ${current}`);
  }
});

test('files of a release have one name for each kind', () => {
  const staging = { channel: 'staging', version: '0.1.2', arch: 'x64' } as const;
  assert.equal(
    desktopArtifactName({ ...staging, kind: 'linux-appimage-deb-runtime' }),
    'qiv-staging-appimage-runtime-0.1.2_0.1.2_amd64.deb',
  );
  assert.equal(
    desktopArtifactName({ ...staging, kind: 'macos-dmg', arch: 'arm64' }),
    'Qiv-macos-arm64.dmg',
  );
  // The schema accepts arm64, so this error comes from the later x64 test and not from parsing.
  assert.throws(
    () => desktopArtifactName({ ...staging, kind: 'windows-nsis', arch: 'arm64' }),
    /require x64/,
  );
  assert.throws(() => desktopArchiveName('linux', 'arm64'), /Unsupported desktop distribution/);
  assert.equal(linuxInstallation('staging', true).root, '/opt/qiv-staging-appimage');
});

describe('where updates come from', () => {
  const origin = (text: string) => ({ kind: 'origin', origin: text });
  // The order of precedence shows here: `off` beats a mirror, and a mirror beats the locked
  // profile. Trailing slashes are cut but the mirror's path stays. Plain http, a query, a user
  // name and even an empty fragment are refused.
  for (const [behaviour, environment, expected] of [
    ['the maker’s server', {}, origin('https://maker.example')],
    [
      'a mirror, also in a managed profile',
      {
        QIV_DESKTOP_UPDATE_FEED: 'https://mirror.example/qiv///',
        QIV_ACQUISITION: 'locked',
      },
      origin('https://mirror.example/qiv'),
    ],
    [
      'nowhere when they are off',
      { QIV_DESKTOP_UPDATES: 'off', QIV_DESKTOP_UPDATE_FEED: 'https://mirror.example' },
      /turned off/,
    ],
    ['nowhere in a managed profile', { QIV_ACQUISITION: 'locked' }, /locked managed profile/],
    ...['http://a.example', 'https://a.example?b', 'https://a.example#', 'https://b@a.example'].map(
      (feed) =>
        [`not from ${feed}`, { QIV_DESKTOP_UPDATE_FEED: feed }, /must be an https/] as const,
    ),
  ] as const) {
    test(behaviour, () => {
      const source = updateSource(environment, 'https://maker.example/');
      if (expected instanceof RegExp) {
        // If the source is enabled against expectation, its origin is matched instead, so the
        // failure shows where updates would have come from.
        assert.match(source.kind === 'disabled' ? source.reason : source.origin, expected);
      } else {
        assert.deepEqual(source, expected);
      }
    });
  }
});

test('the feed’s release has to be of this channel and for this computer', () => {
  const target = {
    channel: 'production',
    platform: 'linux',
    arch: 'x64',
    origin: 'https://a.example',
  } as const;
  // The `%40` is the encoded `@` of the tag; an address with a plain `@` wouldn't equal the one
  // that is built.
  const feed = (version: string, archive = 'Qiv-linux-x64.tar.gz') => ({
    currentRelease: version,
    releases: [
      {
        version,
        updateTo: {
          name: `desktop@${version}`,
          version,
          url: `https://a.example/releases/desktop%40${version}/${archive}`,
        },
      },
    ],
  });
  const offer = { version: '1.2.0', tag: 'desktop@1.2.0' };
  assert.deepEqual(availableUpdate(feed('1.2.0'), '1.1.9', target), offer);
  // The same version is no error, just no offer.
  assert.equal(availableUpdate(feed('1.2.0'), '1.2.0', target), undefined);
  const disagree = /disagree/;
  assert.throws(
    () => availableUpdate(feed('1.2.0', 'Qiv-win32-x64.zip'), '1.0.0', target),
    disagree,
  );
  // Only the channel differs here: the tag begins with `desktop@`, which means production.
  assert.throws(
    () => availableUpdate(feed('1.2.0'), '1.0.0', { ...target, channel: 'staging' }),
    disagree,
  );
  assert.throws(
    () => availableUpdate({ currentRelease: '2.0.0', releases: [] }, '1.0.0', target),
    /no matching release/,
  );
});

const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const running = { platform: 'linux', arch: 'x64', channel: 'production', version: '1.1.0' };
/**
 * Takes over platform, arch, channel and version from `running`, so unchanged it passes. Only the
 * public half of the key goes in.
 */
const marker = {
  ...running,
  tag: 'desktop@1.1.0',
  route: 'linux-appimage',
  cache: 'qiv-updater',
  trust: 'signed',
  keys: { first: publicKey.export({ type: 'spki', format: 'pem' }) },
  sourceCommit: 'abc',
} as const;

test('an installation’s marker has to be that of the running app', () => {
  assert.equal(parseDesktopInstallation(marker, running).route, 'linux-appimage');
  // The first two move the version or the tag alone, so the two no longer match. The others give a
  // cache of the other channel, a route for another system, or no route.
  for (const changes of [
    { version: '1.2.0' },
    { tag: 'desktop@1.2.0' },
    { cache: 'qiv-staging-updater' },
    { route: 'windows-nsis', publisher: 'CN=Qiv' },
    { route: undefined },
  ]) {
    assert.throws(() => parseDesktopInstallation({ ...marker, ...changes }, running), /disagrees/);
  }
  const onWindows = { ...running, platform: 'win32' };
  // Here the running side changes: the marker still says linux while the app runs on win32.
  assert.throws(() => parseDesktopInstallation(marker, onWindows), /disagrees/);
  assert.throws(
    () => parseDesktopInstallation({ ...marker, route: 'windows-nsis' }, onWindows),
    /disagrees/,
  );
});

describe('signed descriptors', () => {
  // A fixed moment passed in as `now`, so the clock tests don't depend on when they run.
  const now = Date.parse('2026-05-01T12:00:00Z');
  const minutesLater = (minutes: number) => new Date(now + minutes * 60_000).toISOString();
  // Valid for `marker` as it stands. The digest is 64 bytes because their base64 form has the 88
  // characters that the schema asks for.
  const describeRelease = (changes = {}) => ({
    keyId: 'first',
    tag: 'desktop@1.2.0',
    version: '1.2.0',
    sourceCommit: 'def',
    channel: 'production',
    route: 'linux-appimage',
    arch: 'x64',
    path: 'releases/desktop%401.2.0/Qiv-linux-x64.AppImage',
    sha512: Buffer.alloc(64).toString('base64'),
    size: 12,
    issuedAt: minutesLater(-10),
    ...changes,
  });
  // Text is signed as it is and anything else as JSON, so a case can control the exact bytes.
  // Ed25519 takes no separate digest, hence the null.
  const seal = (value: unknown, key = privateKey) => {
    const bytes = Buffer.from(typeof value === 'string' ? value : JSON.stringify(value));
    return {
      keyId: 'first',
      descriptor: bytes.toString('base64'),
      signature: sign(null, bytes, key).toString('base64'),
    };
  };
  const sealed = seal(describeRelease());

  test('are opened with the key that they name', () => {
    assert.deepEqual(verifyDesktopDescriptor(sealed, marker.keys), describeRelease());
  });

  // A proper key of the right type that isn't among the marker's keys, so only the signature can
  // be at fault.
  const stranger = generateKeyPairSync('ed25519').privateKey;
  const noncanonical = /noncanonical/;
  // `constructor` is inherited by plain objects, so it is refused only because own keys alone
  // count. Decoding skips the line break and yields the same bytes, but encoding them again gives
  // a different text. The 16,384 spaces push a correctly signed descriptor over the size limit,
  // which shares its message with the noncanonical case. The last envelope is also signed
  // correctly; just the key named inside differs.
  for (const [fault, envelope, message] of [
    ['an unknown key', { ...sealed, keyId: 'second' }, /untrusted signing key/],
    ['a key of every object', { ...sealed, keyId: 'constructor' }, /untrusted signing key/],
    ['another key’s signature', seal(describeRelease(), stranger), /signature is invalid/],
    [
      'changed bytes',
      { ...sealed, descriptor: seal(describeRelease({ size: 13 })).descriptor },
      /signature is invalid/,
    ],
    ['a line break', { ...sealed, descriptor: `${sealed.descriptor}\n` }, noncanonical],
    ['too much text', seal(JSON.stringify(describeRelease()) + ' '.repeat(16_384)), noncanonical],
    [
      'another key inside',
      seal(describeRelease({ keyId: 'second' })),
      /disagrees with its envelope/,
    ],
  ] as const) {
    test(`are refused for ${fault}`, () => {
      assert.throws(() => verifyDesktopDescriptor(envelope, marker.keys), message);
    });
  }

  test('may only lead this copy forward', () => {
    const installation = parseDesktopInstallation(marker, running);
    const read = (changes: Record<string, unknown> = {}) =>
      parseDesktopUpdateDescriptor(describeRelease(changes), installation, now);
    // Moves version, tag and path together, so that they agree and only the comparison with the
    // installed 1.1.0 decides.
    const release = (version: string) => ({
      version,
      tag: `desktop@${version}`,
      path: `releases/desktop%40${version}/Qiv-linux-x64.AppImage`,
    });
    // Up to 300,000 milliseconds ahead are tolerated: 4 minutes are 240,000 and pass, 6 minutes
    // are 360,000 and fail.
    assert.equal(read({ issuedAt: minutesLater(4) }).version, '1.2.0');
    assert.throws(() => read({ issuedAt: minutesLater(6) }), UpdateClockError);
    // The installed version itself is accepted; only an older one counts as a downgrade.
    assert.equal(read(release('1.1.0')).version, '1.1.0');
    assert.throws(() => read(release('1.0.9')), /downgrade/);
    // Each change leaves the rest at 1.2.0 and linux-appimage, so the descriptor contradicts
    // itself or the installation.
    for (const changes of [
      { path: 'releases/../Qiv-linux-x64.AppImage' },
      { tag: 'desktop@1.3.0' },
      { route: 'windows-nsis' },
    ]) {
      assert.throws(() => read(changes), /identity or path is invalid/);
    }
  });
});
