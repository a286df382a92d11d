import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { AgentLauncher } from '@zorlen/agent-host';
import { after, createSerialQueue } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { TelemetryPreference } from '../consent/preference.ts';
import type { HostIdentity } from '../host/host-telemetry.ts';
import type { SourceFile } from './content.ts';
import { canonicalEvidence, evidenceKeys, sealed, summaryOfContent } from './envelope.ts';
import type { EvidenceEnvelope } from './envelope.ts';
import { readGrant, type PurposeGrant } from './grant.ts';
import {
  filePendingStore,
  type PendingEvidence,
  type PendingFiles,
  type PendingStore,
} from './pending-store.ts';
import { factsOf, projectedEnvelope } from './projection.ts';
import { submitEvidence } from './submit.ts';
import { fileUnreportedRuns } from './unreported-runs.ts';

export interface AgentReportsOptions {
  readonly apiOrigin: string;
  /** Keeps what the service has yet to take. */
  readonly directory: string;
  readonly preference: Pick<TelemetryPreference, 'current'>;
  readonly identity: () => HostIdentity;
  /** The application's version. */
  readonly release: string;
  readonly fetch?: typeof globalThis.fetch;
  readonly onError?: (error: unknown) => void;
}

export interface ObservedProject {
  readonly projectId: string;
  readonly launcher: Pick<AgentLauncher, 'observeTurns' | 'followRuns'>;
  /** Reads a file as the run has left it. */
  readonly readFile: (path: string) => Promise<Uint8Array>;
}

export interface RunObserver {
  /** Reports the run once it is over, as far as that is allowed then. */
  follow(chatId: string, runId: string): Promise<void>;
  close(): Promise<void>;
}

type SignedIn = Extract<HostIdentity, { kind: 'signed-in' }>;

const REQUEST_MILLISECONDS = 30_000;
const MINUTE = 60_000;
const grantAge = MINUTE;
const signInPause = MINUTE / 2; // until it is looked again who is signed in
const shortestPause = 1000; // also when the service wants to be asked again at once
const longestPause = 60 * MINUTE;
const mostPending = 16 * 1024 * 1024; // bytes: each change writes them all
const largestSource = 1024 * 1024;

/**
 * Reports what agents did in the projects whose account allows it. The records wait in a file until the service has
 * taken them, and each is cut to what is allowed when it is sent.
 */
export class AgentReports {
  readonly #options: AgentReportsOptions;
  readonly #store: PendingStore;
  readonly #unreported: ReturnType<typeof fileUnreportedRuns>;
  readonly #grants = new Map<string, { readonly at: number; readonly grant?: PurposeGrant }>();
  readonly #ending = new AbortController();
  readonly #inOrder = createSerialQueue();
  #pausedUntil = 0;
  #stopPause: (() => void) | undefined;

  constructor(options: AgentReportsOptions) {
    this.#options = options;
    const files: PendingFiles = {
      readFile: (path) => readFile(path, 'utf8'),
      async replaceFile(path, text) {
        await mkdir(dirname(path), { recursive: true });
        await writeFileAtomic(path, text, 0o600);
      },
    };
    this.#store = filePendingStore(join(options.directory, 'pending.json'), files);
    this.#unreported = fileUnreportedRuns(join(options.directory, 'unreported-runs.json'), files);
  }

