/*
 * Keeps track of controls that are held down, and lets go of each once: when its lease runs out,
 * its page goes, a renewal fails or somebody asks. Every one of these ways leads through end,
 * which moves the hold from the held ones to the ending ones until its receipt is settled. A
 * renewal starts the lease again and asks the machine to extend the hold.
 */
import { after, onAbort } from '@zorlen/core';
import type {
  MachineOperationReceipt,
  MachineReceipt,
  RunningHold,
} from '@zorlen/runtime/machines';
import type { HostActor } from '../admission/authority.ts';

export interface HeldControl {
  readonly holdId: string;
  readonly machineId: string;
  readonly actor: HostActor;
  readonly running: RunningHold;
  /** Milliseconds after which the hold ends unless it is renewed. */
  readonly lease: number;
  /** Aborts when the page that holds it has gone. */
  readonly page: AbortSignal;
  /** Writes down how the hold ended. */
  readonly settle: (reply: MachineReceipt) => Promise<MachineOperationReceipt>;
}

export interface HoldsOptions {
  readonly now: () => string;
  readonly onError: (error: Error) => void;
  readonly isQuiescing: () => boolean;
  readonly whileStarting: <Result>(start: () => Promise<Result>) => Promise<Result>;
}

interface Held extends HeldControl {
  callOff: () => void;
  forgetPage: () => void;
}

/** A hold that was let go of, until the machine has answered and the log knows. */
interface Ending extends Pick<HeldControl, 'actor' | 'machineId'> {
  readonly receipt: Promise<MachineOperationReceipt>;
}

/**
 * Fills both callbacks until add has set them, so that arming can call off a timer that doesn't
 * exist yet.
 */
const nothing = () => undefined;

/** Controls that people keep pressed. Each ends by itself when nobody renews it. */
export class Holds {
  readonly #options: HoldsOptions;
  readonly #held = new Map<string, Held>();
  readonly #ending = new Map<string, Ending>();

  constructor(options: HoldsOptions) {
    this.#options = options;
  }

  add(control: HeldControl): void {
    const held: Held = { ...control, callOff: nothing, forgetPage: nothing };
    this.#held.set(control.holdId, held);
    this.#arm(held);
    held.forgetPage = onAbort(control.page, () => this.#endQuietly(held));
  }

  async renew(holdId: string, actor: HostActor): Promise<'held' | 'ended'> {
    const held = this.#held.get(holdId);
    // Somebody else's hold gets the same answer as one that doesn't exist, and its lease isn't
    // touched.
    if (!held || !isSame(held.actor, actor)) return 'ended';
    const { isQuiescing, whileStarting, onError } = this.#options;
    if (isQuiescing()) {
      await this.end(holdId);
      return 'ended';
    }
    // The lease counts from the request, not from the machine's answer, so a slow extend can't
    // keep the hold beyond it.
    this.#arm(held);
    try {
      await whileStarting(() => held.running.extend());
    } catch (error) {
      onError(error as Error);
      await this.end(holdId);
    }
    // The hold may have ended while extend was under way, for example because its page went.
    return this.#held.has(holdId) ? 'held' : 'ended';
  }

  /** Whether the hold is the actor's, also while it is ending. */
  isHeldBy(holdId: string, actor: HostActor): boolean {
    const held = this.#held.get(holdId) ?? this.#ending.get(holdId);
    return held !== undefined && isSame(held.actor, actor);
  }

  /** Asked twice, it gives the same receipt; nothing for a hold that is long over. */
  async end(holdId: string): Promise<MachineOperationReceipt | undefined> {
    const held = this.#held.get(holdId);
    if (!held) return this.#ending.get(holdId)?.receipt;
    // There is no await from here until the hold stands among the ending ones. A second call
    // therefore finds it there and shares the receipt, and release is sent once even when the
    // timer and the page both end it.
    this.#held.delete(holdId);
    held.callOff();
    held.forgetPage();
    const receipt = this.#release(held);
    const { actor, machineId } = held;
    this.#ending.set(holdId, { actor, machineId, receipt });
    try {
      return await receipt;
    } finally {
      this.#ending.delete(holdId);
    }
  }

  async endAll(machineId?: string): Promise<void> {
    const isMeant = (hold: Pick<HeldControl, 'machineId'>) =>
      machineId === undefined || hold.machineId === machineId;
    const held = this.#held.values().filter(isMeant).toArray();
    await Promise.all(held.map(({ holdId }) => this.end(holdId)));
    // Looks for those that others began to end, whose receipts matter here too. Their failures are
    // left to whoever ended them.
    const ending = this.#ending.values().filter(isMeant).toArray();
    await Promise.allSettled(ending.map(({ receipt }) => receipt));
  }

  async #release({ running, settle }: Held): Promise<MachineOperationReceipt> {
    const { now, onError } = this.#options;
    let reply: MachineReceipt;
    try {
      reply = await running.release();
    } catch (error) {
      onError(error as Error);
      // A lost reply must not keep the hold from being written down, so settle gets an unknown one
      // in its place.
      reply = {
        status: 'unknown',
        reason: 'The release reply was lost; the machine stops by itself within its bound.',
        observedAt: now(),
      };
    }
    return settle(reply);
  }

  #arm(held: Held): void {
    // Without this the earlier timer would still end a hold that was renewed in time.
    held.callOff();
    held.callOff = after(held.lease, () => this.#endQuietly(held));
  }

  #endQuietly({ holdId }: Held): void {
    this.end(holdId).catch((error: Error) => this.#options.onError(error));
  }
}

const isSame = (first: HostActor, second: HostActor) =>
  first.kind === second.kind && first.id === second.id;
