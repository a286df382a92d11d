/*
 * Starts a small Python program that serves the worker protocol, and talks to it with one JSON
 * object per line. `tell` sends a request and `next` reads one line, so the expectations also fix
 * the order of the answers. A single child serves the whole test, and later steps depend on the
 * two models made midway.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { canRun } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';

const modules = fileURLToPath(new URL('../../python-worker', import.meta.url));
const program = `
import os, sys, time
sys.path.insert(0, ${JSON.stringify(modules)})
from qiv_protocol import serve

made = []

def make(value):
    print("0 %\\rmaking", value, end="\\r      \\r\\n") # a progress bar, which clears itself
    made.append(value)
    return {"handleId": str(os.getpid()), "made": made}

def forever(handleId=None):
    while True:
        pass

def describe(error):
    return {"message": str(error)}

serve("played", {"read": lambda: made}, {
    "make": make,
    "value": lambda handleId: made[0],
    "forever": forever,
    "crash": lambda: os.abort(),
    "odd": lambda: {1, 2},
}, describe, lambda text: text.upper())
`;

test.runIf(canRun('/usr/bin/python3'))(
  'a Python worker runs each model in a process of its own, and gives up what is cancelled at once',
  async () => {
    const child = spawn('/usr/bin/python3', ['-B', '-c', program], {
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    // Listened for from the start, so that an exit before the last expectation is not missed.
    const exit = once(child, 'exit');
    // Also runs when an expectation fails, which could leave a model looping in `forever`.
    onTestFinished(() => void child.kill('SIGKILL'));
    const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
    // When the output has ended this gives null, so the expectation fails rather than the parsing.
    const next = async () => JSON.parse((await lines.next()).value ?? 'null') as unknown;
    const tell = (requestId: string, method: string, params = {}) =>
      child.stdin.write(`${JSON.stringify({ requestId, method, params })}\n`);
    const failure = (requestId: string, issue: object) => ({
      requestId,
      error: { issues: [expect.objectContaining(issue)] },
    });
    const make = async (requestId: string, value: number) => {
      tell(requestId, 'make', { value });
      const event = { type: 'printed', text: `MAKING ${value}` };
      // The program prints `0 %`, a carriage return, `making 7`, and then blanks between carriage
      // returns. Only `MAKING 7` is expected: without the progress text, and passed through
      // `text.upper()`.
      expect(await next()).toMatchObject({ requestId, sequence: 1, event });
      const answer = (await next()) as { readonly result: { readonly handleId: string } };
      // Each model must find its own empty list: the second one answers `[8]`, where a shared list
      // would give `[7, 8]`.
      expect(answer).toMatchObject({ requestId, result: { made: [value] } });
      return { handleId: answer.result.handleId };
    };
    expect(await next()).toMatchObject({ type: 'ready' });

    tell('1', 'forever');
    tell('2', 'forever');
    // Request 2 is cancelled before request 1, yet the answers are expected in the order of the
    // requests.
    tell('2', 'cancel');
    tell('1', 'cancel');
    expect(await next()).toEqual(failure('1', { code: 'CANCELLED' }));
    expect(await next()).toEqual(failure('2', { code: 'CANCELLED' }));
    tell('3', 'odd');
    // A Python set has no JSON form, so the failure has to mention the type.
    expect(await next()).toEqual(failure('3', { message: expect.stringContaining('set') }));

    const first = await make('4', 7);
    const second = await make('5', 8);
    tell('6', 'crash');
    const message = 'The model ended its Python (SIGABRT).';
    expect(await next()).toEqual(failure('6', { code: 'ENDED', message }));
    tell('7', 'forever', first);
    tell('7', 'cancel');
    expect(await next()).toEqual(failure('7', { code: 'CANCELLED' }));
    // Neither the crash nor the cancelled work on `first` may touch `second`, which still holds
    // its 8.
    tell('8', 'value', second);
    expect(await next()).toEqual({ requestId: '8', result: 8 });
    tell('9', 'release', first);
    expect(await next()).toEqual({ requestId: '9', result: null });
    tell('10', 'value', first);
    expect(await next()).toEqual(failure('10', { code: 'RELEASED' }));
    tell('11', 'read');
    // `read` looks at the list of the serving process, which stays empty because the models were
    // made in other processes.
    expect(await next()).toEqual({ requestId: '11', result: [] });

    tell('12', 'forever');
    tell('13', 'shutdown');
    expect(await next()).toEqual({ requestId: '13', result: null });
    expect((await exit)[0]).toBe(0);
  },
);
