/*
 * Tests both ways in which `checkAbort` learns of a stop: the operation's abort signal and a word
 * in memory shared with the client. The context is a single module variable, so it is cleared
 * after each test.
 */
import { afterEach, expect, test } from 'vitest';
import {
  abortReason,
  beginDocumentAbort,
  documentAbortBytes,
  endDocumentAbort,
  signalDocumentAbort,
} from '../contracts/document-abort.ts';
import {
  checkAbort,
  clearAbortContext,
  isRenderAbortedError,
  RenderAbortedError,
  setAbortContext,
} from './abort-check.ts';

afterEach(clearAbortContext);

test('native work goes on until its signal aborts, and outside of operations always', () => {
  const controller = new AbortController();
  setAbortContext({ signal: controller.signal });
  checkAbort();
  controller.abort('superseded');
  // The reason was a plain string, so `checkAbort` makes an error of its own. Further down, a
  // reason that already is a `RenderAbortedError` is passed on.
  expect(checkAbort).toThrow(RenderAbortedError);
  clearAbortContext();
  checkAbort();

  const reason = new RenderAbortedError();
  setAbortContext({ signal: AbortSignal.abort(reason) });
  expect(checkAbort).toThrow(reason);
  expect(isRenderAbortedError(reason)).toBe(true);
});

test('a client that shares memory stops the operation between two native calls', () => {
  const word = new Int32Array(new SharedArrayBuffer(documentAbortBytes));
  const reasons: number[] = [];
  // This controller is never aborted, so only a changed word can stop the operation.
  const begin = (sequence: number) =>
    setAbortContext({
      signal: new AbortController().signal,
      documentSignalView: word,
      documentSignalState: beginDocumentAbort(word, sequence),
      onSharedAbort: (reason) => reasons.push(reason),
    });
  begin(1);
  checkAbort();
  signalDocumentAbort(word, { sequence: 1 }, abortReason.superseded);
  expect(checkAbort).toThrow(RenderAbortedError);
  expect(reasons).toEqual([abortReason.superseded]);

  endDocumentAbort(word, 1);
  // Takes the word's state afresh, so the abort of sequence 1 doesn't stop sequence 2.
  begin(2);
  checkAbort();
});
