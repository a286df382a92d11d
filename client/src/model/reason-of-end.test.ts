/*
 * Checks which sentence `reasonOfEnd` chooses for each way in which a kernel host may end, and for
 * an aborted export.
 */
import { OperationAbortedError, RuntimeTerminatedError } from '@zorlen/runtime/client';
import { expect, test } from 'vitest';
import { reasonOfEnd } from './reason-of-end.ts';

/**
 * Without an exit code, the session's end is told as the system's doing. `exit` adds a code, so
 * its rows get past that sentence.
 */
const killed = { cause: 'host-exit', phase: 'session' } as const;
const exit = { ...killed, exitCode: 134 } as const;

// In the last row nothing follows “worker-uncaught: ”, so the pattern doesn't match and the exit
// code is told.
test.each([
  [undefined, /was stopped/],
  [{ ...exit, exceeded: { limit: 'host.utility.resident' } }, /more memory/],
  [{ ...exit, stderrTail: 'FATAL ERROR: JavaScript heap out of memory' }, /more memory/],
  [{ ...exit, stderrTail: 'Segmentation fault' }, /exit code 134/],
  [killed, /most often for want of memory/],
  [{ ...exit, reason: 'worker-uncaught: no such tooth' }, /^An error ended it: no such tooth\.$/],
  [{ ...exit, reason: 'worker-uncaught: ' }, /exit code 134/],
])('the end %j of a kernel host is told as %s', (close, reason) => {
  expect(reasonOfEnd(new RuntimeTerminatedError(close))).toMatch(reason);
});

test('an export that ended with its model says so', () => {
  expect(reasonOfEnd(new OperationAbortedError())).toMatch(/^Another model was opened/);
});
