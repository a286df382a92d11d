// The maker's cloud: keeps projects, publishes versions of them, and tells when another device has changed something.

import {
  CodedError,
  codeOf,
  isPlainRecord,
  messageOf,
  pause,
  retryAfterHeader,
} from '@zorlen/core';
import type { CloudProject } from '../channel/requests.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { AuthorizationFor } from '../git/environment.ts';
import type { Publication } from '../workflows/effects.ts';
import { publishFailureMessage, refusalBody, registerProjectFailureMessage } from './messages.ts';
import { moveOf, pageOf, type RemoteMove } from './moves.ts';

export interface CloudAccount {
  /** The address of the cloud, such as "https://api.example.org". */
  readonly origin: string;
  /** Absent while nobody is signed in. */
  readonly token?: string | undefined;
}

export interface Published {
  readonly publicationId: string;
  readonly url: string;
  readonly visibility: 'private' | 'public';
}

export interface MovesWatch {
  readonly projectId: string;
  /**
   * Awaited before the next request, so moves are handled one page at a time.
   */
  readonly moved: (move: RemoteMove) => Promise<void>;
  /** Hears why the cloud tells no moves. None are told from then on. */
  readonly refused: (refusal: { readonly code: string; readonly message: string }) => void;
  readonly signal: AbortSignal;
}

export type CloudService = ReturnType<typeof createCloudService>;

/**
 * Used after an answer of an unknown form, and after a failure that doesn't say when to try again.
 */
const pauseAfterFailure = 30_000; // milliseconds

/** A cloud that answers at once, whatever it answers, is asked no more often than this. */
const leastBetweenRequests = 1000; // milliseconds

