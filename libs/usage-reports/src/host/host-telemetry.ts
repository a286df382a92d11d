import { after, isPlainRecord, type Unsubscribe } from '@zorlen/core';
import type { RuntimeClient } from '@zorlen/runtime/client';
import { AccountPreference } from '../consent/account-preference.ts';
import type { TelemetryPreference } from '../consent/preference.ts';
import type { DeploymentAnswer } from '../origin-answers/deployments.ts';
import type { OriginAnswerResolver } from '../origin-answers/resolver.ts';
import type { ReporterBounds } from '../telemetry/bounds.ts';
import {
  toLateEntry,
  toRuntimeEntry,
  type HostFields,
  type PreparationState,
  type RuntimeEntry,
} from '../telemetry/entries.ts';
import {
  createIngestReporter,
  type Consent,
  type IngestReporter,
  type SenderIdentity,
} from '../telemetry/reporter.ts';
import { HoldQueue, nodeHoldBounds } from './hold-queue.ts';

export type HostIdentity =
  | {
      readonly kind: 'signed-in';
      readonly principalId: string;
      /** The value of the header. */
      readonly authorization: string;
    }
  | Exclude<SenderIdentity, { kind: 'signed-in' }>;

export interface HostTelemetryOptions {
  /** The origin of the maker's services. */
  readonly apiOrigin: string;
  readonly preference: Pick<TelemetryPreference, 'current'>;
  readonly readIdentity: () => Promise<HostIdentity> | HostIdentity;
  readonly deployments: OriginAnswerResolver<DeploymentAnswer>;
  /** The host's own label in the entries. */
  readonly route?: string;
  /** What the names of models may end in, such as "jscad.js". */
  readonly modelEndings?: readonly string[];
  readonly fetch?: typeof globalThis.fetch;
  readonly now?: () => number;
  readonly bounds?: Partial<ReporterBounds>;
  /** Milliseconds that the last flush may take. */
  readonly shutdownWait?: number;
}

export interface HostTelemetry {
  /** Reports an entry, if that is allowed. Never throws. */
  record(entry: RuntimeEntry): void;
  /** Reports what a runtime client does, until the returned function is called. */
  subscribe(client: ObservedClient, caller: HostFields['caller']): Unsubscribe;
  /** The labels of the entries that are made elsewhere. */
  context(caller: HostFields['caller']): HostFields;
  /** Sends what waits, if that can be done in time. */
  shutdown(): Promise<void>;
}

export type ObservedClient = Pick<RuntimeClient, 'on' | 'observe'>;

const nodeShutdownWait = 2000; // milliseconds: the person waits for the application to end
const identityAge = 30_000; // milliseconds: while nobody may send, it is looked again who is signed in

/**
 * Stands between the work that is reported and the reporter. Nothing is asked of the maker's services before there is
 * something to report, and nothing is reported unless the person's choice allows it.
 */
export function createNodeHostTelemetry(options: HostTelemetryOptions): HostTelemetry {
  return new NodeHostTelemetry(options);
}

class NodeHostTelemetry implements HostTelemetry {
  readonly #options: HostTelemetryOptions;
  readonly #fetch: typeof globalThis.fetch;
  readonly #now: () => number;
  readonly #held = new HoldQueue();
  readonly #account: AccountPreference;
  readonly #drained = Promise.withResolvers<void>();
  readonly #rechecks = new Set<Promise<void>>();
  #signedIn: Extract<HostIdentity, { kind: 'signed-in' }> | undefined;
  #resolvedOnce = false;
  #isBootstrapping = false;
  #identityReadAt = -Infinity;
  #deployment: DeploymentAnswer | undefined;
  #deploymentAskedAt = -Infinity;
  #recordedAny = false;
  #reporter: IngestReporter | undefined;

  constructor(options: HostTelemetryOptions) {
    this.#options = options;
    this.#fetch = options.fetch ?? globalThis.fetch;
    this.#now = options.now ?? Date.now;
    const { apiOrigin } = options;
    this.#account = new AccountPreference({ fetch: this.#fetch, apiOrigin }, this.#now);
  }

