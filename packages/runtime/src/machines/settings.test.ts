/*
 * Pins how a settings file is read and how one configuration's saved values are checked against a
 * definition. A table of byte arrays goes through readMachineSettings, each with the status or
 * refusal code it must give. The longer test reads a good record first, then hands it with small
 * definitions to readMachineConfiguration; those reads share the record and a counter of schema
 * runs.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { z } from 'zod';
import { defineConfiguration } from '../configuration/define-configuration.ts';
import { maximumSettingsBytes, readMachineConfiguration, readMachineSettings } from './settings.ts';

const typeId = 'vendor.mill';
const record = {
  version: 1,
  typeId,
  activeProfile: 'default',
  profiles: {
    default: {
      name: 'Default',
      configurations: {
        slicing: { version: '1', values: { speed: 5 } },
        bad: { version: '1', values: { speed: 'fast' } },
      },
    },
  },
};
const bytesOf = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));
/**
 * Fills up with spaces (byte 32), which JSON allows after a value, so length alone decides the
 * outcome: 262,144 bytes pass and 262,145 are refused.
 */
const padded = (length: number) => {
  const bytes = new Uint8Array(length).fill(32);
  bytes.set(bytesOf(record));
  return bytes;
};

for (const [name, bytes, outcome] of [
  ['of the greatest length', padded(maximumSettingsBytes), 'current'],
  ['that is too long', padded(maximumSettingsBytes + 1), 'INVALID_RECORD'],
  ['of a newer version', bytesOf({ version: 2 }), 'NEWER_RECORD'],
  ['of another machine', bytesOf({ ...record, typeId: 'other' }), 'MACHINE_TYPE_MISMATCH'],
  ['that is no text', new Uint8Array([0x22, 0xff, 0x22]), 'INVALID_RECORD'],
  ['that was cut off', bytesOf(record).subarray(0, 50), 'INVALID_RECORD'],
] as const) {
  test(`a settings file ${name} reads as ${outcome}`, () => {
    const reading = readMachineSettings({ bytes, typeId });
    assert.equal(reading.status === 'refused' ? reading.code : reading.status, outcome);
  });
}

test('saved values are checked once, and stay as sparse as they were saved', async () => {
  const reading = readMachineSettings({ bytes: bytesOf(record), typeId });
  assert(reading.status === 'current');
  let checks = 0;
  // The refinement passes for any number, since the count is at least 1 by then; it only counts
  // how often the schema runs.
  const speed = z.number().refine(() => (checks += 1) > 0);
  const define = (id: string, version = '1', more: z.ZodRawShape = {}) =>
    defineConfiguration({
      id,
      version,
      schema: z.strictObject({ speed, ...more }),
      ui: { version: 1 },
    });
  const read = (definition: ReturnType<typeof define>, profileId = 'default') =>
    readMachineConfiguration({ settings: reading.record, profileId, definition });

  // Both reads start before either ends and use the same definition object, so they share one
  // pending check.
  const slicing = define('slicing');
  const [first, second] = await Promise.all([read(slicing), read(slicing)]);
  assert.deepEqual(
    [first, second, checks],
    [{ status: 'current', values: { speed: 5 } }, first, 1],
  );
  const refusalOf = async (...args: Parameters<typeof read>) => {
    const outcome = await read(...args);
    return outcome.status === 'refused' ? outcome.code : outcome.status;
  };
  // The last definition fails over its default: validation turns { speed: 5 } into { speed: 5,
  // feed: 1 }, which isn't what was saved.
  assert.deepEqual(
    await Promise.all([
      refusalOf(slicing, 'gone'),
      refusalOf(define('none')),
      refusalOf(define('slicing', '2')),
      refusalOf(define('bad')),
      refusalOf(define('slicing', '1', { feed: z.number().default(1) })),
    ]),
    [
      'PROFILE_NOT_FOUND',
      'absent',
      'CONFIGURATION_VERSION_UNSUPPORTED',
      'CONFIGURATION_INVALID',
      'CONFIGURATION_INVALID',
    ],
  );
});
