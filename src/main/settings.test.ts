/*
 * Checks that readSettings returns the model key and deletes it from the very object it was given,
 * not from a copy.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { readSettings } from './settings.ts';

test('the key for models is taken out of the environment, which other programs get', () => {
  const env = { QIV_MODEL_GATEWAY: 'http://localhost:8777', QIV_MODEL_KEY: 'secret', HOME: '/' };
  const { modelGateway, modelKey } = readSettings(env);
  assert.deepEqual([modelGateway, modelKey], ['http://localhost:8777', 'secret']);
  assert.ok(!Object.values(env).includes('secret'));
});
