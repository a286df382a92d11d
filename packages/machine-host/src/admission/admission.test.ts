/*
 * Checks the two layers of host admission. The first test feeds plain and odd records and lists to
 * the input checks; the second issues sessions, provokes refusals through an observing wrapper,
 * and compares the reports in order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createHostAdmissionAuthority, type HostGrant } from './authority.ts';
import { fixedGrantArray, record } from './input-checks.ts';
import { observeAdmissionRefusals, type AdmissionRefusalReport } from './observed.ts';

const grant: HostGrant = { route: 'machines', operations: ['list'] };
const scope = { authorityId: 'authority', workspaceId: 'machines' };

test('only plain records and lists are looked at, and a list is copied', () => {
  const grants = (length: number) => Array.from({ length }, () => grant);
  const copy = fixedGrantArray(grants(64));
  assert.equal(copy.length, 64);
  const withHole = grants(2);
  delete withHole[0];
  // Reading the element would throw an AssertionError, which the pattern below doesn't match, so
  // this also proves that no getter is run.
  const withGetter = Object.defineProperty(grants(1), 0, { get: assert.fail });
  for (const value of [
    grants(65),
    withHole,
    withGetter,
    Object.assign(grants(1), { more: 1 }),
    {},
  ]) {
    assert.throws(() => fixedGrantArray(value as never), /^TypeError: INVALID_HOST_GRANTS$/);
  }
  // A known key may be missing; only unknown ones are refused.
  assert.deepEqual(record({ a: 1 }, ['a', 'b'], 'X'), { a: 1 });
  const getter = Object.defineProperty({}, 'a', { get: assert.fail });
  for (const value of [{ c: 1 }, { [Symbol('a')]: 1 }, getter, [], null]) {
    assert.throws(() => record(value as never, ['a'], 'X'), /^TypeError: INVALID_X$/);
  }
});

test('a session does what it was granted until it is revoked, and refusals are reported', () => {
  const reports: AdmissionRefusalReport[] = [];
  const own = createHostAdmissionAuthority({ hostId: 'host' });
  const actor = { kind: 'agent', id: 'qiv' } as const;
  // Issued past the wrapper, so its refusal is reported without an actor.
  const earlier = own.issueTrustedSession({ actor, grants: [], ...scope });
  const authority = observeAdmissionRefusals(own, (report) => {
    reports.push(report);
    // A failing observer must not replace the refusal.
    throw new Error('Nobody counts.');
  });
  const session = authority.issueTrustedSession({ actor, grants: [grant], ...scope });
  const request = { session, route: 'machines', ...scope };
  const admission = authority.admit({ ...request, operation: 'list' });
  assert.deepEqual(admission.actor, actor);
  const refused = [
    () => authority.admit({ ...request, operation: 'stop' }),
    () => authority.admitRoute({ ...request, route: 'files' }),
    () => authority.admitRoute({ ...request, workspaceId: 'other' }),
    () => authority.admitRoute({ ...request, session: { sessionId: session.sessionId } }),
    () => authority.admitRoute({ ...request, session: earlier }),
  ];
  for (const ask of refused) assert.throws(ask);
  authority.revoke(session);
  assert(admission.signal.aborted);
  assert.throws(() => admission.assertCurrent(), { code: 'HOST_SESSION_REVOKED' });
  assert.throws(() => authority.admitRoute(request), { code: 'HOST_SESSION_REVOKED' });
  // The order is that of the asks. The throw of assertCurrent is missing here because it doesn't
  // pass through the wrapper.
  assert.deepEqual(reports, [
    { code: 'HOST_OPERATION_DENIED', actor: 'agent' },
    { code: 'HOST_ROUTE_DENIED', actor: 'agent' },
    { code: 'HOST_SCOPE_MISMATCH', actor: 'agent' },
    { code: 'HOST_SESSION_UNKNOWN' },
    { code: 'HOST_ROUTE_DENIED' },
    { code: 'HOST_SESSION_REVOKED', actor: 'agent' },
  ]);
});