  observe(project: ObservedProject): RunObserver {
    const closing = new AbortController();
    const signal = AbortSignal.any([closing.signal, this.#ending.signal]);
    const followed = new Set<Promise<void>>();
    const { projectId } = project;
    const track = (work: Promise<void>) => {
      const following = work
        .catch((error: unknown) => this.#options.onError?.(error))
        .finally(() => followed.delete(following));
      followed.add(following);
      return following;
    };
    const follow = (chatId: string, runId: string) =>
      track(
        this.#reportRun(project, chatId, runId, signal).catch((error: unknown) => {
          if (!signal.aborted) throw error;
          if (this.#options.preference.current().preference === 'off') return undefined;
          return this.#unreported.keep({ projectId, chatId, runId }); // the project closes first
        }),
      );
    const followUnreported = async () => {
      for (const { chatId, runId } of await this.#unreported.take(projectId)) {
        void follow(chatId, runId);
      }
    };
    this.#deliverSoon(); // what an earlier start has left
    void track(followUnreported());
    return {
      follow,
      async close() {
        closing.abort();
        while (followed.size > 0) await Promise.all(followed);
      },
    };
  }

  /** What waits is sent after the next start. */
  async close(): Promise<void> {
    this.#ending.abort();
    this.#stopPause?.();
    await this.#inOrder(() => undefined); // the file is whole
  }

  async #reportRun(
    project: ObservedProject,
    chatId: string,
    runId: string,
    signal: AbortSignal,
  ): Promise<void> {
    const { projectId, launcher } = project;
    await launcher.followRuns(chatId, [runId], signal);
    signal.throwIfAborted();
    const signedIn = this.#signedIn();
    if (!signedIn) return;
    // A project that closes must not wait for a silent server.
    const grant = await this.#grantFor(projectId, signedIn, signal);
    if (!grant) return;
    const isTold = grant.content !== undefined;
    const { runs, ownsEpoch } = await launcher.observeTurns(chatId, { content: isTold });
    const run = runs.find((one) => one.runId === runId);
    if (!run?.ending || run.ending.at < grant.since) return;
    const sources = await readSources(project, run.content?.changedPaths ?? []);
    const context = { grant, ownsEpoch, host: 'desktop', release: this.#options.release };
    const records: PendingEvidence[] = [];
    for (const fact of factsOf(run, sources)) {
      records.push(pendingOf(await projectedEnvelope(context, run, fact)));
    }
    await this.#makeRoom();
    await this.#store.hold(...records);
    this.#deliverSoon();
  }

  /** Returns the person in whose name something may be sent now. */
  #signedIn(): SignedIn | undefined {
    const { preference, identity } = this.#options;
    if (preference.current().preference === 'off') return undefined;
    const now = identity();
    return now.kind === 'signed-in' ? now : undefined;
  }

  /** Returns what the account lets the project report. Fails when the account can't be asked. */
  async #grantFor(
    project: string,
    signedIn: SignedIn,
    signal = this.#ending.signal,
  ): Promise<PurposeGrant | undefined> {
    const key = JSON.stringify([signedIn.principalId, project]);
    const known = this.#grants.get(key);
    if (known && Date.now() - known.at < grantAge) return known.grant;
    const grant = await readGrant(
      {
        principal: () => this.#signedIn()?.principalId,
        fetch: this.#fetchAs(signedIn, signal),
        apiBaseUrl: this.#options.apiOrigin,
        project,
      },
      'summary',
    );
    // Whoever has signed out meanwhile was told nothing.
    if (this.#signedIn()?.principalId === signedIn.principalId) {
      this.#grants.set(key, { at: Date.now(), ...(grant && { grant }) });
    }
    return grant;
  }

