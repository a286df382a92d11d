/*
 * Tests how the bridge matches engine answers to commands, without a socket. createBridge gives it
 * a transport made of topics and arrays: tests emit answers or a closing, and read back what was
 * sent on, warned of or handed over. Awaited commands go through send, which turns a failure into
 * its codes; fired ones report through handedOver.
 */
import { decode, encode } from '@msgpack/msgpack';
import { randomUuid, Topic } from '@zorlen/core';
import { expect, test } from 'vitest';
import { decodeFrame, type EngineMessage, type ModelingRequest } from '../wire/envelopes.ts';
import { readFailure } from '../wire/failures.ts';
import { ZooEngineBridge } from './bridge.ts';

function createBridge(commandTimeout?: number) {
  const messages = new Topic<EngineMessage>({ name: 'messages' });
  const closings = new Topic<void>({ name: 'closings' });
  const sent: ModelingRequest[] = [];
  const transport = {
    connected: true,
    onMessage: messages.subscribe.bind(messages),
    onSocketClosed: closings.subscribe.bind(closings),
    sendRaw: (request: ModelingRequest) => void sent.push(request),
  };
  const warnings: string[] = [];
  const handedOver: unknown[] = [];
  const bridge = new ZooEngineBridge({
    transport,
    logger: { warn: (message) => warnings.push(message) },
    // Decoded from MessagePack, so that tests can compare plain records.
    sendResponse: async (answer) => void handedOver.push(decode(answer)),
    ...(commandTimeout !== undefined && { commandTimeout }),
  });
  return {
    bridge,
    transport,
    warnings,
    handedOver,
    close: () => closings.emit(),
    // Passes through the real decodeFrame, as does answerInBytes, so both the text and the binary
    // form of a frame are covered.
    answer: (record: object) => messages.emit(decodeFrame(JSON.stringify(record))!),
    answerInBytes: (record: object) => messages.emit(decodeFrame(encode(record))!),
    /** What the library gets for a command: the record of the answer, or the codes of the failure. */
    async send(id: string): Promise<unknown> {
      try {
        return decode(await bridge.sendModelingCommandFromWasm(id, '', request));
      } catch (failure) {
        // A failure that readFailure can't read becomes undefined and so matches no expected list
        // of codes.
        return readFailure(failure)?.errors.map((error) => error.error_code);
      }
    },
  };
}

const request = JSON.stringify({ type: 'modeling_cmd_req', cmd: { type: 'scene_clear_all' } });
const done = (id: string, type = 'modeling') => ({
  success: true,
  request_id: id,
  resp: { type, data: { modeling_response: { type: 'scene_clear_all', data: {} } } },
});
/**
 * The internal field is there to show that it isn't passed on to the library.
 */
const refusal = (id: string | undefined, ...codes: string[]) => ({
  success: false,
  request_id: id,
  errors: codes.map((error_code) => ({ error_code, message: 'No.', internal: 'x' })),
});

test('each command gets its own answer, in whatever order and form they come', async () => {
  const { answer, answerInBytes, send, warnings } = createBridge();
  const [first, second, third, fourth, fifth] = Array.from({ length: 5 }, randomUuid);
  const answers = [first!, second!, third!, fourth!, fifth!].map(send);
  // Nobody waits for this id. It must neither settle another command nor cause a warning.
  answer(done(randomUuid()));
  // Must leave the third command waiting: it is the answer after this one that counts.
  answer(refusal(third, 'auth_token_missing')); // means whoever sends before the credentials
  // The id comes as the 16 raw bytes of the UUID, yet the expected record has it as text with
  // dashes.
  answerInBytes({ ...done(third!), request_id: Uint8Array.fromHex(third!.replaceAll('-', '')) });
  // An unknown type still settles its command; it only adds a warning.
  answer(done(second!, 'novelty'));
  answer({ success: true, request_id: fifth }); // says nothing of how it went
  answer(refusal(first, 'bad_request', 'internal_engine'));
  // The first command has already failed, and this later success must not change that.
  answer(done(first!)); // twice
  answer(done(fourth!));
  expect(await Promise.all(answers)).toEqual([
    ['bad_request', 'internal_engine'],
    done(second!, 'novelty'),
    done(third!),
    done(fourth!),
    { success: true, request_id: fifth },
  ]);
  // A set, so the test doesn't depend on how often the warning is given, only on there being no
  // other.
  expect(new Set(warnings)).toEqual(new Set(['Unknown response type:']));
});

