/*
 * Checks how the suite runner recovers when its host fails in the middle of a run. `play` hands
 * out a new channel for each connection and records the files asked for: its first run finishes
 * one file and fails during the second, and later runs succeed. The error code given to `play`
 * decides whether the runner connects again or ends with what it has.
 */
import type { MainMessagePort } from '@zorlen/rpc';
import { suiteTimes } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import { createGeometrySuiteRunner } from './geometry-suite-runner.ts';

/** A geometry host whose process ends with the second file, for the reason that is given. */
function play(code: string) {
  const runs: string[][] = [];
  const connect = async () => {
    const { port1, port2 } = new MessageChannel();
    onTestFinished(() => port2.close());
    port2.addEventListener('message', ({ data }) => {
      if (data.type !== 'run') return;
      const { files } = data.options;
      runs.push(files);
      const tell = (event: object) => port2.postMessage({ type: 'event', event }, []);
      const result = (file: string) => ({ file, result: { success: true, issues: [], tests: [] } });
      // From the second run on, the files asked for succeed at once.
      if (runs.length > 1) {
        const accounting = { notRunFiles: [], cancelled: false, bailed: false };
        return port2.postMessage(
          { type: 'result', result: { files: files.map(result), accounting } },
          [],
        );
      }
      tell({ type: 'file-start', file: files[0] });
      tell({ type: 'file-progress', ...result(files[0]) });
      tell({ type: 'file-start', file: files[1] });
      // A test has started and never completes, so the failure below falls on 'worst' and not on
      // the file as a whole.
      tell({ type: 'test-start', file: files[1], test: { name: 'worst', suite: [], ordinal: 0 } });
      port2.postMessage({ type: 'error', message: 'It ended.', transport: { code } }, []);
    });
    port2.start();
    return port1 as unknown as MainMessagePort;
  };
  return { runner: createGeometrySuiteRunner(connect), runs };
}

const files = ['a', 'b', 'c'];

test('goes on after a file that ended its process', async () => {
  const { runner, runs } = play('GEOMETRY_HOST_EXITED');
  const result = await runner.run({ files });
  // One file was done and one was stopped, so the second process starts behind both, at 'c'.
  expect(runs).toEqual([files, ['c']]);
  expect(result.files.map(({ file }) => file)).toEqual(files);
  expect(result.files[1]!.result.tests[0]!.diagnostics[0]!.message).toMatch(
    /to an end\. It ended\./,
  );
});

test('stops after it where the first failure ends the run', async () => {
  const { runner, runs } = play('GEOMETRY_HOST_EXITED');
  const { accounting } = await runner.run({ files, bail: true });
  // The stopped test counts as a failure, so with `bail` there is no second connection.
  expect(runs).toHaveLength(1);
  expect(accounting).toMatchObject({ notRunFiles: ['c'], bailed: true, cancelled: false });
});

test('tells what was found out when the time is over', async () => {
  const { runner, runs } = play('GEOMETRY_DEADLINE');
  const result = await runner.run({ files });
  expect(runs).toHaveLength(1);
  // 'a' is done and 'b' was cut short, which leaves 'c' as not run. The test under way counts as
  // inconclusive.
  expect(result).toMatchObject({
    expiredBudget: suiteTimes.deadline,
    accounting: { notRunFiles: ['c'], cancelled: true, inconclusive: 1 },
  });
});
