/*
 * Plays the billing service on a local server and checks how receipts, refusals and silence become
 * a resolution or a coded failure. Each look-up case goes through lookUp, which starts a server
 * with the answer under test, points resolveInvocation at it and hands back the promise to
 * inspect. The last test needs no server: it checks which transport a run gets for its recorded
 * mode, and how the deployment's answer is read.
 */
import { startModelServer, type PlayedBilling } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { resolveInvocation, type BillingConfiguration } from './billing.ts';
import { resolveDeployment, runTransportOf } from './deployment.ts';

const never = new AbortController().signal;

/**
 * Wraps the pending promise in an object, so awaiting this function waits only for the server. A
 * bare promise would be awaited as well, and a test could not abort in between.
 */
async function lookUp(
  receipt: PlayedBilling['receipt'],
  { attemptId = 'run:1:0', signal = never, ...more }: LookUp = {},
) {
  const server = await startModelServer([], {
    billing: { token: 'mine', ...(receipt && { receipt }) },
  });
  onTestFinished(server.close);
  // The spread comes last, so a case can replace the token or add a time limit.
  const billing = { baseUrl: server.url, auth: async () => 'mine', ...more };
  const resolution = resolveInvocation(billing, { attemptId, signal });
  return { resolution, server };
}
type LookUp = Partial<BillingConfiguration> & {
  readonly attemptId?: string;
  readonly signal?: AbortSignal;
};

const terminal = {
  state: 'terminal',
  operationId: 'op-1',
  receipt: { customerState: 'charged', chargedCreditAtoms: 5 },
};

test.each([
  [{ state: 'pending', settlesBy: '2030-01-01T00:00:00Z' }, 'pending'],
  [{ state: 'unavailable' }, 'unavailable'],
  [{ state: 'not_found' }, 'unavailable'],
  [{ state: 'not_found', voided: true }, 'voided'],
  [terminal, 'terminal'],
  [{ status: 500, body: {} }, 'unavailable'],
] as const)('the receipt %j means that a call is %s', async (receipt, status) => {
  const { resolution } = await lookUp(() => receipt);
  expect(await resolution).toMatchObject({ status });
});

// An empty identity is refused before any request goes out; a terminal receipt without its
// operation and charge fails the schema.
test.each([
  ['somebody else', () => terminal, { auth: async () => 'other' }, 'UNAUTHENTICATED'],
  [
    'a refused account',
    () => ({ status: 403, body: { code: 'ACCOUNT_SUSPENDED', message: 'Call us.' } }),
    {},
    'ACCOUNT_SUSPENDED',
  ],
  ['a web page', () => ({ status: 200, body: '<html>' }), {}, 'MALFORMED_RESPONSE'],
  ['half a receipt', () => ({ state: 'terminal' }), {}, 'MALFORMED_RESPONSE'],
  ['no identity', () => terminal, { attemptId: '' }, 'INVALID_REQUEST'],
] as const)('a look-up that meets %s fails', async (_, receipt, more, code) => {
  const { resolution } = await lookUp(receipt as PlayedBilling['receipt'], more);
  await expect(resolution).rejects.toMatchObject({ code });
});

test('a look-up that hangs tells nothing in the end, unless the caller has left', async () => {
  const hangs = () => 'hang' as const;
  const late = await lookUp(hangs, { lookupTimeout: 20 });
  expect(await late.resolution).toEqual({ status: 'unavailable' });
  const leaving = new AbortController();
  const left = await lookUp(hangs, { signal: leaving.signal });
  // This reason is no TimeoutError, so the look-up rethrows it instead of answering "unavailable".
  leaving.abort(new Error('Stopped.'));
  await expect(left.resolution).rejects.toThrow('Stopped.');
});

test('a run has the payer that it began with', async () => {
  const baseUrl = 'http://localhost';
  const funded = { baseUrl: `${baseUrl}/funded` };
  const unfunded = { baseUrl: `${baseUrl}/unfunded` };
  const deployment = {
    ask: async () => 'funded',
    forRun: (mode: string) => (mode === 'funded' ? funded : unfunded),
  };
  expect(runTransportOf({ baseUrl, deployment }, 'funded')).toBe(funded);
  expect(runTransportOf({ baseUrl }, undefined)).toEqual({ baseUrl });
  // An unreadable mode, a funded run without funding, and a deployment without a recorded mode
  // each throw.
  for (const [transport, mode] of [
    [{ baseUrl }, 'by-the-moon'],
    [{ baseUrl }, 'funded'],
    [{ baseUrl, deployment }, undefined],
  ] as const) {
    expect(() => runTransportOf(transport, mode)).toThrow(/resume/);
  }
  expect(await resolveDeployment(async () => 'funded')).toBe('funded');
  expect(await resolveDeployment(async () => 'perhaps')).toBe('unknown');
  // This promise never settles and ignores the signal, so only the limit of 10 ms ends the wait.
  expect(await resolveDeployment(() => new Promise(() => undefined), undefined, 10)).toBe(
    'unknown',
  );
});
