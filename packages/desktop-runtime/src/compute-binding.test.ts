/*
 * Checks which place for results is chosen from the owner's offer and from what the client lends,
 * one row for each case.
 */
import type { ComputeEngine } from '@zorlen/runtime/compute';
import { expect, onTestFinished, test } from 'vitest';
import { chooseComputeBinding, type ComputeOffer } from './compute-binding.ts';

/**
 * Rejects when opened, so the tests work with an engine that is passed on and never used.
 */
const store: ComputeEngine = { open: () => Promise.reject(new Error('Nobody opens it.')) };
const constrained = { computeMemoryConstrained: true };

test.each<[string, ComputeOffer, object, object]>([
  ['nothing is kept', { mode: 'off' }, constrained, { mode: 'off' }],
  ['in memory', { mode: 'memory' }, {}, { mode: 'memory' }],
  [
    'in little memory',
    { mode: 'memory' },
    constrained,
    { mode: 'memory', memoryConstrained: true },
  ],
  ['in memory when the store is missing', { mode: 'durable' }, {}, { mode: 'memory' }],
  [
    'in the store',
    { mode: 'durable', store },
    constrained,
    { mode: 'durable', store, memoryConstrained: true },
  ],
])('results are kept: %s', (_, offer, lent, binding) => {
  expect(chooseComputeBinding(offer, lent)).toEqual(binding);
});

test("results are kept in the client's store when the host has none", () => {
  const { port1, port2 } = new MessageChannel();
  onTestFinished(() => port2.close());
  // The owner says off, yet the client's port wins. The store is a new object made around that
  // port, so its type is all that is compared.
  expect(chooseComputeBinding({ mode: 'off' }, { computeStorePort: port1 })).toEqual({
    mode: 'durable',
    store: expect.any(Object),
  });
});
