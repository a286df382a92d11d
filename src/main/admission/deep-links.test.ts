/*
 * Runs `parseDeepLink` over two tables. Accepted links stand beside the whole result they must
 * give, and refused ones are grouped by a reason that becomes the test's title. A refused link has
 * to give undefined, not throw.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { parseDeepLink } from './deep-links.ts';

/**
 * Its 13 characters, the dot among them, fit the 8 to 512 that a secret may have.
 */
const token = 'abcdefgh.1234';
/**
 * Exactly the longest name allowed. The refused table adds one `x` to it.
 */
const longName = 'x'.repeat(256);

for (const [link, expected] of [
  ['qiv://machines', { kind: 'machine', route: '/machines' }],
  ['qiv://machines/', { kind: 'machine', route: '/machines' }],
  ['QIV://machines/a/b%20c', { kind: 'machine', route: '/machines/a/b%20c' }],
  [`qiv://machines/${longName}/%C3%A9`, { kind: 'machine', route: `/machines/${longName}/%C3%A9` }],
  ['qiv://invitations/a_b-1', { kind: 'invitation', route: '/invitations/a_b-1' }],
  ['qiv://s/abc#key', { kind: 'share', route: '/s/abc#key' }],
  ['qiv://i/maker/box', { kind: 'import', route: '/import/maker/box' }],
  [
    `qiv://auth/callback?ott=${token}&state=${token}`,
    { kind: 'auth-callback', oneTimeToken: token, state: token },
  ],
  [
    `qiv://host/127.0.0.1:4173?code=${token}`,
    { kind: 'host', origin: 'http://127.0.0.1:4173', code: token },
  ],
] as const) {
  test(`${link.slice(0, 60)} leads somewhere`, () => {
    // The strict comparison also fails on a property too many.
    assert.deepEqual(parseDeepLink(link), expected);
  });
}

/**
 * Some rows pass unless the raw text is checked: the parser drops the tab in `x/a/.\t./b` and
 * resolves the rest to `x/b`, two harmless-looking names, and it reports an empty `#` as no hash
 * at all. `%FF` isn't valid UTF-8, so decoding throws. A second `ott` makes the query's size 3
 * instead of 2.
 */
const refused = {
  'is no link of ours': [
    '',
    'qiv',
    'qiv:machines',
    'https://machines',
    'qiv://settings',
    'qiv:///machines',
  ],
  'has a port or a user': ['qiv://machines:80', 'qiv://a@machines', 'qiv://a:b@invitations/x'],
  'has other segments than a machine': [
    'qiv://machines/a',
    'qiv://machines/a/b/c',
    'qiv://machines/a/',
    `qiv://machines/a/${longName}x`,
  ],
  'tries to leave its place': [
    'qiv://machines/a/..',
    'qiv://machines/a/b/../c',
    'qiv://machines/a/%2E%2e/b/c',
    'qiv://machines/x/a/.\t./b',
    'qiv://machines/a/b%2Fc',
    'qiv://machines/a/%5C',
    'qiv://machines/a/%00',
    'qiv://machines/a/%FF',
    'qiv://invitations/%2e%2e%2fadmin',
  ],
  'says more than it may': [
    'qiv://machines?x',
    'qiv://machines/a/b#',
    'qiv://invitations/a?b=c',
    'qiv://s/abc?b=c',
    'qiv://i/maker/box#x',
    `qiv://auth/callback?ott=${token}&state=${token}&ott=${token}`,
    `qiv://auth/callback?ott=${token}&state=${token}#x`,
    `qiv://invitations/${'x'.repeat(5000)}`,
  ],
  'names a host elsewhere': [
    `qiv://host/example.com:80?code=${token}`,
    `qiv://host/127.0.0.1:80@example.com?code=${token}`,
    `qiv://host/127.0.0.1:80/path?code=${token}`,
    'qiv://host/127.0.0.1:80',
  ],
};
for (const [reason, links] of Object.entries(refused)) {
  test(`a link that ${reason} is refused`, () => {
    // The link is passed as the message, since one test covers a whole group.
    for (const link of links) assert.equal(parseDeepLink(link), undefined, link);
  });
}
