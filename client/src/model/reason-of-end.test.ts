import { RuntimeTerminatedError } from '@zorlen/runtime/client';
import { expect, test } from 'vitest';
import { reasonOfEnd } from './reason-of-end.ts';

const exit = { cause: 'host-exit', phase: 'session', exitCode: 134 } as const;

test.each([
  [undefined, /was stopped/],
  [{ ...exit, exceeded: { limit: 'host.utility.resident' } }, /more memory/],
  [{ ...exit, stderrTail: 'FATAL ERROR: JavaScript heap out of memory' }, /more memory/],
  [{ ...exit, stderrTail: 'Segmentation fault' }, /exit code 134/],
  [{ ...exit, reason: 'worker-uncaught: no such tooth' }, /^An error ended it: no such tooth\.$/],
  [{ ...exit, reason: 'worker-uncaught: ' }, /exit code 134/],
])('the end %j of a kernel host is told as %s', (close, reason) => {
  expect(reasonOfEnd(new RuntimeTerminatedError(close))).toMatch(reason);
});
