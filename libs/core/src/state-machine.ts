// The common form of the machines that decide: a state and an event give the next state and what is to be done. This
// frame does it, and reports back with an event.

import { codeOf, messageOf } from './errors.ts';
import { after } from './timers.ts';

type InputOf<Step> = Step extends (input: infer Input, signal: AbortSignal) => unknown
  ? Input
  : never;
type OutputOf<Step> = Step extends (...parameters: never) => Promise<infer Output> ? Output : never;

/** Asks for a step. One of the step's events follows. */
export type RunStep<Effects> = {
  [Name in keyof Effects]: {
    readonly type: 'run';
    readonly step: Name;
    readonly input: InputOf<Effects[Name]>;
  };
}[keyof Effects];

export type StepDone<Effects> = {
  [Name in keyof Effects]: {
    readonly type: 'done';
    readonly step: Name;
    readonly output: OutputOf<Effects[Name]>;
  };
}[keyof Effects];

export interface StepFailed<Effects> {
  readonly type: 'failed';
  readonly step: keyof Effects;
  readonly reason: string;
  readonly code?: string | undefined;
  readonly error?: unknown;
}

export type StepEvent<Effects> = StepDone<Effects> | StepFailed<Effects>;

/** Has the event sent after a while. */
export interface Wait<Event> {
  readonly type: 'wait';
  readonly milliseconds: number;
  readonly event: Event;
}

export interface Decision<State, Effect> {
  readonly state: State;
  readonly effects: readonly Effect[];
}

export interface RunningMachine<State, Event> {
  readonly state: State;
  send(event: Event): void;
  /** Ends what runs, and tells nothing more. */
  stop(): void;
}

export interface MachineOptions<State, Event, Effects, Effect> {
  readonly opening: Decision<State, Effect>;
  readonly decide: (state: State, event: Event) => Decision<State, Effect>;
  readonly steps: Effects;
  /** Does what is neither a step nor a wait. */
  readonly perform: (
    effect: Exclude<Effect, { readonly type: 'run' | 'wait' }>,
    send: (event: Event) => void,
  ) => void;
}

/** Runs a machine, one event at a time. A failure is an event like any other. */
export function runMachine<
  State,
  Event,
  Effects,
  Effect extends RunStep<Effects> | Wait<Event> | { readonly type: string },
>(options: MachineOptions<State, Event, Effects, Effect>): RunningMachine<State, Event> {
  const ending = new AbortController();
  const waits = new Set<() => void>();
  const events: Event[] = [];
  let { state } = options.opening;
  let isTaking = false;

  const send = (event: Event) => {
    events.push(event);
    if (!isTaking) takeAll(); // whoever hears of something may answer at once
  };
  const takeAll = (decision?: Decision<State, Effect>) => {
    isTaking = true;
    try {
      if (decision) take(decision);
      while (events.length > 0 && !ending.signal.aborted) {
        take(options.decide(state, events.shift()!));
      }
    } finally {
      isTaking = false;
    }
  };
  const take = (decision: Decision<State, Effect>) => {
    state = decision.state;
    for (const effect of decision.effects) {
      if (effect.type === 'run') void run(effect as RunStep<Effects>);
      else if (effect.type === 'wait') wait(effect as unknown as Wait<Event>);
      else options.perform(effect as Parameters<typeof options.perform>[0], send);
    }
  };
  const wait = ({ milliseconds, event }: Wait<Event>) => {
    const callOff = after(milliseconds, () => {
      waits.delete(callOff);
      send(event);
    });
    waits.add(callOff);
  };
  const run = async (request: RunStep<Effects>) => {
    send((await eventOf(options.steps, request, ending.signal)) as Event);
  };

  takeAll(options.opening);
  return {
    get state() {
      return state;
    },
    send,
    stop() {
      ending.abort();
      for (const callOff of waits) callOff();
    },
  };
}

type AnyStep = (input: unknown, signal: AbortSignal) => Promise<unknown>;

async function eventOf<Effects>(
  steps: Effects,
  { step, input }: RunStep<Effects>,
  signal: AbortSignal,
): Promise<StepEvent<Effects>> {
  try {
    const output = await (steps[step] as AnyStep)(input, signal);
    return { type: 'done', step, output } as StepEvent<Effects>;
  } catch (error) {
    return { type: 'failed', step, reason: messageOf(error), code: codeOf(error), error };
  }
}