test('a batch is answered as a whole and for those of its commands that wait', async () => {
  const { answer, send, bridge } = createBridge();
  const answers = ['batch', 'a', 'b'].map(send);
  const { modeling_response: response } = done('a').resp.data;
  // The entry for a is expected to come out in the form of a single answer. The entry for b has an
  // empty list of errors, which settles nothing, so b waits until the bridge is disposed of.
  const batch = {
    success: true,
    request_id: 'batch',
    resp: { type: 'modeling_batch', data: { responses: { a: { response }, b: { errors: [] } } } },
  };
  answer(batch);
  bridge.dispose();
  expect(await Promise.all(answers)).toEqual([batch, done('a'), ['bridge_disposed']]);
});

test('the library hears the end of each command that it fired', async () => {
  const { bridge, answer, close, handedOver, transport } = createBridge();
  for (const id of ['a', 'b', 'c']) bridge.fireModelingCommandFromWasm(id, '', request);
  // Taken while all three are open. It resolves only because a and b are answered and the closing
  // ends c.
  const flushed = bridge.flushPending();
  answer(done('a'));
  answer(refusal('b', 'bad_request'));
  close();
  await flushed;
  const lost = { error_code: 'connection_problem', message: 'WebSocket closed' };
  expect(handedOver).toEqual([
    done('a'),
    { success: false, request_id: 'b', errors: [{ error_code: 'bad_request', message: 'No.' }] },
    { success: false, request_id: 'c', errors: [lost] },
  ]);
  // From here on sending fails, so a valid request and unreadable text are both expected to throw
  // at once, with the same code.
  transport.sendRaw = () => {
    throw new Error('Closed.');
  };
  for (const text of ['no JSON', request]) {
    expect(() => bridge.fireModelingCommandFromWasm('d', '', text)).toThrow(
      '"error_code":"fire_modeling_cmd_failed"',
    );
  }
});

test('a command that can get no answer fails, and the others go on', async () => {
  const { send, answer, transport, bridge } = createBridge();
  const waiting = send('a');
  // The second command under an id in use is refused, and the first keeps waiting for its answer,
  // as checked below.
  expect(await send('a')).toEqual(['duplicate_command']);
  const { sendRaw } = transport;
  transport.sendRaw = () => {
    throw new Error('Closed.');
  };
  expect(await send('b')).toEqual(['send_failed']);
  transport.sendRaw = sendRaw;
  answer(done('a'));
  expect(await waiting).toEqual(done('a'));

  const stopped = send('c');
  // Fails what is waiting, c, and also d, which is sent only afterwards: the interruption lasts.
  bridge.interrupt('The model was stopped.');
  expect(await Promise.all([stopped, send('d')])).toEqual([
    ['execution_interrupted'],
    ['execution_interrupted'],
  ]);
  // Undefined lifts the interruption. Otherwise e would fail with execution_interrupted and not
  // for the lost connection.
  bridge.interrupt(undefined);
  transport.connected = false;
  expect(await send('e')).toEqual(['connection_problem']);
  // Would hang if one of the failed commands still counted as pending.
  await bridge.flushPending();
});

test('a command whose answer is too late is given up', async () => {
  // Nothing answers within the 20 ms, so the command fails by itself. The answer that follows
  // finds nobody waiting and must do no harm.
  const { send, answer, bridge } = createBridge(20);
  expect(await send('a')).toEqual(['timeout']);
  answer(done('a'));
  await bridge.flushPending();
});
