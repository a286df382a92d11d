/*
 * Gathers runtime entries in a queue and posts them in batches while the server's policy is "on",
 * consent is granted and the signed-in person matches the entries. Recording an entry schedules
 * work: a probe of the policy endpoint when no valid policy is known, otherwise a flush. A flush
 * checks policy, consent and sender, takes a batch and delivers it, and repeats this until nothing
 * may be sent or nothing is left. A receipt can bring a new policy, which acts on the queue just
 * as a probed one does. Drops are added to one shared map of counts, which the next delivery
 * carries in its closing entry.
 */
import { after, randomUuid, Topic, type Unsubscribe } from '@zorlen/core';
import { z } from 'zod';
import { requestAnswer } from '../origin-answers/request-answer.ts';
import { boundMaxAge } from '../origin-answers/resolver.ts';
import {
  envelopeBytes,
  ingestBodyBounds,
  policyMaxAgeBounds,
  reporterBounds,
  type ReporterBounds,
} from './bounds.ts';
import { RuntimeEntryName, type RuntimeEntry } from './entries.ts';
import { policySchema, post, type Policy, type Receipt } from './post.ts';
import { EntryQueue, type QueuedEntry } from './queue.ts';
import { clampMilliseconds } from './vocabulary.ts';

export interface IngestReporterOptions {
  readonly endpoint: string;
  readonly policyEndpoint: string;
  /** Who is signed in now. */
  readonly identity: () => string | undefined;
  /** Looks who is signed in before something is sent. */
  readonly identityAtSend?: () => Promise<SenderIdentity>;
  /**
   * Asked again when recording, before a probe and around the sending of a batch, so that a
   * changed answer takes effect in the same reporter.
   */
  readonly consent: () => Consent;
  /** How many entries were dropped before there was a reporter. */
  readonly heldDropped?: () => number;
  readonly fetch: typeof globalThis.fetch;
  readonly now?: (() => number) | undefined;
  /** "off" keeps each entry of its own. */
  readonly merge?: 'default' | 'off';
  readonly bounds?: Partial<ReporterBounds> | undefined;
}

/**
 * While it is "unknown", entries are still queued and the policy may be asked for, but nothing is
 * posted.
 */
export type Consent = 'granted' | 'denied' | 'unknown';

export type SenderIdentity =
  | { readonly kind: 'signed-in'; readonly principalId: string }
  | { readonly kind: 'signed-out' }
  | { readonly kind: 'unresolved'; readonly reason: string };

/**
 * With "pagehide" one batch at most goes out, under the keepalive limit. When the policy is
 * unknown, "interval" keeps the queue and the other two drop it.
 */
export type FlushReason = 'interval' | 'pagehide' | 'shutdown';

export type DropReason =
  | 'policy-off'
  | 'policy-unknown'
  | 'consent-withdrawn'
  | 'consent-unresolved'
  | 'queue-full'
  | 'payload-too-large'
  | 'rejected'
  | 'retry-exhausted'
  | 'expired'
  | 'identity-changed'
  | 'identity-unresolved';

interface Delivery {
  readonly batch: readonly QueuedEntry[];
  readonly reason: FlushReason;
  /** The person whose entries they are. */
  readonly principal: string | undefined;
  /** Whether it is half of a batch that was too large, and isn't split again. */
  readonly isHalf?: boolean;
}

/**
 * How a post without a receipt is counted. "too-large" gets this far just for what isn't split
 * again: a single entry or a half.
 */
const undelivered = {
  'too-large': 'rejected',
  rejected: 'rejected',
  exhausted: 'retry-exhausted',
  'identity-changed': 'identity-changed',
} as const satisfies Record<string, DropReason>;

/**
 * The maximum age is in seconds, and `#applyPolicy` turns it into milliseconds. A body of another
 * shape parses to undefined.
 */
const policyAnswer = z.object({ policy: policySchema, maxAge: z.number() });

