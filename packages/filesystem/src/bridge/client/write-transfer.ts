// Buffers cross a port by being moved, which takes them from the sender. So a write sends copies, unless its
// caller gives the bytes away.

import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { fileSystemBridgeActivity, type WritePayload } from './activity.ts';

/** The arguments to send. */
export function cloneWriteArgsForTransfer(method: string, args: readonly unknown[]): unknown[] {
  // When the bytes are given away, the caller's own arrays go into the sent arguments, and only
  // the outer array is new.
  const isHandedOver = handsOverBytes(args);
  // The lengths must be read before the arguments are sent: once its buffer has been moved, a
  // Uint8Array reports a byteLength of 0.
  const payloads = writePayloads(method, args);
  if (payloads.length > 0) {
    fileSystemBridgeActivity.emit({ kind: 'write', method, payloads, isHandedOver });
  }
  return isHandedOver ? [...args] : clonedArgs(method, args);
}

/** Whether the last argument is a `BytesOwnership` that says so. */
function handsOverBytes(args: readonly unknown[]): boolean {
  const last = args.at(-1);
  return isPlainRecord(last) && last['transfer'] === 'owned';
}

function clonedArgs(method: string, args: readonly unknown[]): unknown[] {
  const [first, ...rest] = args;
  // The length check keeps a call with a path alone as it is; without it, ['a'] would become ['a',
  // undefined].
  if (takesPathAndData(method) && args.length >= 2) {
    return [first, cloneWritePayloadForTransfer(rest[0]), ...rest.slice(1)];
  }
  if (!isPlainRecord(first)) return [...args];
  switch (method) {
    case 'writeFileChecked':
    case 'deleteFileChecked':
      // Unlike the cases below, this sends the record alone, without any arguments that follow it.
      return [clonedCheck(method, first)];
    case 'writeFiles':
      return [cloneFileMapForTransfer(first), ...rest];
    case 'commitPendingProjectDirectory': {
      const files = cloneFileMapForTransfer(first['files']);
      const manifest = cloneWritePayloadForTransfer(first['manifest']);
      return [{ ...first, files, manifest }, ...rest];
    }
    default:
      return [...args];
  }
}

/** Whatever else the caller's record holds stays here. */
function clonedCheck(method: string, { path, data, preconditions }: PlainRecord): PlainRecord {
  // For `deleteFileChecked` the spread of `false` adds nothing, so the record has no `data` key.
  // Preconditions that expect bytes rather than a hash need a copy too, since those bytes would be
  // moved like any others.
  return {
    path,
    ...(method === 'writeFileChecked' && { data: cloneWritePayloadForTransfer(data) }),
    preconditions: (preconditions as readonly PlainRecord[]).map((precondition) =>
      'expectedSha256' in precondition
        ? { path: precondition['path'], expectedSha256: precondition['expectedSha256'] }
        : {
            path: precondition['path'],
            expected: cloneWritePayloadForTransfer(precondition['expected']),
          },
    ),
  };
}

function cloneFileMapForTransfer(files: unknown): PlainRecord {
  // A commit whose `files` is no record therefore still sends an empty one.
  if (!isPlainRecord(files)) return {};
  return Object.fromEntries(
    Object.entries(files).map(([path, file]) => {
      // An entry without content is passed on as the same object, so no `content: undefined` is
      // added to it.
      if (!isPlainRecord(file) || file['content'] === undefined) return [path, file];
      return [path, { ...file, content: cloneWritePayloadForTransfer(file['content']) }];
    }),
  );
}

/**
 * The copy holds just the bytes of the view: 10 bytes out of a buffer of 1 MB become a buffer of
 * 10 bytes. Text and other values pass unchanged.
 */
function cloneWritePayloadForTransfer(payload: unknown): unknown {
  return isBytes(payload) ? new Uint8Array(payload) : payload; // `slice` of a Node.js buffer is no copy
}

/** The paths of a write that sends bytes, with their lengths. */
export function writePayloads(method: string, args: readonly unknown[]): WritePayload[] {
  // Writing 3 bytes to "a" gives [['a', 3]]. Writing text gives an empty list, and then no
  // activity is emitted.
  return contentsOf(method, args).flatMap(([path, payload]) =>
    typeof path === 'string' && isBytes(payload) ? [[path, payload.byteLength] as const] : [],
  );
}

/**
 * Pairs may hold anything, even `undefined` or `false` for the content; `writePayloads` sorts
 * those out.
 */
function contentsOf(method: string, [first, second]: readonly unknown[]): [unknown, unknown][] {
  if (takesPathAndData(method)) return [[first, second]];
  if (!isPlainRecord(first)) return [];
  if (method === 'writeFileChecked') return [[first['path'], first['data']]];
  const files = method === 'commitPendingProjectDirectory' ? first['files'] : first;
  const sendsFiles = method === 'writeFiles' || method === 'commitPendingProjectDirectory';
  if (!sendsFiles || !isPlainRecord(files)) return [];
  return Object.entries(files).map(([path, file]) => [
    path,
    isPlainRecord(file) && file['content'],
  ]);
}

function takesPathAndData(method: string): boolean {
  return ['writeFile', 'appendFile', 'appendFileFenced'].includes(method);
}

/**
 * Node.js buffers pass, being a subclass; a bare ArrayBuffer does not.
 */
function isBytes(payload: unknown): payload is Uint8Array {
  return payload instanceof Uint8Array;
}
