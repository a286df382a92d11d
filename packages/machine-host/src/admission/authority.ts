/*
 * Issues sessions to actors and decides which routes and operations each may use. Grants are
 * checked, copied and frozen at issue; a later request is looked up by its session object and
 * compared with them. What passes gets an admission that shares the abort signal of the session,
 * so one revocation ends all admissions of that session at once. Refusals are thrown with a code,
 * while a malformed request fails earlier with a TypeError.
 */
import { CodedError, deepFreeze, randomUuid } from '@zorlen/core';
import { fixedGrantArray, record } from './input-checks.ts';

/** Who is behind a port. */
export interface HostActor {
  readonly kind: 'user' | 'agent';
  readonly id: string;
}

/** Lets a session use operations of one route. */
export interface HostGrant {
  readonly route: string;
  readonly operations: readonly string[];
}

/** Issued to an actor, and worth nothing but as a key. */
export interface HostSession {
  /**
   * Nothing here is looked up by it; the session object itself is the key.
   */
  readonly sessionId: string;
}

/** Good until the session is revoked. */
export interface HostAdmission {
  /** Aborts when the admission is revoked. */
  readonly signal: AbortSignal;
  readonly actor: HostActor;
  /** Throws once the admission is revoked. Asked before and after everything that has an effect. */
  assertCurrent(): void;
}

/** What a caller's question comes with. Both have to hold before and after everything with an effect. */
export interface Admitted {
  readonly admission: HostAdmission;
  readonly signal: AbortSignal;
}

export interface SessionRequest {
  readonly actor: HostActor;
  readonly authorityId: string;
  readonly workspaceId: string;
  readonly grants: readonly HostGrant[];
}

export interface RouteRequest {
  readonly session: HostSession;
  readonly authorityId: string;
  readonly workspaceId: string;
  readonly route: string;
}

export interface OperationRequest extends RouteRequest {
  readonly operation: string;
}

export interface HostAdmissionAuthority {
  readonly hostId: string;
  issueTrustedSession(input: SessionRequest): HostSession;
  admitRoute(input: RouteRequest): HostAdmission;
  admit(input: OperationRequest): HostAdmission;
  revoke(session: HostSession): void;
}

/**
 * A class of its own, so that a wrapper can tell refusals from other errors with instanceof.
 */
export class HostAdmissionRefusal extends CodedError {}

/** Decides what the sessions of one host may do. It knows only sessions that it issued itself. */
export function createHostAdmissionAuthority({
  hostId,
}: {
  readonly hostId: string;
}): HostAdmissionAuthority {
  interface Known extends SessionRequest {
    readonly revocation: AbortController;
  }
  // Keyed by identity: a copy of a session is unknown, and an entry can be collected along with
  // its session.
  const sessions = new WeakMap<HostSession, Known>();

  // The order decides the code: a revoked session says so even if scope and route are wrong too.
  const admitRoute = (input: RouteRequest): { known: Known; admission: HostAdmission } => {
    const { session, authorityId, workspaceId, route } = input;
    const known = sessions.get(session);
    if (!known) return refuse('HOST_SESSION_UNKNOWN', 'This host didn’t issue the session.');
    if (known.revocation.signal.aborted) return refuse('HOST_SESSION_REVOKED', 'It was revoked.');
    if (known.authorityId !== authorityId || known.workspaceId !== workspaceId) {
      return refuse('HOST_SCOPE_MISMATCH', 'The session is for something else.');
    }
    if (!known.grants.some((grant) => grant.route === route)) {
      return refuse('HOST_ROUTE_DENIED', `The session may not use “${route}”.`);
    }
    const { signal } = known.revocation;
    // Reads the signal at each call, so an admission handed out earlier fails after a revocation.
    const assertCurrent = (): void => {
      if (signal.aborted) refuse('HOST_SESSION_REVOKED', 'The session was revoked.');
    };
    return { known, admission: Object.freeze({ signal, actor: known.actor, assertCurrent }) };
  };

  return Object.freeze({
    hostId,
    issueTrustedSession(input: SessionRequest) {
      // Comes before any member is read, so that a getter among them is never run.
      record(input, ['actor', 'authorityId', 'workspaceId', 'grants'], 'HOST_SESSION');
      const { authorityId, workspaceId } = input;
      const { kind, id } = record(input.actor, ['kind', 'id'], 'HOST_ACTOR');
      // Builds new objects and lists, so that later changes by the caller have no effect and
      // freezing leaves the caller's own untouched.
      const grants = fixedGrantArray(input.grants).map((grant) => {
        const { route, operations } = record(grant, ['route', 'operations'], 'HOST_GRANT');
        return { route, operations: [...operations] };
      });
      const session: HostSession = Object.freeze({ sessionId: randomUuid() });
      // The controller sits beside the frozen data; it is the only state of a session that
      // changes.
      sessions.set(session, {
        ...deepFreeze({ actor: { kind, id }, authorityId, workspaceId, grants }),
        revocation: new AbortController(),
      });
      return session;
    },
    admitRoute(input: RouteRequest) {
      record(input, ['session', 'authorityId', 'workspaceId', 'route'], 'HOST_ROUTE_REQUEST');
      return admitRoute(input).admission;
    },
    admit(input: OperationRequest) {
      const keys = ['session', 'authorityId', 'workspaceId', 'route', 'operation'];
      record(input, keys, 'HOST_OPERATION_REQUEST');
      const { known, admission } = admitRoute(input);
      const { route, operation } = input;
      // Several grants may name the same route; one that also lists the operation is enough.
      if (!known.grants.some((one) => one.route === route && one.operations.includes(operation))) {
        refuse('HOST_OPERATION_DENIED', `The session may not ask for “${operation}”.`);
      }
      return admission;
    },
    // The entry stays, so later requests are told HOST_SESSION_REVOKED and not
    // HOST_SESSION_UNKNOWN. An unknown session is passed over without an error, and a second
    // revocation changes nothing.
    revoke(session: HostSession) {
      sessions
        .get(session)
        ?.revocation.abort(new HostAdmissionRefusal('HOST_SESSION_REVOKED', 'It was revoked.'));
    },
  });
}

function refuse(code: string, message: string): never {
  throw new HostAdmissionRefusal(code, message);
}
