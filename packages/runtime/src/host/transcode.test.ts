/*
 * Runs exports and direct conversions through a host with one transcoder, from "txt" to "copy",
 * that by default returns its input with a warning. Each test overrides only the part of the
 * definition it needs, such as `initialize` or `transcode`. Together they cover the options, a
 * failed start, cancelling and invalid answers.
 */
import type { KernelIssue } from '@zorlen/types';
import { expect, test } from 'vitest';
import { z } from 'zod';
import type { ExportFile, TranscodeResult } from '../contracts/results.ts';
import type { TranscoderDefinition } from '../contracts/transcoder.ts';
import { defineTranscoder } from '../plugins/capability-factories.ts';
import { startHost } from './fixtures/start-host.ts';

const file: ExportFile = { name: 'a.txt', mimeType: 'text/plain', bytes: new Uint8Array([1]) };
const text = { from: 'txt', files: [file] };
const warning: KernelIssue = {
  message: 'The colours are lost.',
  code: 'RUNTIME',
  type: 'runtime',
  severity: 'warning',
};
const answer = (...data: ExportFile[]): TranscodeResult => ({
  success: true,
  data,
  issues: [warning],
});

async function startTranscoder(definition: Partial<TranscoderDefinition>) {
  const transcoder = defineTranscoder({
    id: 'copier',
    edges: [
      {
        from: 'txt',
        to: 'copy',
        optionsSchema: z.strictObject({ times: z.int().optional() }),
        pinnedSourceOptions: { unit: 'm' }, // which the box kernel doesn't know
      },
    ],
    transcode: async ({ files }) => answer(...files),
    ...definition,
  });
  return startHost({ files: { 'a.box': '1' }, runtime: { transcoders: [transcoder()] } });
}

test('an export of an evaluated model is converted without another evaluation', async () => {
  const { client, kernel } = await startTranscoder({});
  const document = client.open({ source: { path: 'a.box' } });
  await document.evaluation();
  // The kernel has no "copy" export of its own: it exports "text" as "box.txt", and the transcoder
  // turns that into "copy". The warning of the transcoder has to arrive with the files.
  expect(await document.export('copy', { options: { times: 2 } })).toMatchObject({
    success: true,
    exportId: 'text',
    files: [{ name: 'box.txt' }],
    issues: [warning],
  });
  // The schema is strict, so the misspelt "time" is refused by name instead of being ignored.
  expect(await document.export('copy', { options: { time: 2 } })).toMatchObject({
    success: false,
    issues: [{ message: expect.stringMatching(/^Transcoder txt → copy option .*"time"/) }],
  });
  // One evaluation and one export serve both calls above; the refused one adds nothing to the
  // list.
  expect(kernel.calls).toEqual(['resolve', 'evaluate 1', 'export 1']);
});

test('a transcoder that fails to start is tried again by the next call', async () => {
  const failures = ['no memory'];
  const { client } = await startTranscoder({
    initialize() {
      // Takes the only failure out of the list, so the first start throws and the second finds
      // nothing left to throw.
      const [failure] = failures.splice(0, 1);
      if (failure !== undefined) throw new Error(failure);
    },
  });
  const message = 'Transcoder "copier" initialization failed: no memory';
  expect(await client.transcode({ ...text, to: 'copy' })).toMatchObject({
    issues: [{ message, code: 'TRANSCODER_INITIALIZATION_FAILED' }],
  });
  expect(await client.transcode({ ...text, to: 'copy' })).toMatchObject(answer(file));
});

test('a conversion that nobody waits for any more ends, and the next one runs', async () => {
  const running = Promise.withResolvers<void>();
  const outcomes: string[] = [];
  const { client } = await startTranscoder({
    async transcode({ files }, { signal }) {
      // The first run leaves an entry in `outcomes`, so later runs answer at once instead of
      // waiting for an abort.
      if (outcomes.length > 0) return answer(...files);
      running.resolve();
      await new Promise((resolve) => signal.addEventListener('abort', resolve));
      outcomes.push('stopped');
      throw new Error('stopped halfway');
    },
  });
  const controller = new AbortController();
  const stopped = client.transcode({ ...text, to: 'copy', signal: controller.signal });
  // Aborting any earlier could stop the request before the transcoder has begun, and its signal
  // would go untested.
  await running.promise;
  controller.abort();
  await expect(stopped).rejects.toMatchObject({ code: 'OPERATION_ABORTED' });
  expect(await client.transcode({ ...text, to: 'copy' })).toMatchObject({ success: true });
  expect(outcomes).toEqual(['stopped']);
});

test.for<[fault: string, code: string, transcode: () => TranscodeResult, ...messages: string[]]>([
  [
    'a throw',
    'TRANSCODER_EXECUTION_FAILED',
    () => {
      // Throws a plain string on purpose: its text must reach the message even without an `Error`
      // around it.
      throw 'too large';
    },
    'Transcoder "copier" failed: too large',
  ],
  ['no files', 'ARTIFACT_SET_INVALID', () => answer(), 'expected at least one file'],
  [
    'files that have no place or no type',
    'ARTIFACT_SET_INVALID',
    () =>
      answer(
        file,
        { ...file, name: '../b' },
        { ...file, mimeType: ' ' },
        { ...file, name: 'c', bytes: null! },
      ),
    'file 1 has an unsafe relative path',
    'file 2 duplicates an earlier path',
    'file 2 has no MIME type',
    'file 3 has invalid bytes',
  ],
])('%s of a transcoder is told as its fault', async ([, code, transcode, ...messages]) => {
  // The async wrapper turns a synchronous throw of a case into a rejected promise, as a real
  // transcoder would give.
  const { client } = await startTranscoder({ transcode: async () => transcode() });
  const result = await client.transcode({ ...text, to: 'copy' });
  expect(result.success).toBe(false);
  // The warning that `answer` adds is left out first. The rest must match in number and order:
  // files count from 0, and the third one yields two errors, as it repeats "a.txt" and has a blank
  // type.
  expect(result.issues.filter(({ severity }) => severity === 'error')).toEqual(
    messages.map((message) =>
      expect.objectContaining({ code, message: expect.stringContaining(message) }),
    ),
  );
});
