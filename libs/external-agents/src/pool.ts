// Which sessions of outside agents are open, and which turn each works on. What happens next is decided here without
// doing it, so that every order of events can be tried; `SessionPool` does it.

import { after, codeOf, messageOf } from '@zorlen/core';
import type { AgentFailure } from './session/failures.ts';
import type { LentTurn, SessionActor, SessionEvent, TurnOutcome } from './session/actor.ts';

/** A turn that needs a session. */
export interface Acquire<Lend = LentTurn> {
  /** Names the session: one for each chat and agent. */
  readonly key: string;
  readonly chatId: string;
  /**
   * A resting session is lent again only to a turn in the same folder. For another folder it is
   * closed and a new one opened.
   */
  readonly cwd: string;
  /** When its access to the application's tools ends, in milliseconds since the epoch. */
  readonly capabilityExpiresAt?: number | undefined;
  /**
   * Handed on untouched by `poolAfter`, so its type is left open.
   */
  readonly lend: Lend;
  readonly requestId: string;
  /**
   * Milliseconds since the epoch, like the expiry it is compared with. `poolAfter` reads no clock
   * itself, so the caller must bring the time.
   */
  readonly at: number;
}

type SlotBase = Pick<Acquire, 'chatId' | 'cwd' | 'capabilityExpiresAt'>;

/**
 * A slot has a `requestId` just while a turn holds it, and the code below tells a working session
 * by that property. A slot that leaves work must drop it, or its chat would count as busy.
 */
export type AcpSessionSlot<Lend = LentTurn> = SlotBase &
  (
    | { readonly status: 'opening' | 'lent'; readonly requestId: string }
    | { readonly status: 'resting' }
    /** The acquire waits until the key is free. */
    | { readonly status: 'closing'; readonly queued?: Acquire<Lend> | undefined }
  );

export interface PoolState<Lend = LentTurn> {
  /**
   * Holds the same keys as `order`: `spawn` adds to both and `adapterExited` removes from both. A
   * closing session stays in both until its program has exited.
   */
  readonly slots: ReadonlyMap<string, AcpSessionSlot<Lend>>;
  /** The keys, the one used last at the end. */
  readonly order: readonly string[];
  /** Chats to be closed, by the ids of the requests. */
  readonly closeRequests: ReadonlyMap<string, string>;
}

export type PoolEvent<Lend = LentTurn> =
  | { readonly type: 'acquire'; readonly acquire: Acquire<Lend> }
  | { readonly type: 'cancel'; readonly requestId: string }
  | { readonly type: 'closeChat'; readonly requestId: string; readonly chatId: string }
  | { readonly type: 'idleExpired'; readonly key: string }
  | (SessionEvent & { readonly key: string });

export type PoolEffect<Lend = LentTurn> =
  | { readonly type: 'spawn'; readonly acquire: Acquire<Lend> }
  | { readonly type: 'lend'; readonly key: string; readonly lend: Lend }
  | { readonly type: 'cancel' | 'close' | 'startIdle' | 'stopIdle'; readonly key: string }
  | { readonly type: 'turnSettled'; readonly requestId: string; readonly outcome: TurnOutcome }
  | { readonly type: 'refused'; readonly requestId: string; readonly failure: AgentFailure }
  | { readonly type: 'chatClosed'; readonly requestId: string };

export interface PoolLimits {
  /** The most sessions that stay open. */
  readonly limit: number;
  /**
   * The least time, in milliseconds, that the access to the tools must still last when a session
   * is lent again.
   */
  readonly renewalMargin: number;
}

/**
 * Can be shared as a starting state, since `poolAfter` copies the maps before it changes them.
 */
export const emptyPool: PoolState<never> = {
  slots: new Map(),
  order: [],
  closeRequests: new Map(),
};

const exited: AgentFailure = {
  code: 'EXTERNAL_AGENT_FAILED',
  message: 'The agent’s session ended before the turn did.',
};

const hostClosed: AgentFailure = { code: 'HOST_CLOSED', message: 'The project was closed.' };

interface Decision<Lend> {
  readonly state: PoolState<Lend>;
  readonly effects: readonly PoolEffect<Lend>[];
}

/**
 * Works on copies and returns the new state with the effects still to be carried out, in their
 * order. The state given is left as it was.
 */