/**
 * Sends entries as long as the server wants them, the person agrees, and whoever is signed in is the one with whom they
 * were recorded. What is dropped is counted by its reason, and the next batch tells.
 */
export function createIngestReporter(options: IngestReporterOptions): IngestReporter {
  return new IngestReporter(options);
}

export class IngestReporter {
  readonly #options: IngestReporterOptions;
  readonly #bounds: ReporterBounds;
  readonly #now: () => number;
  readonly #queue = new EntryQueue();
  readonly #policies = new Topic<Policy>({ name: 'telemetry-policy' });
  readonly #ending = new AbortController();
  #policy: { readonly policy: Policy; readonly expiresAt: number } | undefined;
  /** Milliseconds that the last policy holds, also when a receipt repeats it. */
  #lifetime = policyMaxAgeBounds.minimum * 1000;
  #probing = false;
  /**
   * The time before which the policy isn't asked for again. Zero lets the first probe start at
   * once.
   */
  #nextProbe = 0;
  /**
   * The wait after a failed probe. It doubles with each failure up to the `reprobe` bound, and a
   * valid answer resets it.
   */
  #probeRetry: number;
  /**
   * The least wait after a policy other than "on". It doubles each time up to `reprobeCap`, and
   * "on" resets it.
   */
  #reprobe: number;
  /**
   * One timer at most is pending, for a flush or for the next probe. `isInterval` marks one with a
   * delay, which a full batch may replace.
   */
  #timer: { readonly isInterval: boolean; readonly callOff: () => void } | undefined;
  /** The last flush was held back, so that a full batch is no reason to try again at once. */
  #isHeldBack = false;
  #hasFlushed = false;
  #dropped = new Map<DropReason, number>();

  constructor(options: IngestReporterOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#bounds = { ...reporterBounds, ...options.bounds };
    this.#probeRetry = this.#bounds.probeRetry;
    this.#reprobe = this.#bounds.reprobe;
  }

  /** How many entries are yet to be sent. */
  get waiting(): number {
    return this.#queue.size;
  }

  /** Queues an entry. Never throws: reports must not disturb what they tell of. */
  record(entry: RuntimeEntry): void {
    try {
      this.#record(entry);
    } catch {
      // The entry is not reported.
    }
  }

  /** Sends what waits, and answers with the last receipt. */
  async flush({ reason }: { readonly reason: FlushReason }): Promise<Receipt | undefined> {
    this.#clearTimer();
    const receipt = await this.#flush(reason);
    this.#schedule();
    return receipt;
  }

  /** The listener hears the policy that holds at once, then each that the server tells. */
  onPolicy(listener: (policy: Policy) => void): Unsubscribe {
    const policy = this.#policyNow();
    if (policy !== 'unknown') listener(policy);
    return this.#policies.subscribe(listener);
  }

  /**
   * The abort comes first, since `#record` and `#schedule` look at its signal before they start
   * anything. What was queued is discarded without being counted.
   */
  dispose(): void {
    this.#ending.abort();
    this.#clearTimer();
    this.#queue.clear();
  }

  #record(entry: RuntimeEntry): void {
    if (this.#ending.signal.aborted) return;
    const { consent, identity, merge = 'default' } = this.#options;
    if (consent() === 'denied') return this.#dropAll('consent-withdrawn');
    const policy = this.#policyNow();
    if (policy === 'off') return this.#count('policy-off', 1);

    const queue = this.#queue;
    const queued = { entry, principal: identity(), at: this.#now() };
    // Merging starts when the queue is more than half full: with a bound of 100, an entry that
    // finds 50 waiting is added, and one that finds 51 is merged if the queue can do so.
    const merges = merge === 'default' && queue.size > this.#bounds.queue / 2;
    if (!merges || !queue.merge(queued)) {
      if (queue.size >= this.#bounds.queue) {
        // A full queue loses one entry either way. With the policy "on" it is the new one; while
        // the policy is unknown the first in the queue makes room, so that recent entries are
        // there when the answer comes.
        this.#count('queue-full', 1);
        if (policy === 'on') return; // the older ones are about to leave
        for (const oldest of queue) {
          queue.remove(oldest);
          break;
        }
      }
      queue.add(queued);
    }
    this.#schedule();
  }

  /**
   * A policy no longer holds at the very millisecond of its expiry. From then on it is "unknown",
   * as before the first answer.
   */
  #policyNow(): Policy | 'unknown' {
    return this.#policy && this.#policy.expiresAt > this.#now() ? this.#policy.policy : 'unknown';
  }

