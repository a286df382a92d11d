/*
 * Passes calls on to an authority and reports the code of each refused request, with the kind of
 * actor if the session was issued through this wrapper. The error itself is thrown on unchanged.
 */
import { HostAdmissionRefusal, type HostActor, type HostAdmissionAuthority } from './authority.ts';

export interface AdmissionRefusalReport {
  readonly code: string;
  /** Absent for a session that was issued before anybody observed. */
  readonly actor?: HostActor['kind'];
}

/** Wraps an authority, and tells its refusals besides. */
export function observeAdmissionRefusals(
  authority: HostAdmissionAuthority,
  onRefusal: (report: AdmissionRefusalReport) => void,
): HostAdmissionAuthority {
  // Weak, so that remembering an actor doesn't keep its session alive.
  const actors = new WeakMap<object, HostActor['kind']>();
  const observed =
    <Input, Result>(admit: (input: Input) => Result) =>
    (input: Input): Result => {
      try {
        return admit(input);
      } catch (error) {
        // Other errors, such as the TypeError for a malformed request, go unreported.
        if (error instanceof HostAdmissionRefusal) report(error.code, input);
        throw error;
      }
    };
  const report = (code: string, input: unknown): void => {
    const session = (input as { session?: unknown } | null)?.session;
    const actor = typeof session === 'object' && session ? actors.get(session) : undefined;
    try {
      onRefusal({ code, ...(actor && { actor }) });
    } catch {
      // Whoever counts refusals must not change them.
    }
  };
  return Object.freeze({
    hostId: authority.hostId,
    issueTrustedSession(input) {
      const session = authority.issueTrustedSession(input);
      // Reached only if the authority issued the session; a failed issue leaves no trace here and
      // isn't reported.
      actors.set(session, input.actor.kind);
      return session;
    },
    admitRoute: observed((input) => authority.admitRoute(input)),
    admit: observed((input) => authority.admit(input)),
    revoke: (session) => authority.revoke(session),
  } satisfies HostAdmissionAuthority);
}
