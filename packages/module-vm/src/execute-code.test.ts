/*
 * Runs small modules through executeCode and checks both the answer and what is left behind.
 * Success must give the exports and an entry URL, while a throw, a syntax error or an abort must
 * resolve to an issue instead of rejecting. The temporary folder is looked at after a run has
 * settled, because the file exists only until then.
 */
import { readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { executeCode } from './execute-code.ts';

const temporaryModules = () =>
  readdirSync(tmpdir()).filter((name) => name.startsWith(`qiv-model-${process.pid}-`));

test("the file that a module runs from is the owner's alone and gone afterwards", async () => {
  // The module reads its own file's mode while it runs, as the file is already removed when
  // executeCode resolves.
  const result = await executeCode(`
    import { statSync } from 'node:fs';
    export const mode = statSync(new URL(import.meta.url)).mode & 0o777;`);
  expect(result).toMatchObject({
    success: true,
    value: { mode: process.platform === 'win32' ? 0o666 : 0o600 },
    entryUrl: expect.stringMatching(/^file:.*\/qiv-model-\d+-\d+-\w+\.mjs$/),
  });
  expect(temporaryModules()).toEqual([]);
});

test('the same code runs anew each time', async () => {
  const code = 'export const own = {};';
  const [first, second] = await Promise.all([executeCode(code), executeCode(code)]);
  // Two failed runs would both give false here, and so fail the test too.
  expect(first.success && first.value['own']).not.toBe(second.success && second.value['own']);
});

/**
 * This signal aborts from within the module, so it passes the check before loading and is caught
 * by the one after.
 */
const duringRun = new AbortController();
Object.assign(globalThis, { abortRun: () => duringRun.abort(new Error('Superseded')) });

for (const [message, code, signal] of [
  ['Too small', 'throw new Error("Too small");', undefined],
  ['Unexpected', 'const = 1;', undefined],
  ['Closed', 'globalThis.ran = true;', AbortSignal.abort(new Error('Closed'))],
  ['Superseded', 'globalThis.abortRun();', duringRun.signal],
] as const) {
  test(`a failed run is answered as an issue: ${message}`, async () => {
    await expect(executeCode(code, signal)).resolves.toMatchObject({
      success: false,
      issues: [
        {
          message: expect.stringContaining(message),
          code: 'RUNTIME',
          type: 'runtime',
          severity: 'error',
        },
      ],
    });
    expect(temporaryModules()).toEqual([]);
    expect(globalThis).not.toHaveProperty('ran');
  });
}