  /**
   * Can be called repeatedly: it starts nothing when the reporter is disposed, the queue is empty,
   * or a timer or probe is already under way.
   */
  #schedule(): void {
    const policy = this.#policyNow();
    const isFull = this.#queue.size >= this.#bounds.batchEntries && !this.#isHeldBack;
    // A full batch needn't wait for the interval, so the pending timer makes way for one without
    // delay. A timer that has no delay stays, or a steady run of entries would keep putting it
    // off.
    if (this.#timer?.isInterval && isFull && policy === 'on') this.#clearTimer();
    const isIdle = this.#ending.signal.aborted || this.#queue.size === 0;
    if (isIdle || this.#timer || this.#probing) return;
    if (policy === 'unknown') {
      const left = this.#nextProbe - this.#now();
      if (left <= 0) void this.#probe();
      else this.#setTimer(left, () => this.#schedule());
    } else {
      const delay = isFull ? 0 : this.#bounds.interval;
      // Goes through the public `flush`, which schedules again afterwards for whatever is left or
      // was recorded meanwhile.
      this.#setTimer(delay, () => void this.flush({ reason: 'interval' }));
    }
  }

  #setTimer(delay: number, task: () => void): void {
    const callOff = after(delay, () => {
      // Must be cleared before the task runs, as the task may call `#schedule`, which gives up
      // while a timer is set.
      this.#timer = undefined;
      task();
    });
    this.#timer = { isInterval: delay > 0, callOff };
  }