export function poolAfter<Lend>(
  state: PoolState<Lend>,
  event: PoolEvent<Lend>,
  limits: PoolLimits,
): Decision<Lend> {
  const slots = new Map(state.slots);
  let { order } = state;
  const closeRequests = new Map(state.closeRequests);
  const effects: PoolEffect<Lend>[] = [];

  const touch = (key: string): void => {
    order = [...order.filter((one) => one !== key), key];
  };
  const spawn = (acquire: Acquire<Lend>): void => {
    const { key, requestId } = acquire;
    // The slot is taken before the program exists, so that a second acquire for the chat is
    // refused meanwhile.
    slots.set(key, { ...baseOf(acquire), status: 'opening', requestId });
    touch(key);
    effects.push({ type: 'spawn', acquire });
  };
  // Only asks the session to close. The slot stays until `adapterExited` comes, and `queued`, if
  // given, is opened then under the same key.
  const close = (key: string, queued?: Acquire<Lend>): void => {
    slots.set(key, { ...baseOf(slots.get(key)!), status: 'closing', queued });
    effects.push({ type: 'stopIdle', key }, { type: 'close', key });
  };
  /** Closes what rested longest. Sessions at work are never closed for others. */
  const evict = (): void => {
    // Goes from the longest unused key to the latest. With a limit of 4 and the order a (resting),
    // b (lent), c (resting), d (lent), e (lent), five are open: a is closed, four are left, and
    // the loop returns at b, so c stays.
    for (const key of order) {
      const open = slots.values().filter(({ status }) => status !== 'closing');
      if ([...open].length <= limits.limit) return;
      if (slots.get(key)!.status === 'resting') close(key);
    }
  };
  // A request is answered once no slot of its chat is left, not even a closing one. A chat without
  // sessions is therefore answered at once.
  const answerCloses = (): void => {
    for (const [requestId, chatId] of closeRequests) {
      if (slots.values().some((slot) => slot.chatId === chatId)) continue;
      closeRequests.delete(requestId);
      effects.push({ type: 'chatClosed', requestId });
    }
  };
  const settle = (requestId: string, outcome: TurnOutcome): void => {
    effects.push({ type: 'turnSettled', requestId, outcome });
  };

  switch (event.type) {
    case 'acquire': {
      const { acquire } = event;
      const { key, chatId, cwd, requestId, at, lend } = acquire;
      // Looks at the whole chat and not just the key, so two agents can't work in one chat at the
      // same time.
      if (isChatLive(slots, chatId)) {
        effects.push({ type: 'refused', requestId, failure: chatRunLive(chatId) });
        break;
      }
      const slot = slots.get(key);
      if (!slot) {
        spawn(acquire);
        break;
      }
      if (slot.status === 'closing') {
        // No waiting acquire is overwritten here: a closing slot that has one makes its chat live,
        // which was refused above.
        slots.set(key, { ...slot, queued: acquire });
        break;
      }
      // Without an expiry the session fits at any time. With a margin of 7,200,000, an expiry at
      // 10,000,000 and a turn at 3,000,000, only 7,000,000 are left, so the session is closed and
      // the acquire waits for its successor.
      const { capabilityExpiresAt: expiresAt = Infinity } = slot;
      if (expiresAt - at >= limits.renewalMargin && slot.cwd === cwd) {
        // The timer has to go first. Left running, it could cut short the rest that follows this
        // turn.
        effects.push({ type: 'stopIdle', key }, { type: 'lend', key, lend });
        touch(key);
        // Keeps the expiry noted when the session was opened and not that of the new acquire.
        slots.set(key, { ...baseOf(slot), status: 'lent', requestId });
      } else close(key, acquire);
      break;
    }
    case 'cancel': {
      const { requestId } = event;
      for (const [key, slot] of slots) {
        if ('requestId' in slot && slot.requestId === requestId) {
          // The turn isn't settled here. Its promise waits for the `turnEnded` or `adapterExited`
          // that follows.
          effects.push({ type: 'cancel', key });
        } else if (slot.status === 'closing' && slot.queued?.requestId === requestId) {
          // This turn never reached a session, so no event would ever settle it. The slot goes on
          // closing with nothing behind it.
          slots.set(key, { ...slot, queued: undefined });
          settle(requestId, { ok: true, stopReason: 'cancelled' });
        }
      }
      break;
    }
    case 'closeChat': {
      const { requestId, chatId } = event;
      if (isChatLive(slots, chatId)) {
        effects.push({ type: 'refused', requestId, failure: chatRunLive(chatId) });
        break;
      }
      // Sessions of the chat that are closing already need no second request; `answerCloses` waits
      // for them too.
      for (const [key, slot] of slots) {
        if (slot.chatId === chatId && slot.status === 'resting') close(key);
      }
      closeRequests.set(requestId, chatId);
      answerCloses();
      break;
    }
    case 'opened': {
      const slot = slots.get(event.key);
      if (slot?.status !== 'opening') break;
      touch(event.key);
      // No `lend` effect is needed, since `spawn` gave the whole acquire to `openSession`. The
      // limit is applied only now, so a session that fails to open has cost no resting one its
      // place.
      slots.set(event.key, { ...slot, status: 'lent' });
      evict();
      break;
    }
    case 'turnEnded': {
      const { key, requestId, outcome, resting } = event;
      const slot = slots.get(key);
      // An ending told for another request than the one that holds the slot is dropped, so it
      // can't free a session under a newer turn.
      if (!slot || !('requestId' in slot) || slot.requestId !== requestId) break;
      settle(requestId, outcome);
      touch(key);
      // A session that can't rest gets no `close` effect. Its slot just waits for `adapterExited`.
      slots.set(key, { ...baseOf(slot), status: resting ? 'resting' : 'closing' });
      evict();
      // `evict` may have closed this very session, when the others are all at work and the limit
      // is exceeded. A timer is started only if it still rests.
      if (slots.get(key)!.status === 'resting') effects.push({ type: 'startIdle', key });
      break;
    }
    case 'idleExpired':
      // Does nothing to a session at work, so neither a late timer nor `retire` can end a turn.
      if (slots.get(event.key)?.status === 'resting') close(event.key);
      break;
    case 'adapterExited': {
      const { key, failure = exited } = event;
      const slot = slots.get(key);
      if (!slot) break;
      // A turn that was opening or running fails with its session. One that waits behind a closing
      // session isn't touched, and is opened below.
      if ('requestId' in slot) settle(slot.requestId, { ok: false, failure });
      effects.push({ type: 'stopIdle', key });
      order = order.filter((one) => one !== key);
      slots.delete(key);
      if (slot.status === 'closing' && slot.queued) spawn(slot.queued);
      answerCloses();
    }
  }
  return { state: { slots, order, closeRequests }, effects };
}