/** The account may change at any time. Without one, everything is refused. */
export function createCloudService(account: () => CloudAccount | undefined) {
  // Sends a POST if there is a body, otherwise a GET, and returns the parsed JSON unchecked, so
  // each caller tests its form. The account is read anew for each request. `refusalMessage` words
  // both an answer that isn't ok and a missing token, which counts as a 401 without asking the
  // cloud.
  const ask = async (
    path: string,
    { body, signal }: { readonly body?: object; readonly signal?: AbortSignal },
    refusalMessage: (status: number, refusal: ReturnType<typeof refusalBody>) => string,
  ): Promise<unknown> => {
    const { origin, token } = account() ?? {};
    if (origin === undefined || origin === '') {
      throw new CodedError('CLOUD_UNAVAILABLE', 'There is no cloud to keep projects in.');
    }
    if (token === undefined) throw refusedWith(401, refusalMessage(401, {}));
    // Paths start with a slash, so one at the end of the origin is dropped to avoid a double one.
    const response = await fetch(`${origin.replace(/\/$/, '')}${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'manual', // what is sent is for the cloud alone
      ...(signal && { signal }),
    });
    const text = await response.text();
    // A redirect isn't followed and isn't ok either, so it ends here as a refusal.
    if (!response.ok) {
      const message = refusalMessage(response.status, refusalBody(text));
      throw refusedWith(response.status, message, retryAfterHeader(response));
    }
    try {
      return JSON.parse(text);
    } catch {
      // Callers treat this like any answer of an unknown form: `publish` throws, `listProjects`
      // returns an empty list, and `watchMoves` waits before it asks again.
      return undefined;
    }
  };

  const isOwnAddress = (url: string): boolean => {
    const { origin } = account() ?? {};
    // Compares scheme, host and port, so any path at the cloud matches, but the same host on
    // another port doesn't.
    return !!origin && URL.parse(url)?.origin === URL.parse(origin)?.origin;
  };

  return {
    isAvailable: (): boolean => (account()?.origin ?? '') !== '',

    isOwnAddress,

    /** Signs the person in at the cloud's own repositories, and nowhere else. */
    authorizationFor: (async ({ url }) => {
      const { token } = account() ?? {};
      return isOwnAddress(url) && token !== undefined ? `Bearer ${token}` : undefined;
    }) satisfies AuthorizationFor,

    /** Returns the address of the project's repository there. */
    async registerProject(project: { readonly id: string; readonly name: string }) {
      const answer = await ask('/v1/projects', { body: project }, (status, { code, message }) =>
        registerProjectFailureMessage(status, code, message),
      );
      const url = isPlainRecord(answer) ? answer['remoteUrl'] : undefined;
      // The address comes from the answer, so anything but a string that starts with "http:" or
      // "https:" is refused.
      if (typeof url === 'string' && /^https?:/.test(url)) return url;
      const message = 'Couldn’t find this project in the cloud. Try again.';
      throw new RevisionPortError('INVALID_TRANSPORT', message);
    },

    async listProjects(): Promise<CloudProject[]> {
      const answer = await ask('/v1/projects', {}, (status, { code, message }) =>
        status === 401
          ? 'Sign in to see your projects in the cloud.'
          : (message ??
            `Your projects in the cloud couldn’t be read (${code ?? status}). Try again.`),
      );
      const { projects } = isPlainRecord(answer) ? answer : {};
      return (Array.isArray(projects) ? projects : []).flatMap((project: unknown) => {
        const { id, name } = isPlainRecord(project) ? project : {};
        // An entry without a string for both id and name is skipped, and the others are still
        // listed.
        return typeof id === 'string' && typeof name === 'string' ? [{ id, name }] : [];
      });
    },

    async publish(publication: Publication & { readonly projectId: string }): Promise<Published> {
      const answer = await ask('/v1/publications', { body: publication }, publishFailureMessage);
      const { id, share } = isPlainRecord(answer) ? answer : {};
      const { url, visibility } = isPlainRecord(share) ? share : {};
      // Also narrows the type, so that the value can be returned as `Published` has it.
      const isKnown = visibility === 'private' || visibility === 'public';
      if (typeof id !== 'string' || typeof url !== 'string' || !isKnown) {
        throw new Error('Couldn’t create the link. Try again.');
      }
      return { publicationId: id, url, visibility };
    },

    /** Each request is answered once there is something to tell. */
    async watchMoves({ projectId, moved, refused, signal }: MovesWatch): Promise<void> {
      // Where the next request goes on from. It stays undefined until a first readable page, which
      // only sets the starting point: moves on that page aren't told.
      let next: number | undefined;
      while (!signal.aborted) {
        const query = next === undefined ? '' : `?after=${next}`;
        // Starts before the request and is awaited at the end of the round, so the request's own
        // time counts: after an answer in 200 milliseconds, 800 are left to wait, and after one in
        // 5 seconds, none.
        const isDue = pause(leastBetweenRequests, signal);
        try {
          const path = `/v1/projects/${encodeURIComponent(projectId)}/moves${query}`;
          const page = pageOf(
            await ask(path, { signal }, (status, { message }) => message ?? `Answered ${status}.`),
          );
          if (page && next !== undefined && page.moves.length > 0) {
            // `next` advances only after this. If `moved` fails and the watch goes on, the same
            // moves are asked for again.
            await moved(moveOf(page.moves));
          }
          // `next` keeps its value then, so no moves are passed over.
          if (!page) await pause(pauseAfterFailure, signal);
          next = page?.nextSequence ?? next;
        } catch (error) {
          // Aborting makes a running request fail, which is the normal end of a watch and no
          // refusal.
          if (signal.aborted) return;
          // An error without a status, such as a lost connection, counts as a 500 and is tried
          // again. A retry time of 0 is kept, and then `isDue` alone holds back the next request.
          const { status = 500, retryAfterMilliseconds = pauseAfterFailure } =
            error as Partial<RevisionPortError>;
          const isRefusal = status < 500 && status !== 429;
          // Asking again wouldn't help with these, so the watch ends: a 403 stops it, while a 429
          // or a 503 only delays it. A missing cloud has no status and would pass for a 500, so
          // its code is checked as well.
          if (isRefusal || codeOf(error) === 'CLOUD_UNAVAILABLE') {
            return refused({ code: codeOf(error) ?? '', message: messageOf(error) });
          }
          await pause(retryAfterMilliseconds, signal);
        }
        await isDue;
      }
    },
  };
}

function refusedWith(
  status: number,
  message: string,
  retryAfterMilliseconds?: number,
): RevisionPortError {
  const codes = {
    401: 'REMOTE_UNAUTHENTICATED',
    403: 'REMOTE_FORBIDDEN',
    404: 'REMOTE_NOT_FOUND',
    429: 'REMOTE_RATE_LIMITED',
  } as const;
  const known = codes[status as keyof typeof codes];
  // Statuses without a code of their own are split at 500: a 503 gives REMOTE_UNAVAILABLE, a 409
  // REMOTE_REJECTED.
  const code = known ?? (status >= 500 ? 'REMOTE_UNAVAILABLE' : 'REMOTE_REJECTED');
  return new RevisionPortError(code, message, { status, retryAfterMilliseconds });
}
