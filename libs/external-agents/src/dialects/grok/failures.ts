/*
 * Turns a Grok update into the reason for a stop, with a category and the actions a person can
 * take, or into undefined while Grok is still trying.
 */
import { getOwn, type PlainRecord } from '@zorlen/core';
import type { Stop } from '../dialect.ts';

/** Why the agent has given up, when the update tells that it has. */
export function grokFailureOf(update: PlainRecord): Stop | undefined {
  const { sessionUpdate, type } = update;
  const textOf = (value: unknown) => (typeof value === 'string' ? value : 'Grok gave up');
  if (sessionUpdate === 'auto_recovery_exhausted') {
    return { category: 'service', title: textOf(update.error), actions: ['retry'] };
  }
  // An error type may come with a retry that is still running, so `retrying` has to be ruled out
  // before the table is asked.
  if (sessionUpdate !== 'retry_state' || type === 'retrying') return undefined;
  if (type === 'exhausted') {
    const category = update.is_rate_limited === true ? 'limit' : 'service';
    return { category, title: textOf(update.reason), actions: ['retry'] };
  }
  const known = getOwn(retryFailures, String(update.error_type));
  // The order matters: defaults first, then the table's entry, then the title. `auth` gives
  // `access` with `login`; a type without an entry stays `service` with no actions.
  return { category: 'service', actions: [], ...known, title: textOf(update.message) };
}

const retryFailures: Readonly<Record<string, Pick<Stop, 'category' | 'actions'>>> = {
  auth: { category: 'access', actions: ['login'] },
  context_length: { category: 'limit', actions: ['new_session'] },
  rate_limited: { category: 'limit', actions: ['retry'] },
  encrypted_content_mismatch: { category: 'request', actions: ['new_session'] },
  invalid_params: { category: 'request', actions: [] },
  legacy_auth: { category: 'access', actions: [] },
  auth_transient: { category: 'service', actions: ['retry'] },
  http: { category: 'service', actions: ['retry'] },
  server: { category: 'service', actions: ['retry'] },
  idle_timeout: { category: 'service', actions: ['retry'] },
  empty_response: { category: 'service', actions: ['retry'] },
};