function isChatLive<Lend>(
  slots: ReadonlyMap<string, AcpSessionSlot<Lend>>,
  chatId: string,
): boolean {
  // An acquire that waits behind a closing session counts as a turn too.
  return slots
    .values()
    .some(
      (slot) =>
        slot.chatId === chatId &&
        ('requestId' in slot || (slot.status === 'closing' && slot.queued !== undefined)),
    );
}

function chatRunLive(chatId: string): AgentFailure {
  const message = `Chat ${chatId} has a turn with an outside agent already; wait until it ends.`;
  return { code: 'CHAT_RUN_LIVE', message };
}

/**
 * Picks the lasting fields by name, so that `requestId` and `queued` don't slip into the next
 * status.
 */
function baseOf({ chatId, cwd, capabilityExpiresAt }: SlotBase): SlotBase {
  return { chatId, cwd, ...(capabilityExpiresAt !== undefined && { capabilityExpiresAt }) };
}

export interface SessionPoolOptions extends PoolLimits {
  /** Milliseconds for which a session waits for another turn. */
  readonly idleTimeout: number;
  readonly openSession: (acquire: Acquire, tell: (event: SessionEvent) => void) => SessionActor;
}

type Settled = TurnOutcome | { readonly ok: false; readonly failure: AgentFailure };

/** Keeps the sessions of a project's chats open between their turns. */
export class SessionPool {
  readonly #options: SessionPoolOptions;
  readonly #sessions = new Map<string, SessionActor>();
  /**
   * By key, the functions that stop the timers of resting sessions.
   */
  readonly #idle = new Map<string, () => void>();
  /**
   * By request id, for turns and for requests to close a chat alike, so ids must differ between
   * the two.
   */
  readonly #waiting = new Map<string, (settled: Settled) => void>();
  #state: PoolState = emptyPool;
  /**
   * Present from the first call of `close` on, and from then on no session is opened.
   */
  #closing: PromiseWithResolvers<void> | undefined;