  #fetchAs({ authorization }: SignedIn, ending = this.#ending.signal): typeof globalThis.fetch {
    const { fetch = globalThis.fetch } = this.#options;
    return (input, init) => {
      const headers = new Headers(init?.headers);
      headers.set('authorization', authorization);
      const signal = AbortSignal.any([ending, AbortSignal.timeout(REQUEST_MILLISECONDS)]);
      return fetch(input, { ...init, headers, signal, redirect: 'error' });
    };
  }

  async #makeRoom(): Promise<void> {
    while ((await this.#store.size()).bytes > mostPending) {
      const oldest = await this.#store.oldest(50);
      await this.#store.release(oldest.map(({ key }) => key));
    }
  }

  /** Sends what waits. A service that has asked for patience gets it once its time is over. */
  #deliverSoon(): void {
    this.#stopPause?.();
    if (this.#ending.signal.aborted) return;
    const pause = Math.max(0, this.#pausedUntil - Date.now());
    this.#stopPause = after(pause, () => void this.#inOrder(() => this.#deliverAll()));
  }

  async #deliverAll(): Promise<void> {
    if (Date.now() < this.#pausedUntil) return this.#deliverSoon(); // the delivery before has only now been put off
    const pause = await this.#deliver().catch((error: unknown) => {
      if (!this.#ending.signal.aborted) this.#options.onError?.(error);
      return MINUTE;
    });
    if (pause === undefined) return;
    this.#pausedUntil = Date.now() + pause;
    this.#deliverSoon();
  }

  /** Returns the pause after which to go on, or nothing when all is sent. */
  async #deliver(): Promise<number | undefined> {
    while (!this.#ending.signal.aborted) {
      const [item] = await this.#store.oldest(1);
      if (!item) return undefined;
      if (this.#options.preference.current().preference === 'off') {
        await this.#store.purge(() => true);
        return undefined;
      }
      const signedIn = this.#signedIn();
      if (!signedIn) return signInPause;
      const { principalId } = signedIn;
      if (item.evidence.scope.principal !== principalId) {
        await this.#store.purge(({ scope }) => scope.principal !== principalId);
        continue;
      }
      const pause = await this.#submit(item.evidence, signedIn);
      if (pause !== undefined) return Math.min(longestPause, Math.max(shortestPause, pause));
      await this.#store.release([item.key]);
    }
    return undefined;
  }

  /** Returns the pause after which to try again, or nothing when the record is done with. */
  async #submit(evidence: EvidenceEnvelope, signedIn: SignedIn): Promise<number | undefined> {
    const { project } = evidence.scope;
    const transport = { fetch: this.#fetchAs(signedIn), baseUrl: this.#options.apiOrigin };
    // The service may know of a newer choice than we do. Then it is asked for, and at last the summary has to do.
    for (const attempt of ['as known', 'as asked again', 'as summary'] as const) {
      if (attempt !== 'as known') this.#grants.clear();
      const grant = await this.#grantFor(project, signedIn);
      if (this.#signedIn()?.principalId !== signedIn.principalId) return 0;
      if (!grant) return undefined;
      const allowed = await allowedForm(evidence, grant, attempt === 'as summary');
      const submission = await submitEvidence(transport, allowed);
      if (submission.kind === 'retry') return submission.afterMilliseconds;
      if (submission.kind === 'unauthenticated') return 10 * MINUTE;
      if (submission.kind !== 'stale') return undefined;
    }
    return undefined;
  }
}

async function allowedForm(
  evidence: EvidenceEnvelope,
  { policyEpoch, protection, content }: PurposeGrant,
  isSummary: boolean,
): Promise<EvidenceEnvelope> {
  const occurredAt = Date.parse(String(evidence.clocks['occurredAt']));
  const mayTell = !isSummary && content !== undefined && occurredAt >= content.since;
  const form = mayTell ? evidence : ((await summaryOfContent(evidence)) ?? evidence);
  return sealed({ ...form, retention: { policyEpoch, protection } }, form.projection.redactor);
}

function pendingOf(evidence: EvidenceEnvelope): PendingEvidence {
  const bytes = Buffer.byteLength(canonicalEvidence(evidence));
  return { key: evidenceKeys(evidence).semantic, evidence, bytes };
}

async function readSources(
  { readFile: read }: ObservedProject,
  paths: readonly string[],
): Promise<SourceFile[]> {
  const sources: SourceFile[] = [];
  for (const path of paths) {
    const bytes = await read(path).catch(() => undefined); // it was deleted, or lies elsewhere
    if (bytes) sources.push({ path, bytes: bytes.byteLength, ...textOf(bytes) });
  }
  return sources;
}

function textOf(bytes: Uint8Array): { readonly text?: string } {
  if (bytes.byteLength > largestSource) return {};
  try {
    return { text: new TextDecoder('utf-8', { fatal: true }).decode(bytes) };
  } catch {
    return {};
  }
}
