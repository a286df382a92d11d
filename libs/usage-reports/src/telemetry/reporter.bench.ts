// How long a kernel's work is held up by being reported.

import { fastestOf } from '@zorlen/core/testing';
import { toRuntimeEntry } from './entries.ts';
import { createIngestReporter } from './reporter.ts';

const RECORDS = 10_000;

/**
 * The callbacks answer at once and the fetch never settles, so no network time gets into the
 * measurement.
 */
const reporter = createIngestReporter({
  endpoint: 'http://localhost/ingest',
  policyEndpoint: 'http://localhost/policy',
  identity: () => 'ada',
  consent: () => 'granted',
  fetch: () => new Promise(() => undefined), // a server that never answers
});
const [elapsed] = await fastestOf(() => {
  for (let index = 0; index < RECORDS; index += 1) {
    // Successes can be merged into a waiting entry and issues can't, so both ways through the
    // queue are timed.
    const record = {
      operation: 'evaluate',
      outcome: index % 2 === 0 ? { type: 'succeeded' } : { type: 'issue', code: 'RUNTIME' },
      kernel: 'replicad',
      transport: 'utility:client',
      duration: index,
    };
    reporter.record(toRuntimeEntry(record as never, { caller: 'agent' }));
  }
});
// Milliseconds for all records become microseconds for one: 50 ms would print 5.00.
console.log(`recording an entry: ${((elapsed! * 1000) / RECORDS).toFixed(2)} µs`);
