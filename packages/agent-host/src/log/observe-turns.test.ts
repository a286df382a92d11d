/*
 * Tests how runs are read out of a log, and how the results of geometric tests are judged. The
 * first test lets an agent work through two runs, builds a log from the text that it stored, and
 * reads this with a page reader that counts its calls. The others call resultOfTests and checkOf
 * directly, without a log.
 */
import { expect, test } from 'vitest';
import { openAgent } from '../session/fixtures/open-agent.ts';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { createEventLogAppender } from './appender.ts';
import { observeOwnTurns, type ReadPage } from './observe-turns.ts';
import { checkOf, resultOfTests } from './observed-checks.ts';

test('what a run did is read back from its log, page by page', async () => {
  const agent = await openAgent({
    rules: [
      ({ messages }) =>
        messages.at(-1)!.role === 'tool'
          ? { text: 'It says hello.' }
          : {
              text: 'I look.',
              calls: ['read_file', 'evaluate_model'].map((name) => ({
                name,
                input: { targetFile: 'a' },
              })),
            },
    ],
    files: { a: 'Hello' },
    serverOptions: { billing: {} },
    account: 'me',
  });
  // A run takes two model calls here: one asks for two tools, the other answers once the last
  // message is a tool's. The second run starts after the first has ended, and so has one prior
  // turn.
  for (const runId of ['one', 'two']) {
    await agent.say(runId, `Read, ${runId}.`);
    await agent.ended(runId);
  }
  const log = await createEventLogAppender(createMemoryLogStorage(agent.storage.text));
  let pages = 0;
  const read: ReadPage = async (request) => {
    pages += 1;
    // This limit replaces the one that observeOwnTurns asks for, so that a short log takes several
    // pages.
    return log.readBatch({ ...request, limit: 5 });
  };
  const { runs, ownsEpoch } = await observeOwnTurns(read, 'chat', { content: true });
  // Reading stops as soon as the cursor reaches the end: 10 rows take two pages and 11 take three,
  // with no empty page after them.
  expect(pages).toBe(Math.ceil(log.read().length / 5));
  expect(ownsEpoch(log.read()[0]!.leaderEpoch)).toBe(true);
  expect(ownsEpoch('other')).toBe(false);
  expect(runs).toMatchObject([
    {
      runId: 'one',
      termination: 'completed',
      invocations: [
        { purpose: 'generation', status: 'terminal', settledAt: expect.any(Number) },
        { purpose: 'generation' },
      ],
      tools: [
        { toolName: 'read_file', output: { isError: false }, arguments: { targetFile: 'a' } },
        { toolName: 'evaluate_model' },
      ],
      kernel: 'jscad',
      intervals: [{ phase: 'admission', end: expect.any(Number) }],
      content: { prompt: 'Read, one.', reply: [{ text: 'It says hello.' }] },
    },
    { runId: 'two', priorTurns: 1, content: { prompt: 'Read, two.' } },
  ]);
  const { runs: facts } = await observeOwnTurns(read, 'chat');
  // The fragment lacks its first letter, so it finds both the file's "Hello" and the reply's
  // "hello".
  expect(JSON.stringify(facts)).not.toContain('ello');
});

test.each([
  [['passed', 'skipped'], false, 'not-run'],
  [['passed'], true, 'inconclusive'],
  [['failed', 'inconclusive'], true, 'failed'],
  [['unsupported', 'passed'], false, 'unsupported'],
  [[], true, 'inconclusive'],
  [[], false, 'not-run'],
] as const)('tests that are %j, with the time over: %s', (statuses, timedOut, result) => {
  expect(resultOfTests(statuses, timedOut)).toBe(result);
});

test('a check names its requirements and sources once, in order', () => {
  const tests = [
    { targetFile: 'b.ts', ordinal: 1, status: 'passed' },
    { targetFile: 'a.ts', id: 'x', status: 'failed' },
    { targetFile: 'b.ts', ordinal: 1, status: 'passed' },
    'nothing',
  ];
  const sourceRevisions = [{ entry: 'm', files: { z: '2', a: '1', odd: 3 } }, { entry: 4 }];
  // The status of the whole run wins over the failed test. The repeated test is named once; the
  // bare string, the numeric digest and the numeric entry are dropped.
  expect(checkOf({ tests, sourceRevisions, runStatus: 'passed', omittedTests: 2 })).toEqual({
    result: 'passed',
    revision: ['m\0a=1', 'm\0z=2'],
    requirements: ['#omitted:2', 'a.ts#x', 'b.ts#1'],
  });
  expect(checkOf({ passed: 3 })).toBeUndefined();
});