  constructor(options: SessionPoolOptions) {
    this.#options = options;
  }

  /** Settles once the turn has ended. */
  run(acquire: Acquire): Promise<TurnOutcome> {
    return this.#ask(acquire.requestId, { type: 'acquire', acquire });
  }

  cancel(requestId: string): void {
    this.#take({ type: 'cancel', requestId });
  }

  /** Ends the program of a turn that doesn't stop. */
  kill(requestId: string): void {
    // Leaves the state alone: the turn is settled when the session tells that its program has
    // exited.
    for (const [key, slot] of this.#state.slots) {
      if ('requestId' in slot && slot.requestId === requestId) this.#sessions.get(key)?.kill();
    }
  }

  /** Closes a session that no turn uses. The next turn opens another one. */
  retire(key: string): void {
    this.#take({ type: 'idleExpired', key });
  }

  closeChat(requestId: string, chatId: string): Promise<Settled> {
    return this.#ask(requestId, { type: 'closeChat', requestId, chatId });
  }

  /** Ends all sessions. Settles when their programs are gone. */
  async close(): Promise<void> {
    // Later calls wait for the same promise.
    this.#closing ??= Promise.withResolvers();
    for (const session of this.#sessions.values()) session.close();
    if (this.#sessions.size === 0) this.#closing.resolve();
    await this.#closing.promise;
  }

  #ask(requestId: string, event: PoolEvent): Promise<Settled> {
    const { promise, resolve } = Promise.withResolvers<Settled>();
    // Must come before `#take`, which may settle the request before it returns, as with a refusal.
    this.#waiting.set(requestId, resolve);
    this.#take(event);
    return promise;
  }

  #take(event: PoolEvent): void {
    const { state, effects } = poolAfter(this.#state, event, this.#options);
    // Stored before the effects run, because an effect can call `#take` again, as a failed `spawn`
    // does, and that call must build on the new state.
    this.#state = state;
    for (const effect of effects) this.#do(effect);
  }

  #do(effect: PoolEffect): void {
    switch (effect.type) {
      case 'spawn': {
        const { acquire } = effect;
        const { key } = acquire;
        // A turn that waited behind a closing session gets here during `close`. Reporting an exit
        // settles it and frees its slot without starting a program.
        if (this.#closing) return this.#take({ type: 'adapterExited', key, failure: hostClosed });
        try {
          const session: SessionActor = this.#options.openSession(acquire, (event) => {
            // Removed before the event is taken, since that may open a successor under the same
            // key. The comparison keeps an exit told late from removing the successor.
            if (event.type === 'adapterExited' && this.#sessions.get(key) === session) {
              this.#sessions.delete(key);
            }
            this.#take({ ...event, key });
            // Checked after the event is taken, so the turns that it settles are settled before
            // `close` is.
            if (this.#sessions.size === 0) this.#closing?.resolve();
          });
          this.#sessions.set(key, session);
        } catch (error) {
          // Otherwise the chat would count as busy for good.
          const failure = {
            code: codeOf(error) ?? 'EXTERNAL_AGENT_FAILED',
            message: messageOf(error),
          };
          this.#take({ type: 'adapterExited', key, failure });
        }
        return;
      }
      case 'lend':
        return this.#sessions.get(effect.key)?.lend(effect.lend);
      case 'cancel':
      case 'close':
        // The types of these two effects are also the names of the session's methods, so they must
        // be renamed together.
        return this.#sessions.get(effect.key)?.[effect.type]();
      case 'startIdle': {
        const { key } = effect;
        const expire = () => this.#take({ type: 'idleExpired', key });
        this.#idle.set(key, after(this.#options.idleTimeout, expire));
        return;
      }
      case 'stopIdle':
        this.#idle.get(effect.key)?.();
        this.#idle.delete(effect.key);
        return;
      case 'turnSettled':
        return this.#settle(effect.requestId, effect.outcome);
      case 'refused':
        return this.#settle(effect.requestId, { ok: false, failure: effect.failure });
      case 'chatClosed':
        return this.#settle(effect.requestId, { ok: true, stopReason: 'closed' });
    }
  }

  #settle(requestId: string, settled: Settled): void {
    // An id that nobody waits for is passed over.
    this.#waiting.get(requestId)?.(settled);
    this.#waiting.delete(requestId);
  }
}
