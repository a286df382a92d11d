import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';

const modules = fileURLToPath(new URL('../../python-worker', import.meta.url));
const program = `
import sys, time
sys.path.insert(0, ${JSON.stringify(modules)})
from qiv_protocol import serve

def forever():
    while True:
        pass

def describe(error):
    return {"message": str(error)}

serve("played", {"forever": forever, "nap": lambda: time.sleep(0.2), "odd": lambda: {1, 2}}, describe)
`;

test.runIf(existsSync('/usr/bin/python3'))(
  'a Python worker gives up what is cancelled, begun or not, and outlives results that can’t be sent',
  async () => {
    const child = spawn('/usr/bin/python3', ['-B', '-c', program], {
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    const exit = once(child, 'exit');
    onTestFinished(() => void child.kill('SIGKILL'));
    const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
    const next = async () => JSON.parse((await lines.next()).value ?? 'null') as unknown;
    const tell = (requestId: string, method: string) =>
      child.stdin.write(`${JSON.stringify({ requestId, method, params: {} })}\n`);
    const failure = (requestId: string, issue: object) => ({
      requestId,
      error: { issues: [expect.objectContaining(issue)] },
    });
    expect(await next()).toMatchObject({ type: 'ready' });

    tell('1', 'nap');
    tell('2', 'forever');
    tell('2', 'cancel');
    expect(await next()).toEqual({ requestId: '1', result: null });
    expect(await next()).toEqual(failure('2', { code: 'CANCELLED' }));

    tell('3', 'odd');
    expect(await next()).toEqual(failure('3', { message: expect.stringContaining('set') }));
    tell('4', 'shutdown');
    expect(await next()).toEqual({ requestId: '4', result: null });
    expect((await exit)[0]).toBe(0);
  },
);
