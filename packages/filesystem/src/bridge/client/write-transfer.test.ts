/*
 * Runs write calls through the copying step and checks three things: what is sent, that the
 * caller's bytes survive a transfer, and which payload sizes are reported. All cases share the
 * same ten bytes, so a case that sent them uncopied would detach them for the following ones too.
 */
import { extractTransferables } from '@zorlen/rpc';
import { expect, test } from 'vitest';
import { cloneWriteArgsForTransfer, writePayloads } from './write-transfer.ts';

const data = new Uint8Array(10);
const fence = { epoch: 1 };
const check = {
  path: 'a',
  data,
  preconditions: [
    { path: 'a', expected: null },
    { path: 'b', expected: data },
    { path: 'c', expectedSha256: 'f', expected: undefined },
  ],
};
/**
 * The undefined `expected` must be gone, not just undefined, as toStrictEqual tells these apart;
 * null stays.
 */
const sentPreconditions = [
  { path: 'a', expected: null },
  { path: 'b', expected: data },
  { path: 'c', expectedSha256: 'f' },
];
const files = { 'src/a': { content: data, mode: 1 }, text: { content: 'b' }, none: {} };
const directory = { providerBasePath: 'p', files, manifest: new Uint8Array(2) };

// Payloads list binary file contents only: texts, the manifest and the bytes in preconditions are
// not counted.
test.for<[method: string, args: unknown[], sent: unknown[], payloads: unknown[]]>([
  ['writeFile', ['a', data], ['a', data], [['a', 10]]],
  ['writeFile', ['a', 'text'], ['a', 'text'], []],
  ['appendFileFenced', ['a', data, 7], ['a', data, 7], [['a', 10]]],
  [
    'writeFileChecked',
    [{ ...check, extra: 1 }, 'extra'],
    [{ path: 'a', data, preconditions: sentPreconditions }],
    [['a', 10]],
  ],
  ['deleteFileChecked', [check], [{ path: 'a', preconditions: sentPreconditions }], []],
  ['writeFiles', [files], [files], [['src/a', 10]]],
  ['commitPendingProjectDirectory', [directory, fence], [directory, fence], [['src/a', 10]]],
  ['stat', ['a', { extra: 1 }], ['a', { extra: 1 }], []],
])('%s sends copies of its bytes', ([method, args, sent, payloads]) => {
  const copies = cloneWriteArgsForTransfer(method, args);
  expect(copies).toStrictEqual(sent);
  // Transferring detaches the copies' buffers. Had `data` itself been among them, its length would
  // now be 0.
  structuredClone(copies, { transfer: extractTransferables(copies) });
  expect(data).toHaveLength(10);
  expect(writePayloads(method, args)).toEqual(payloads);
});
