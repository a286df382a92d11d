// What was sent to the printer, and what it answered.

import { after, onAbort, Topic } from '@zorlen/core';
import type { MachineOperationKind, MachineReceipt } from '@zorlen/runtime/machines';
import type { BambuReply } from '../messages/replies.ts';

export interface BambuLedgerEntry {
  readonly kind: Exclude<MachineOperationKind, 'hold'>;
  /** "<component>:<action>" of an action. */
  readonly key: string;
  /** The id that the command was sent with. */
  readonly sequence: string;
  readonly command: string;
  /** The printer has been at work since. */
  sawActivity: boolean;
  /** The version of the printer's pressure-advance profiles when it was sent. */
  readonly tableVersion?: number;
  /** Whether the printer's status shows the effect. */
  readonly isShown?: (entry: BambuLedgerEntry) => boolean;
  receipt?: MachineReceipt;
}

const firstSequence = 30_000;
const sequences = 60_000;
const retainedReplies = 256;
const retainedEntries = 512;
const replyWindow = 10_000; // milliseconds; a printer answers within one or two seconds

/** The same operation always has the same number, also after a new connection. */
export const bambuWireSequenceId = (operationId: string) =>
  firstSequence + (hashOf(operationId) % sequences);

/** The job id that a start gives to the printer. */
export const bambuWireId = (operationId: string) =>
  String(1_000_000_000 + (hashOf(operationId) % 1_000_000_000));

/** FNV-1a */
function hashOf(text: string): number {
  let hash = 0x811c_9dc5;
  for (const byte of new TextEncoder().encode(text)) {
    hash = Math.imul(hash ^ byte, 0x0100_0193) >>> 0;
  }
  return hash;
}

export interface Wait {
  /** The id that the command was sent with. Without one, only the status ends the wait. */
  readonly sequence?: string;
  readonly isSettled?: () => boolean;
  readonly signal: AbortSignal;
}

export class BambuLedger {
  readonly #entries = new Map<string, BambuLedgerEntry>();
  readonly #replies = new Map<string, BambuReply>();
  readonly #replied = new Topic<string>({ name: 'bambu replies' });
  readonly #reported: Topic<void>;

  /** The topic tells of every new status. */
  constructor(reported: Topic<void>) {
    this.#reported = reported;
  }

  get(operationId: string): BambuLedgerEntry | undefined {
    return this.#entries.get(operationId);
  }

  get entries(): Iterable<BambuLedgerEntry> {
    return this.#entries.values();
  }

  record(operationId: string, entry: BambuLedgerEntry): BambuLedgerEntry {
    this.#entries.delete(operationId); // a repeated stop is the latest one again
    this.#entries.set(operationId, entry);
    for (const [id, { receipt }] of this.#entries) {
      if (this.#entries.size <= retainedEntries) break;
      if (receipt) this.#entries.delete(id);
    }
    return entry;
  }

  /** A number that no open command has, free of old replies. */
  sequenceFor(operationId: string): string {
    const open = new Set(
      Array.from(this.#entries.values(), (one) => (one.receipt ? undefined : one.sequence)),
    );
    let id = bambuWireSequenceId(operationId);
    while (open.has(String(id))) id = firstSequence + ((id - firstSequence + 1) % sequences);
    this.#replies.delete(String(id));
    return String(id);
  }

  takeReply(sequence: string, reply: BambuReply): void {
    this.#replies.set(sequence, reply);
    if (this.#replies.size > retainedReplies) {
      const [oldest] = this.#replies.keys();
      this.#replies.delete(oldest!);
    }
    this.#replied.emit(sequence);
  }

  isOwn(sequence: string): boolean {
    return Array.from(this.#entries.values()).some((entry) => entry.sequence === sequence);
  }

  replyTo(sequence: string): BambuReply | undefined {
    return this.#replies.get(sequence);
  }

  /** A program was started that no report tells of yet. */
  get hasUnseenStart(): boolean {
    return Array.from(this.#entries.values()).some(
      ({ kind, sawActivity, receipt }) =>
        kind === 'start' && !sawActivity && receipt?.status !== 'rejected',
    );
  }

  /** Waits for the reply or the effect, whichever comes first, and gives the reply if there is one. */
  async waitForReply({ sequence, isSettled, signal }: Wait): Promise<BambuReply | undefined> {
    const reply = () => (sequence === undefined ? undefined : this.replyTo(sequence));
    if (reply() || isSettled?.()) return reply();
    const { promise, resolve } = Promise.withResolvers<void>();
    const stops = [
      this.#replied.subscribe((id) => {
        if (id === sequence) resolve();
      }),
      this.#reported.subscribe(() => {
        if (isSettled?.()) resolve();
      }),
      onAbort(signal, () => resolve()),
      after(replyWindow, resolve),
    ];
    try {
      await promise;
    } finally {
      for (const stop of stops) stop();
    }
    return reply();
  }
}
