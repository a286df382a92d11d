import { createActor, type Actor, type ActorOptions } from 'xstate';
import { chatRunMachine, defaultDelays, type RunDelays } from './chat-run.machine.ts';
import type { RunInput } from './context.ts';
import { createChatRunEffects, type ChatRunDependencies } from './effects.ts';

export type ChatRunActor = Actor<typeof chatRunMachine>;

export interface ChatRunActorOptions extends ChatRunDependencies {
  readonly delays?: Partial<RunDelays> | undefined;
  readonly clock?: ActorOptions<typeof chatRunMachine>['clock'] | undefined;
}

/** The runs of one chat from an opening of its log until it is left. It has to be started. */
export function createChatRunActor(
  input: RunInput,
  { delays, clock, ...dependencies }: ChatRunActorOptions,
): ChatRunActor {
  // What comes in after the end concerns nobody.
  const effects = createChatRunEffects(input, dependencies, (event) => {
    if (actor.getSnapshot().status === 'active') actor.send(event);
  });
  const actions = Object.fromEntries(
    Object.entries(effects).map(([name, perform]) => [
      name,
      (_: unknown, params: never) => perform(params),
    ]),
  );
  const logic = chatRunMachine.provide({
    actions,
    delays: { ...defaultDelays, ...delays },
  });
  const actor: ChatRunActor = createActor(logic, { input, ...(clock && { clock }) });
  return actor;
}
