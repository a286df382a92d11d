import { encode } from '@msgpack/msgpack';
import { expect, test } from 'vitest';
import { decodeFrame, readModelingRequest } from './envelopes.ts';
import { formatFailure, readFailure } from './failures.ts';

const id = '0123abcd-4567-89ab-cdef-0123456789ab';
const bytesOfId = Uint8Array.fromHex(id.replaceAll('-', ''));

test('frames of an engine are read, whichever way they hold its ids', () => {
  const answer = { success: true, request_id: id };
  expect(decodeFrame(JSON.stringify(answer))?.record).toEqual(answer);
  expect(decodeFrame(encode(answer))?.record).toEqual(answer);
  const packed = encode({ ...answer, request_id: bytesOfId });
  expect(decodeFrame(packed)).toEqual({ raw: packed, record: answer });
  expect(decodeFrame(encode({ success: true }))?.record).toEqual({ success: true });
  expect(decodeFrame(new Blob())).toBeUndefined();
});

test('a request gets the id that comes beside it', () => {
  const command = { type: 'modeling_cmd_req', cmd_id: 'other', cmd: { type: 'scene_clear_all' } };
  expect(readModelingRequest(JSON.stringify(command), id)).toEqual({ ...command, cmd_id: id });
  const batch = { type: 'modeling_cmd_batch_req', requests: [] };
  expect(readModelingRequest(JSON.stringify(batch), id)).toEqual({ ...batch, batch_id: id });
  expect(() => readModelingRequest('{"type":"ping"}', id)).toThrow('Unexpected WebSocketRequest');
});

test('failures survive as text, and nothing else is taken for one', () => {
  const failure = { error_code: 'bad_request', message: 'No "such" face' };
  expect(readFailure(formatFailure(failure, id))).toEqual({
    success: false,
    request_id: id,
    errors: [failure],
  });
  for (const other of ['no JSON', '{"success":true}', { success: false, errors: [] }, null]) {
    expect(readFailure(other)).toBeUndefined();
  }
});