  #clearTimer(): void {
    this.#timer?.callOff();
    this.#timer = undefined;
  }

  /** Asks whether the server wants reports. */
  async #probe(): Promise<void> {
    if (this.#options.consent() === 'denied') return this.#dropAll('consent-withdrawn');
    // Set before the first await, so that entries recorded in the meantime don't start a second
    // probe.
    this.#probing = true;
    const result = await requestAnswer({
      fetch: this.#options.fetch,
      url: this.#options.policyEndpoint,
      parse: (body) => policyAnswer.safeParse(body).data,
      signal: this.#ending.signal,
    });
    if (result.kind === 'absent') {
      this.#applyPolicy('off', policyMaxAgeBounds.minimum);
    } else if (result.kind === 'answer') {
      this.#probeRetry = this.#bounds.probeRetry;
      this.#applyPolicy(result.body.policy, result.body.maxAge);
    } else {
      // The current wait is used first and doubled afterwards. With a `probeRetry` of 1000 and a
      // `reprobe` of 3000, failures in a row wait 1000, 2000, 3000 and 3000 milliseconds.
      this.#nextProbe = this.#now() + this.#probeRetry;
      this.#probeRetry = Math.min(this.#bounds.reprobe, this.#probeRetry * 2);
    }
    this.#probing = false;
    this.#schedule();
  }

  #applyPolicy(policy: Policy, maxAge: number): void {
    this.#lifetime = boundMaxAge(maxAge, policyMaxAgeBounds) * 1000;
    const now = this.#now();
    this.#policy = { policy, expiresAt: now + this.#lifetime };
    if (policy === 'on') {
      this.#reprobe = this.#bounds.reprobe;
    } else {
      // The longer of the two waits counts. If the policy holds for 60 seconds and the wait is
      // 300, it turns "unknown" after 60, and entries are queued again until the probe that is due
      // after 300.
      this.#nextProbe = now + Math.max(this.#lifetime, this.#reprobe);
      this.#reprobe = Math.min(this.#bounds.reprobeCap, this.#reprobe * 2);
      this.#dropAll('policy-off');
    }
    this.#policies.emit(policy);
  }

  async #flush(reason: FlushReason): Promise<Receipt | undefined> {
    // Entries lost before there was a reporter are added once, ahead of the first batch, so that
    // its delivery can tell of them.
    if (!this.#hasFlushed) {
      this.#hasFlushed = true;
      this.#count('queue-full', this.#options.heldDropped?.() ?? 0);
    }
    const limit = reason === 'pagehide' ? this.#bounds.keepaliveBytes : ingestBodyBounds.maxBytes;
    let last: Receipt | undefined;
    for (;;) {
      // The sender is asked for with each batch: somebody else may have signed in while the one before was sent.
      const sender = await this.#senderNow(reason);
      const batch = sender ? this.#takeBatch(limit) : [];
      if (!sender || batch.length === 0) return last;
      // A delivery without a receipt leaves the earlier receipt in place, and the loop goes on
      // with the next batch.
      last = (await this.#deliver({ batch, reason, ...sender })) ?? last;
      if (reason === 'pagehide') return last;
    }
  }

  /**
   * Returns the person in whose name entries may be sent, with only theirs left in the queue. Nothing when none may be
   * sent.
   */
  async #senderNow(
    reason: FlushReason,
  ): Promise<{ readonly principal: string | undefined } | undefined> {
    const policy = this.#policyNow();
    if (policy === 'off') return void this.#dropAll('policy-off');
    if (policy === 'unknown') {
      // An interval flush leaves the entries waiting for the next probe, while the other reasons
      // give them up.
      return void (reason === 'interval' || this.#dropAll('policy-unknown'));
    }
    const agreed = this.#options.consent();
    if (agreed === 'denied') return void this.#dropAll('consent-withdrawn');
    // Open consent keeps the entries, except those past their expiry. The flag makes `#schedule`
    // wait a whole interval even with a full batch; otherwise it would flush again and again
    // without delay.
    this.#isHeldBack = agreed === 'unknown';
    if (this.#isHeldBack) return void this.#dropExpired('consent-unresolved');

    const identity = await this.#identityAtSend();
    this.#isHeldBack = identity.kind === 'unresolved';
    if (this.#isHeldBack) return void this.#dropExpired('identity-unresolved');
    const principal = identity.kind === 'signed-in' ? identity.principalId : undefined;
    // Signed out is undefined on both sides, so entries recorded with nobody signed in are kept
    // for a signed-out sender and dropped once somebody has signed in.
    this.#dropIf((queued) => queued.principal !== principal, 'identity-changed');
    this.#dropExpired('expired');
    // Whoever has signed in meanwhile may have decided otherwise.
    return this.#options.consent() === 'granted' ? { principal } : undefined;
  }

  async #identityAtSend(): Promise<SenderIdentity> {
    const { identityAtSend, identity } = this.#options;
    if (identityAtSend) {
      // A failed lookup counts as unresolved, not as signed out, so that the entries are held and
      // not dropped as another person's.
      return identityAtSend().catch(() => ({ kind: 'unresolved', reason: 'provider-threw' }));
    }
    const principalId = identity();
    return principalId === undefined ? { kind: 'signed-out' } : { kind: 'signed-in', principalId };
  }

  /**
   * Takes entries from the front until the next would pass the limit. The taking has no await, so
   * two overlapping flushes can't send the same entry. An empty result means that nothing sendable
   * is left.
   */
  #takeBatch(limit: number): QueuedEntry[] {
    const batch: QueuedEntry[] = [];
    let total = envelopeBytes;
    for (const queued of this.#queue) {
      if (batch.length >= ingestBodyBounds.maxEntries - 1) break; // one tells of the delivery
      // Measured in bytes of UTF-8 and not in characters; the one more is for the comma between
      // entries.
      const size = Buffer.byteLength(JSON.stringify(queued.entry)) + 1;
      // An entry too large even for a batch of its own is removed and counted. Left at the front,
      // it would block those behind it for good.
      const fitsAlone = envelopeBytes + size <= limit;
      if (fitsAlone && total + size > limit) break;
      this.#queue.remove(queued);
      if (!fitsAlone) {
        this.#count('payload-too-large', 1);
        continue;
      }
      total += size;
      batch.push(queued);
    }
    return batch;
  }

  async #deliver({ batch, reason, principal, isHalf }: Delivery): Promise<Receipt | undefined> {
    // The counts are taken out before the post, so that drops during the wait go to a fresh map
    // and aren't mixed with those that this body reports.
    const dropped = this.#dropped;
    this.#dropped = new Map();
    // The age is that of the oldest entry: recorded at 1000 and 4000 and sent at 9000, the batch
    // is 8000 milliseconds old.
    const age = clampMilliseconds(this.#now() - Math.min(...batch.map(({ at }) => at)));
    const entries = [...batch.map(({ entry }) => entry), deliveryEntry(age, dropped)];
    const body = JSON.stringify({ batch: randomUuid(), reason, entries });
    const { identity } = this.#options;
    const posted = await post(body, {
      ...this.#options,
      bounds: this.#bounds,
      signal: this.#ending.signal,
      keepalive: reason === 'pagehide',
      // Compares with the person for whom the batch was taken, since sign-in and consent can
      // change while the post is under way.
      mayStillSend: () => identity() === principal && this.#options.consent() === 'granted',
    });
    if (posted.kind === 'receipt') {
      const { policy } = posted.receipt;
      // A receipt has no maximum age of its own here, so the last lifetime is used again, turned
      // back into seconds.
      if (policy) this.#applyPolicy(policy, this.#lifetime / 1000);
      return posted.receipt;
    }
    for (const [why, amount] of dropped) this.#count(why, amount); // nobody was told
    if (posted.kind === 'too-large' && !isHalf && batch.length > 1) {
      // Five entries become three and two. The counts put back above go out with the first half,
      // and the second is sent even if the first fails. Halves aren't split again, so one batch
      // leads to three posts at most from here.
      const half = Math.ceil(batch.length / 2);
      const deliverHalf = (half: readonly QueuedEntry[]) =>
        this.#deliver({ batch: half, reason, principal, isHalf: true });
      const first = await deliverHalf(batch.slice(0, half));
      return (await deliverHalf(batch.slice(half))) ?? first;
    }
    this.#count(undelivered[posted.kind], batch.length);
    return undefined;
  }

  #dropExpired(reason: DropReason): void {
    const limit = this.#now() - this.#bounds.expiry;
    this.#dropIf(({ at }) => at <= limit, reason);
  }

  #dropIf(isDropped: (queued: QueuedEntry) => boolean, reason: DropReason): void {
    for (const queued of this.#queue) {
      if (!isDropped(queued)) continue;
      this.#queue.remove(queued);
      this.#count(reason, 1);
    }
  }

  #dropAll(reason: DropReason): void {
    this.#count(reason, this.#queue.clear());
  }

  #count(reason: DropReason, amount: number): void {
    // Zero adds no key, so the report names just the reasons that occurred.
    if (amount > 0) this.#dropped.set(reason, (this.#dropped.get(reason) ?? 0) + amount);
  }
}

/**
 * The closing entry of a batch, which tells the server how late the batch is and what was dropped.
 * It never passes through the queue.
 */
function deliveryEntry(age: number, dropped: ReadonlyMap<DropReason, number>): RuntimeEntry {
  const detail = { oldest: age, dropped: Object.fromEntries(dropped) };
  return { name: RuntimeEntryName.DELIVERY, duration: age, detail };
}
