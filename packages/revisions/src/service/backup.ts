/*
 * Carries events between a running project's sync state and the outside. A connected or
 * disconnected remote ends the current cloud watch, and a connected one of kind `qiv` starts the
 * next, whose news goes back to the project as sync events. Closing and explicit pushes send an
 * event too, then wait for the state or fact that settles it, so the pushing itself happens behind
 * `project`.
 */
import { randomUuid } from '@zorlen/core';
import { cloudProjectIdOf } from '../actors/remotes.ts';
import type { CloudService } from '../cloud/service.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import { remoteTrackingRef } from '../git/transport-values.ts';
import type { RunningProject } from '../workflows/run-project.ts';

/** Hears from the cloud when another device has changed the project, as long as it is kept there. */
export function followMoves(
  project: RunningProject,
  cloud: CloudService,
  port: Pick<RevisionPort, 'listRemotes' | 'readRef'>,
  projectId: string,
): () => void {
  let watching = new AbortController();
  const watch = async (remote: string, signal: AbortSignal) => {
    // A failed lookup counts as no cloud project, and the watch then runs under the local
    // `projectId`.
    const cloudProjectId = await cloudProjectIdOf(port).catch(() => undefined);
    await cloud.watchMoves({
      projectId: cloudProjectId ?? projectId,
      signal,
      async moved({ generation, refs, heads }) {
        // Our own pushes are told too.
        const copies = await Promise.all(
          refs.map((ref) => port.readRef(remoteTrackingRef(remote, ref))),
        );
        // One deleted ref, one without a head, or one that differs from its tracking ref is enough
        // to report the move. An empty `refs` counts as known.
        const isKnown = refs.every(
          (ref, index) => heads[ref] !== undefined && heads[ref] === copies[index],
        );
        if (isKnown) return;
        project.send({ type: 'sync', event: { type: 'remoteMoved', generation, refs } });
      },
      refused: (refusal) =>
        project.send({ type: 'sync', event: { type: 'remoteRefused', ...refusal } }),
    });
  };
  const stop = project.facts.subscribe((fact) => {
    if (fact.type !== 'remoteConnected' && fact.type !== 'remoteDisconnected') return;
    // The old watch ends before the next begins, so a reconnect never leaves two running.
    watching.abort();
    watching = new AbortController();
    if (fact.type !== 'remoteConnected' || fact.kind !== 'qiv') return;
    void watch(fact.name, watching.signal);
  });
  return () => {
    stop();
    watching.abort();
  };
}

/** A project that closes waits no longer for its backup. What is missing then follows the next time. */
const longestLastPush = 10_000; // milliseconds

export async function lastPush(project: RunningProject): Promise<void> {
  project.send({ type: 'sync', event: { type: 'closing' } });
  const isOver = () => !['checking', 'pending'].includes(project.state.facets.sync.state);
  if (isOver()) return;
  // `isOver() || undefined` turns false into undefined, so the wait goes on while sync is
  // `checking` or `pending`.
  await project.statuses.first(() => isOver() || undefined, { within: longestLastPush });
}

export async function pushExplicitly(
  project: RunningProject,
  repositoryUrl: string,
): Promise<void> {
  const { remote, sync } = project.state.facets;
  const isAtRest = !['noRemote', 'checking', 'pending'].includes(sync.state);
  const isReady = remote.provider === 'github' && remote.url === repositoryUrl && isAtRest;
  if (!isReady) {
    const message = 'Wait for repository access to finish checking, then push again.';
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  }
  const pushId = randomUuid();
  // The fresh `pushId` keeps the outcome of another push from answering this one.
  const outcome = await project.ask(
    { type: 'sync', event: { type: 'pushNow', pushId, repositoryUrl } },
    (fact) => (fact.type === 'pushSettled' && fact.pushId === pushId ? fact.outcome : undefined),
  );
  if (outcome === 'backedUp') return;
  const message =
    'GitHub did not accept this push. Check repository access and changes, then try again.';
  throw new RevisionPortError('INVALID_TRANSPORT', message);
}
