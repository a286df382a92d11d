/*
 * Checks how failures of model calls become errors with a code, whatever form the server gave
 * them. Most cases build a Response and pass it to gatewayResponseError, which has to find a code,
 * a message and sometimes a waiting time in the body, the status and the headers. The rest cover
 * failures without a refused response: streamFailureError goes by the words of a message, and
 * gatewayFailureFrame looks for the gateway's own frame in the text of a stream.
 */
import { describe, expect, test } from 'vitest';
import { gatewayFailureFrame, gatewayResponseError, streamFailureError } from './errors.ts';

/**
 * A string body is sent as text/plain unless the headers say otherwise, so these cases need the
 * JSON to be recognised without its content type.
 */
const json = (status: number, body: object, headers: Record<string, string> = {}) =>
  new Response(JSON.stringify(body), { status, headers });

describe('a refusal', () => {
  // An unknown type inside "error" is kept as rawType, while an unknown flat code gives way to the
  // status: 413 with "odd" becomes REQUEST_TOO_LARGE. A retry-after of "4" becomes the number 4;
  // one that isn't a number of seconds leaves no details.
  test.each([
    ['without a body', new Response(null, { status: 403 }), { code: 'UNKNOWN_GATEWAY_ERROR' }],
    [
      'without a known type',
      json(401, { error: { type: 'odd', message: 'No.' } }),
      {
        code: 'UNKNOWN_GATEWAY_ERROR',
        rawType: 'odd',
        message: 'No.',
        status: 401,
      },
    ],
    [
      'in the flat form',
      json(400, { code: 'REQUEST_TOO_LARGE' }),
      {
        code: 'REQUEST_TOO_LARGE',
        message: 'REQUEST_TOO_LARGE',
      },
    ],
    [
      'of another form',
      json(413, { code: 'odd' }),
      {
        code: 'REQUEST_TOO_LARGE',
        message: 'Qiv model gateway returned HTTP 413.',
      },
    ],
    [
      'in plain text that tells how long to wait',
      new Response('Too many requests', { status: 429, headers: { 'retry-after': '4' } }),
      { code: 'RATE_LIMITED', status: 429, details: { retryAfterSeconds: 4 } },
    ],
    [
      'that names a date to wait for',
      json(429, { type: 'error' }, { 'retry-after': 'Sat, 1 Jan' }),
      {
        code: 'UNKNOWN_GATEWAY_ERROR',
        details: undefined,
      },
    ],
  ])('%s has a code all the same', async (_, response, expected) => {
    expect(await gatewayResponseError(response)).toMatchObject(expected);
  });
});

/**
 * The path in loc is joined with dots and put before msg, which gives "body.store: Not permitted".
 */
const validation = [{ type: 'extra_forbidden', loc: ['body', 'store'], msg: 'Not permitted' }];

// Reasons may sit in a list, under "detail", or in JSON that is itself a string within the body.
// Plain text counts up to its first line break, even if it starts with a bracket as JSON does. Web
// pages, JSON that is cut off and lists nested 30,000 deep fall back to the status.
test.each([
  [[{ error: { code: 400, message: 'No.', status: 'INVALID_ARGUMENT' } }], 'No.'],
  [{ error: 'No.' }, 'No.'],
  [{ object: 'error', message: 'No.', type: 'BadRequestError', code: 400 }, 'No.'],
  [{ detail: 'No.' }, 'No.'],
  [{ detail: validation }, 'body.store: Not permitted'],
  [{ object: 'error', message: { detail: validation } }, 'body.store: Not permitted'],
  [{ error: { message: 'Failed', metadata: { raw: '{"detail":"No."}' } } }, 'Failed: No.'],
  ['No.\nat main.py:5', 'No.'],
  ['[Errno 5] No.', '[Errno 5] No.'],
  ['<!doctype html><p>No.', 'Qiv model gateway returned HTTP 400.'],
  ['{"error":{"mess', 'Qiv model gateway returned HTTP 400.'],
  [`${'['.repeat(30_000)}${']'.repeat(30_000)}`, 'Qiv model gateway returned HTTP 400.'],
])('the reason of a refusal is found in %j', async (body, message) => {
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  const error = await gatewayResponseError(new Response(text, { status: 400 }));
  expect(error).toMatchObject({ code: 'INVALID_REQUEST', message });
});

// A 402 means missing credit even with an empty body, but a 429 needs insufficient_quota as its
// type or code.
test.each([
  [402, {}],
  [402, { detail: 'Balance too low' }],
  [402, { error: { type: 'unknown_error', code: 'invalid_request_error', message: 'No.' } }],
  [429, { error: { type: 'insufficient_quota', message: 'Check your plan.' } }],
  [429, { error: { type: 'requests', code: 'insufficient_quota', message: 'Check your plan.' } }],
])('a refusal with the status %i and %j is for missing credit', async (status, body) => {
  expect(await gatewayResponseError(json(status, body))).toMatchObject({
    code: 'INSUFFICIENT_CREDIT',
    status,
  });
});

test('the gateway’s own name for a refusal counts, not its status alone', async () => {
  const paused = json(402, { error: { type: 'SPENDING_PAUSED', message: 'Paused.' } });
  expect(await gatewayResponseError(paused)).toMatchObject({
    code: 'UNKNOWN_GATEWAY_ERROR',
    rawType: 'SPENDING_PAUSED',
  });
});

// The message speaks of quota and billing, yet the code stays RATE_LIMITED: a 429 isn't judged by
// such words.
test('a limit of a minute isn’t taken for missing credit, whatever it says', async () => {
  const message = 'You exceeded your current quota, please check your plan and billing details.';
  const body = [{ error: { code: 429, message, status: 'RESOURCE_EXHAUSTED' } }];
  expect(await gatewayResponseError(json(429, body))).toMatchObject({ code: 'RATE_LIMITED' });
});

// A part of the message is enough to choose the code, capitals don't hinder it, and the message
// itself is kept unchanged.
test.each([
  ['Your prompt is too long: 9 tokens > 8 maximum', 'INVALID_REQUEST'],
  ['STREAM ENDED early', 'MALFORMED_RESPONSE'],
  ['read ECONNRESET', 'PROVIDER_UNAVAILABLE'],
])('"%s" from a provider’s client means %s', (message, code) => {
  expect(streamFailureError(message)).toMatchObject({ code, message });
});

test('only a frame of the gateway itself ends a stream with its failure', () => {
  const event = (error: object) => `event: end\ndata: ${JSON.stringify({ error })}\n\n`;
  // Both frames contain the gateway's marker in the wrong place, once as a code and once as bare
  // data, so a plain text search would wrongly match them.
  const others = event({ type: 'other', code: 'qiv_gateway' }) + 'data: "qiv_gateway"\n\n';
  expect(gatewayFailureFrame(others, 200)).toBeUndefined();
  const ours = event({ type: 'qiv_gateway', code: 'odd', message: 'Ended.' });
  // The frame is found behind the foreign ones, and its unknown code is kept as rawType.
  expect(gatewayFailureFrame(others + ours, 200)).toMatchObject({
    code: 'UNKNOWN_GATEWAY_ERROR',
    rawType: 'odd',
    message: 'Ended.',
  });
});
