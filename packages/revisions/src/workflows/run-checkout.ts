/*
 * Keeps one checkout running by carrying out what its decisions ask for. An event goes through
 * send into a queue, decideCheckout turns it into a new state and effects, and a step or timer
 * that ends sends the next event. Events that come while another is being taken wait their turn,
 * and once it is stopped none is taken any more.
 */
import { after, codeOf, messageOf } from '@zorlen/core';
import {
  decideCheckout,
  openCheckout,
  type CheckoutDecision,
  type CheckoutEffect,
  type CheckoutEvent,
  type CheckoutState,
} from './checkout.ts';
import type { CheckoutEffects } from './effects.ts';
import type { CheckoutStatusChanged, CutAnswer } from './facts.ts';

export interface RunningCheckout {
  readonly state: CheckoutState;
  send(event: CheckoutEvent): void;
  /** Ends what runs, and tells nothing more. */
  stop(): void;
}

/** Has done what the checkout decides, and reports back to it. A failure is an event like any other. */
export function runCheckout(
  checkoutId: string,
  effects: CheckoutEffects,
  tell: (fact: CutAnswer | CheckoutStatusChanged) => void,
): RunningCheckout {
  const ending = new AbortController();
  let state: CheckoutState;

  // The state is replaced before the effects are performed, so whoever reads it on hearing a fact
  // sees the new one.
  const take = (decision: CheckoutDecision) => {
    state = decision.state;
    for (const effect of decision.effects) perform(effect);
  };
  const events: CheckoutEvent[] = [];
  let isTaking = false;
  const send = (event: CheckoutEvent) => {
    events.push(event);
    if (isTaking) return; // whoever hears of something may answer at once
    isTaking = true;
    while (events.length > 0 && !ending.signal.aborted)
      take(decideCheckout(state, events.shift()!));
    isTaking = false;
  };
  const perform = (effect: CheckoutEffect) => {
    switch (effect.type) {
      case 'tell':
        return tell(effect.fact);
      case 'wait':
        // stop doesn't cancel this timer. It may still call send, whose loop then takes nothing.
        return void after(effect.milliseconds, () => send({ type: 'waited' }));
      case 'run':
        return void run(effect);
    }
  };
  const run = async ({ step, input }: Extract<CheckoutEffect, { readonly type: 'run' }>) => {
    try {
      const output = await effects[step](input as never, ending.signal);
      send({ type: 'done', step, output } as CheckoutEvent);
    } catch (error) {
      send({ type: 'failed', step, reason: messageOf(error), code: codeOf(error) });
    }
  };

  take(openCheckout(checkoutId));
  return {
    get state() {
      return state;
    },
    send,
    stop: () => ending.abort(),
  };
}
