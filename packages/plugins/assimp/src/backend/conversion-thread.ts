// Converts one model, and ends. Each conversion loads all that this imports, so it keeps to what it needs.
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '@zorlen/core';
import { AssimpError, type AssimpFailureCode, type ResolveFile } from './contract.ts';
import { convertFiles } from './convert.ts';
import type { ConversionData, ResolveAnswer, ThreadMessage } from './thread-messages.ts';

// Libraries tell there what they leave out of a file, which nobody would read.
const ignore = () => undefined;
Object.assign(console, { log: ignore, info: ignore, warn: ignore, error: ignore });

const host = parentPort!;
const asked: PromiseWithResolvers<Uint8Array | undefined>[] = [];

host.on('message', (answer: ResolveAnswer) => {
  if ('error' in answer) asked[answer.id]!.reject(answer.error);
  else asked[answer.id]!.resolve(answer.bytes);
});

const resolve: ResolveFile = (name) => {
  const question = Promise.withResolvers<Uint8Array | undefined>();
  tell({ type: 'resolve', id: asked.push(question) - 1, name });
  return question.promise;
};

const { files, options } = workerData as ConversionData;
try {
  const converted = await convertFiles(files, { ...options, resolve });
  const buffers = new Set(converted.files.map(({ bytes }) => bytes.buffer as ArrayBuffer));
  tell({ type: 'converted', result: converted }, [...buffers]);
} catch (error) {
  tell({ type: 'failed', message: messageOf(error), code: codeOf(error) });
}
host.close();

function tell(message: ThreadMessage, transfers: readonly ArrayBuffer[] = []): void {
  host.postMessage(message, [...transfers]);
}

/** The engine tells only in words that it has no room for something. */
function codeOf(error: unknown): AssimpFailureCode {
  if (error instanceof AssimpError) return error.code;
  const isTooLarge =
    error instanceof RangeError &&
    /allocation failed|invalid (?:array|string) length|uint32 capacity/i.test(error.message);
  return isTooLarge ? 'LIMIT_EXCEEDED' : 'CONVERSION_FAILED';
}