  record(entry: RuntimeEntry): void {
    try {
      this.#record(entry);
    } catch {
      // The entry is not reported.
    }
  }

  subscribe(client: ObservedClient, caller: HostFields['caller']): Unsubscribe {
    const context = this.context(caller);
    const modelEndings = new Set(this.#options.modelEndings);
    let stopListening: Unsubscribe | undefined;
    let isEnded = false;
    const followPolicy = () => {
      if (isEnded || stopListening) return;
      stopListening = this.#ensureReporter()?.onPolicy((policy) =>
        client.observe(policy === 'on' ? 'facts' : 'off'),
      );
    };
    const endings = [
      client.on('operation', (record) => {
        followPolicy();
        this.record(toRuntimeEntry(record, context, modelEndings));
      }),
      client.on('operation-late', (record) => this.record(toLateEntry(record, context))),
    ];
    followPolicy();
    void this.#drained.promise.then(followPolicy);
    return () => {
      isEnded = true;
      client.observe('off');
      stopListening?.();
      for (const end of endings) end();
    };
  }

  context(caller: HostFields['caller']): HostFields {
    const { route } = this.#options;
    return { caller, ...(route !== undefined && { route }) };
  }

  async shutdown(): Promise<void> {
    if (!this.#recordedAny) return;
    const { shutdownWait = nodeShutdownWait } = this.#options;
    const late = Promise.withResolvers<void>();
    const isLate = new AbortController();
    const callOff = after(shutdownWait, () => {
      isLate.abort();
      late.resolve();
    });
    try {
      await Promise.race([late.promise, this.#sendLast(isLate.signal)]);
    } finally {
      callOff();
      this.#reporter?.dispose();
    }
  }

  #record(entry: RuntimeEntry): void {
    if (this.#isOff()) return;
    this.#recordedAny = true;
    if (!this.#resolvedOnce) {
      this.#held.hold(entry, this.#now());
      this.#bootstrap();
      return;
    }
    const reporter = this.#ensureReporter();
    if (reporter) return reporter.record(entry);
    if (!this.#signedIn && this.#isCloudHost(true) && this.#consent() !== 'denied') {
      this.#recordAfterRecheck(entry);
    } else if (!this.#deployment && this.#now() - this.#deploymentAskedAt > identityAge) {
      void this.#askDeployment(); // it couldn't be reached before
    }
  }

  #isOff(): boolean {
    return this.#options.preference.current().preference === 'off';
  }

  /** Without an opt-in, only the maker's own cloud gets reports, and only of those who are signed in there. */
  #isReportingAllowed(): boolean {
    const { preference, explicitOptIn } = this.#options.preference.current();
    if (preference === 'off') return false;
    return explicitOptIn || this.#isCloudHost(this.#signedIn !== undefined);
  }

  #isCloudHost(isSignedIn: boolean): boolean {
    return isSignedIn && this.#deployment?.hosting === 'cloud';
  }

