/*
 * Tests the transport alone against a local engine server. Each test sets how the server greets a
 * socket or admits a token, then checks how initialize settles, which messages are heard and in
 * which order. The manners are reset before each test, while the log is shared by them all.
 */
import { encode } from '@msgpack/msgpack';
import { eventually } from '@zorlen/core/testing';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { acceptance, startEngineServer } from '../fixtures/start-engine-server.ts';
import { ZooWebSocketTransport, type TransportOptions } from './transport.ts';

const server = await startEngineServer();
beforeEach(() => server.behave());

/**
 * Never emptied, so the check for the token further down also covers what earlier tests logged.
 */
const logged: unknown[] = [];
const log = (...entry: unknown[]) => void logged.push(entry);

/**
 * Options given by a test replace the defaults. The transport is disposed when the test ends, also
 * when it fails.
 */
function createTransport(options: Partial<TransportOptions> = {}) {
  const transport = new ZooWebSocketTransport({
    baseUrl: server.url,
    token: server.token,
    logger: { debug: log, warn: log, error: log },
    ...options,
  });
  onTestFinished(() => transport.dispose());
  const heard: unknown[] = [];
  // Notes the request id, or the success flag of a message that has none, so that one list shows
  // the order.
  transport.onMessage(({ record }) => heard.push(record['request_id'] ?? record['success']));
  return { transport, heard };
}

const unavailable = { name: 'KclConnectionError', isApiUnavailable: true, statusCode: 503 };
const refused = { name: 'KclAuthError', statusCode: 401 };
const failed = { name: 'KclConnectionError', isApiUnavailable: true, statusCode: undefined };

// A told text goes before the engine's reason, and the reason before the default. Code 1000 is the
// exception: 'Bye.' doesn't appear. For 4403 the status is 4403 - 4000 = 403. Code 4000 counts as
// an unavailable API only without a told text.
test.for<[code: number, reason: string, told: string | undefined, error: object]>([
  [4401, '', undefined, { ...refused, msg: 'The Zoo proxy refused the connection credentials.' }],
  [4401, 'Old token.', undefined, { ...refused, msg: 'Old token.' }],
  [4403, 'No seat.', 'Buy a seat.', { ...refused, statusCode: 403, msg: 'Buy a seat.' }],
  [4000, 'No.', 'Full.', { name: 'KclConnectionError', isApiUnavailable: false, msg: 'Full.' }],
  [1001, 'Restart.', undefined, { ...unavailable, msg: expect.stringMatching(/: Restart\.$/) }],
  [1011, '', undefined, { ...unavailable, msg: expect.stringContaining('temporarily unavail') }],
  [1008, '', undefined, { ...refused, msg: 'The Zoo API rejected the connection credentials.' }],
  [1002, 'Which form?', undefined, { ...refused, msg: 'Which form?' }],
  [1000, 'Bye.', undefined, { ...refused, msg: expect.stringContaining('before authorization') }],
  [4000, '', undefined, { ...failed, msg: expect.stringContaining('closed with code 4000.') }],
])('an opening that ends with %i "%s" tells why', async ([code, reason, told, error]) => {
  // Closes before the session is accepted, so the close code decides how initialize fails.
  server.manners.greet = (socket) => socket.close(code, reason);
  const closeErrors = told === undefined ? undefined : { [code]: told };
  const { transport } = createTransport({ closeErrors });
  await expect(transport.initialize()).rejects.toMatchObject(error);
  expect(transport.connected).toBe(false);
});

test('an engine that is away, cuts the line or says nothing is told as such', async () => {
  server.manners.greet = (socket) => socket.terminate();
  await expect(createTransport().transport.initialize()).rejects.toMatchObject({
    isApiUnavailable: true,
  });
  const away = createTransport({ baseUrl: 'ws://127.0.0.1:1' });
  await expect(away.transport.initialize()).rejects.toMatchObject(unavailable);
  // This fails while the address is parsed, before there is a socket, hence the kind 'io' and not
  // a connection error.
  const wrong = createTransport({ baseUrl: 'no address' });
  await expect(wrong.transport.initialize()).rejects.toMatchObject({ kind: 'io' });

  // Silence both at the greeting and after the token leaves only the timeout to end the opening.
  server.manners.greet = () => undefined;
  server.manners.admit = () => undefined;
  const silent = createTransport({ authTimeout: 50 });
  await expect(silent.transport.initialize()).rejects.toMatchObject({ statusCode: 408 });
  const left = createTransport();
  const opening = left.transport.initialize();
  // Works without waiting, as initialize has set up its promise before it returns.
  left.transport.dispose();
  await expect(opening).rejects.toThrow('Transport disposed');
});

test('answers wait until the session is accepted, and foreign frames are dropped', async () => {
  server.manners.admit = (token, socket) => {
    expect(token).toBe(`Bearer ${server.token}`);
    // Sent before the acceptance, so these two have to be held back.
    for (const id of ['1', '2']) socket.send(encode({ success: true, request_id: id }));
    // The first frame can't be decoded, the second decodes to something that isn't a record. Both
    // are dropped with a warning, and the session goes on.
    socket.send('no JSON');
    socket.send('null');
    socket.send(JSON.stringify(acceptance));
    socket.send(JSON.stringify({ success: true, request_id: '3' }));
  };
  const { transport, heard } = createTransport();
  expect(() =>
    transport.sendRaw({ type: 'modeling_cmd_batch_req', batch_id: '', requests: [] }),
  ).toThrow('not open');
  await transport.initialize();
  // The acceptance comes first as true, then what was held in its order of arrival: a message
  // without an id as false, then '1' and '2'. '3' arrived after the acceptance.
  await eventually(() => expect(heard).toEqual([true, false, '1', '2', '3']));
  expect(JSON.stringify(logged)).toContain('Received unknown message type:');
  expect(JSON.stringify(logged)).not.toContain(server.token);

  let closings = 0;
  transport.onSocketClosed(() => (closings += 1));
  await server.disconnect(4401);
  // One closing is told once, although the opening was settled long before.
  await eventually(() => expect(closings).toBe(1));
  expect(transport.connected).toBe(false);
});
