// Whether model calls are paid for can depend on the deployment that a host works with. A run keeps the answer with
// which it began.

import { after, CodedError, untilAborted } from '@zorlen/core';
import type { BillingMode } from '../contract/run-configuration.ts';
import type { ModelGatewayTransport } from './model-request.ts';

export interface Deployment {
  /** "funded" or "unfunded". */
  readonly ask: (signal: AbortSignal) => Promise<unknown>;
  readonly forRun: (mode: BillingMode) => ModelGatewayTransport;
}

const ANSWER_TIMEOUT = 5000; // milliseconds: a person waits for their message to be taken

/** Asks the deployment who pays. Never fails: what can't be learnt in time is unknown. */
export async function resolveDeployment(
  ask: Deployment['ask'],
  signal?: AbortSignal,
  milliseconds = ANSWER_TIMEOUT,
): Promise<BillingMode | 'unknown'> {
  const timeout = new AbortController();
  const callOff = after(milliseconds, () => {
    timeout.abort(new DOMException('The deployment answer timed out.', 'TimeoutError'));
  });
  const bounded = AbortSignal.any([timeout.signal, ...(signal ? [signal] : [])]);
  try {
    if (bounded.aborted) return 'unknown';
    const answer = await untilAborted(ask(bounded), bounded);
    return answer === 'funded' || answer === 'unfunded' ? answer : 'unknown';
  } catch {
    return 'unknown';
  } finally {
    callOff();
  }
}

/** Decides by which transport a run calls its model. Fails rather than have the wrong one pay. */
export function runTransportOf(
  transport: ModelGatewayTransport,
  recorded: string | undefined,
): ModelGatewayTransport {
  if (recorded !== undefined && recorded !== 'funded' && recorded !== 'unfunded') {
    throw unknownDeployment(
      'This run was started under a billing mode this build cannot read; update Qiv, then resume.',
    );
  }
  const { deployment, funding } = transport;
  if (deployment) {
    if (recorded !== undefined) return deployment.forRun(recorded);
    throw unknownDeployment(
      "Qiv could not learn whether this chat's model calls are funded, so it made none; resume once Qiv is reachable.",
    );
  }
  if (recorded === 'funded' && funding?.type !== 'funded') {
    throw unknownDeployment(
      "This run's model calls are funded, and this Qiv host cannot fund them, so it made none; resume it in a Qiv build that can.",
    );
  }
  return transport;
}

function unknownDeployment(message: string): CodedError {
  return new CodedError('DEPLOYMENT_UNKNOWN', message);
}
