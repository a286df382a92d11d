/*
 * Calls `readManagedPreparation` with plain objects, so the real environment plays no part. One
 * table pairs environments with the settings they give, the other pairs bad values with a piece of
 * the error.
 */
import { expect, test } from 'vitest';
import { readManagedPreparation } from './settings.ts';

/**
 * "locked" alone is offline, as it has no mirror to ask. With a mirror it is online, and
 * `noFallback` is true without a variable of its own.
 */
const baseUrl = 'https://mirror.example';
test.each([
  [{}, { profile: 'open', selection: {}, offline: false }],
  [{ QIV_ACQUISITION: 'locked' }, { profile: 'locked', selection: {}, offline: true }],
  [
    { QIV_ACQUISITION: 'locked', QIV_DEPENDENCY_MIRROR: baseUrl },
    { profile: 'locked', mirror: { baseUrl, noFallback: true }, selection: {}, offline: false },
  ],
  [
    {
      QIV_DEPENDENCY_MIRROR: baseUrl,
      QIV_DEPENDENCY_DIR: '/seed',
      QIV_DEPENDENCY_TARGET: 'linux-x64-musl',
      QIV_DEPENDENCY_EMULATION: '0',
    },
    {
      profile: 'open',
      mirror: { baseUrl, noFallback: false },
      seed: '/seed',
      selection: { target: 'linux-x64-musl', emulation: false },
      offline: false,
    },
  ],
])('reads %j', (environment, settings) => {
  expect(readManagedPreparation(environment)).toEqual(settings);
});

test.each([
  [{ QIV_ACQUISITION: 'shut' }, 'QIV_ACQUISITION is "shut"; set it to "open" or "locked"'],
  [{ QIV_DEPENDENCY_MIRROR: 'ftp://a' }, 'QIV_DEPENDENCY_MIRROR is "ftp://a"; set it to an https'],
  [{ QIV_DEPENDENCY_EMULATION: 'yes' }, 'QIV_DEPENDENCY_EMULATION is "yes"; set it to "0"'],
  [{ QIV_PAYLOAD_DIR: '/a' }, 'QIV_PAYLOAD_DIR was renamed to QIV_DEPENDENCY_DIR'],
])('refuses %j', (environment, message) => {
  // `toThrow` checks a class or a text, hence two calls. A text needs only to be contained in the
  // message.
  expect(() => readManagedPreparation(environment)).toThrow(TypeError);
  expect(() => readManagedPreparation(environment)).toThrow(message);
});