  #consent(): Consent {
    const { preference, explicitOptIn } = this.#options.preference.current();
    if (preference === 'off') return 'denied';
    const allowed = this.#signedIn && this.#account.allowedFor(this.#signedIn.principalId);
    // Without this, nobody would look again: a flush ends before it asks who is signed in.
    if (!allowed && !explicitOptIn && this.#now() - this.#identityReadAt > identityAge) {
      void this.#identityAtSend();
    }
    if (explicitOptIn || allowed) return 'granted';
    return allowed === false ? 'denied' : 'unknown';
  }

  #ensureReporter(): IngestReporter | undefined {
    if (!this.#isReportingAllowed() || !this.#resolvedOnce) return undefined;
    const { apiOrigin, now, bounds } = this.#options;
    this.#reporter ??= createIngestReporter({
      endpoint: `${apiOrigin}/v1/telemetry/ingest`,
      policyEndpoint: `${apiOrigin}/v1/telemetry/policy`,
      identity: () => this.#signedIn?.principalId,
      identityAtSend: () => this.#identityAtSend(),
      consent: () => this.#consent(),
      heldDropped: () => this.#held.dropped,
      fetch: (input, init) => this.#fetchWithBearer(input, init),
      now,
      bounds,
    });
    return this.#reporter;
  }

  #fetchWithBearer(input: string | URL | Request, init?: RequestInit): Promise<Response> {
    const headers = new Headers(init?.headers);
    if (this.#signedIn) headers.set('authorization', this.#signedIn.authorization);
    // A redirect would take the reports to another server, which nobody has agreed to.
    return this.#fetch(input, { ...init, headers, redirect: 'error' });
  }

  async #identityAtSend(): Promise<HostIdentity> {
    this.#identityReadAt = this.#now();
    const identity = await this.#readIdentity();
    if (identity.kind === 'unresolved') return identity;
    if (identity.kind === 'signed-in') {
      this.#signedIn = identity;
      this.#account.load(identity.principalId, identity.authorization);
    } else {
      this.#signedIn = undefined;
      this.#account.forget();
    }
    this.#resolvedOnce = true;
    return identity;
  }

  async #readIdentity(): Promise<HostIdentity> {
    try {
      return await this.#options.readIdentity();
    } catch {
      return { kind: 'unresolved', reason: 'provider-threw' };
    }
  }

  /** Finds out for whom entries are recorded, and how the server is hosted. Begins once. */
  #bootstrap(): void {
    if (this.#isBootstrapping) return;
    this.#isBootstrapping = true;
    let pause = nodeHoldBounds.backoffFirst;
    const attempt = async (): Promise<void> => {
      const identity = await this.#readIdentity();
      this.#held.expire(this.#now());
      if (identity.kind === 'unresolved') {
        after(pause, () => void attempt());
        pause = Math.min(nodeHoldBounds.backoffCap, pause * 2);
        return;
      }
      await this.#askDeployment();
      await this.#identityAtSend();
      this.#drain();
      this.#drained.resolve();
    };
    void attempt();
  }

  async #askDeployment(): Promise<void> {
    this.#deploymentAskedAt = this.#now();
    const { deployments, apiOrigin } = this.#options;
    const resolution = await deployments.resolve(apiOrigin);
    this.#deployment = resolution.state === 'known' ? resolution.answer : undefined;
  }

  #drain(): void {
    for (const entry of this.#held.takeAll()) this.record(entry);
  }

  /** Looks again who is signed in before the entry is recorded: somebody may have signed in since. */
  #recordAfterRecheck(entry: RuntimeEntry): void {
    const recheck = this.#identityAtSend().then(() => this.#ensureReporter()?.record(entry));
    this.#rechecks.add(recheck);
    void recheck.finally(() => this.#rechecks.delete(recheck));
  }

  async #sendLast(isLate: AbortSignal): Promise<void> {
    if (!this.#resolvedOnce && this.#held.size > 0) {
      this.#bootstrap();
      await this.#drained.promise;
    }
    this.#drain();
    await Promise.all(this.#rechecks);
    const reporter = this.#reporter;
    if (!reporter || reporter.waiting === 0 || this.#consent() === 'denied') return;
    const announced = Promise.withResolvers<void>();
    const stopListening = reporter.onPolicy(() => announced.resolve());
    try {
      await announced.promise;
      if (this.#consent() === 'unknown') await this.#account.settled;
      if (!isLate.aborted) await reporter.flush({ reason: 'shutdown' });
    } finally {
      stopListening();
    }
  }
}

/** Reads how a preparation ended from its answer. */
export function settledState(answer: unknown): PreparationState | undefined {
  if (!isPlainRecord(answer)) return undefined;
  const { status, reason, code } = answer;
  if (status === 'blocked' && typeof reason === 'string') return { status, reason };
  if (status === 'failed' && typeof code === 'string') return { status, code };
  return status === 'cancelled' || status === 'ready' ? { status } : undefined;
}
