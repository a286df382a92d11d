/*
 * Keeps one project running by carrying out what its machine decides. Effects open, close and
 * message the child machines, which are held under their kind and ID, and pass facts and statuses
 * on to whoever listens. What a child tells goes back into the project's machine as an event. ask
 * joins both directions: it sends an event and waits for a fact that answers it.
 */
import { runMachine, Topic, type WaitOptions } from '@zorlen/core';
import type { RevisionStatus } from '../channel/status.ts';
import type { ProjectEffects } from './effects.ts';
import type { RevisionFact } from './facts.ts';
import { decideProject, openProject } from './project.ts';
import type { ChildKind, ChildMessages, ChildSubjects } from './project-children.ts';
import {
  type EmittedFact,
  type ProjectEffect,
  type ProjectEvent,
  type ProjectState,
} from './project-state.ts';

export interface ProjectChild<Message> {
  send(message: Message): void;
  stop(): void;
}

/** Starts the machines of a project. One that is missing is shown as idle. */
export type ProjectChildren = {
  readonly [Kind in ChildKind]?: (
    tell: (fact: RevisionFact) => void,
    subject: ChildSubjects[Kind],
  ) => ProjectChild<ChildMessages[Kind]>;
};

export interface RunningProject {
  readonly state: ProjectState;
  send(event: ProjectEvent): void;
  /** Sends the event, and waits for the first fact of which `pick` makes something. Gives nothing once the project stops. */
  ask<Answer>(
    event: ProjectEvent,
    pick: (fact: EmittedFact) => Answer | undefined,
    wait?: WaitOptions,
  ): Promise<Answer | undefined>;
  readonly facts: Topic<EmittedFact>;
  readonly statuses: Topic<RevisionStatus>;
  stop(): void;
}

export function runProject(
  projectId: string,
  steps: ProjectEffects,
  openChild: ProjectChildren,
): RunningProject {
  const facts = new Topic<EmittedFact>({ name: 'revision facts' });
  const statuses = new Topic<RevisionStatus>({ name: 'revision status' });
  // Children of different kinds take different messages, so the map types them as never and send
  // casts.
  const children = new Map<string, ProjectChild<never>>();
  const stopped = new AbortController();

  const perform = (
    effect: Exclude<ProjectEffect, { readonly type: 'run' }>,
    send: (event: ProjectEvent) => void,
  ) => {
    switch (effect.type) {
      case 'open': {
        const { child, id, subject } = effect;
        const open = openChild[child] as
          | ((tell: typeof send, subject: unknown) => ProjectChild<never>)
          | undefined;
        // A kind without an opener leaves no entry, so a later send or close for it finds nobody
        // and does nothing.
        if (open) children.set(`${child}:${id}`, open(send, subject));
        return;
      }
      case 'close': {
        const key = `${effect.child}:${effect.id}`;
        children.get(key)?.stop();
        children.delete(key);
        return;
      }
      case 'send':
        return children.get(`${effect.to}:${effect.id}`)?.send(effect.message as never);
      case 'emit':
        return facts.emit(effect.fact);
      case 'show':
        return statuses.emit(effect.status);
    }
  };
  const machine = runMachine({
    opening: openProject(projectId),
    decide: decideProject,
    steps,
    perform,
  });
  return {
    get state() {
      return machine.state;
    },
    send: machine.send,
    ask(event, pick, { signal, within } = {}) {
      const ends = AbortSignal.any(signal ? [stopped.signal, signal] : [stopped.signal]);
      // Listening starts before the event is sent, or a fact emitted during the sending would be
      // missed.
      const answer = facts.first(pick, { signal: ends, ...(within !== undefined && { within }) });
      machine.send(event);
      return answer;
    },
    facts,
    statuses,
    stop() {
      machine.stop();
      // Ends each ask that still waits; it then gives undefined.
      stopped.abort();
      for (const child of children.values()) child.stop();
      children.clear();
    },
  };
}
