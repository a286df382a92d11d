import { signal } from '@preact/signals';
import { isEqual, type JsonValue } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { preparationOffer } from '../model/kernel-preparations.ts';
import type { ModelState } from '../model/model-builder.ts';
import { showNotice } from '../notice/state.ts';
import { foreignCodeOf } from './allow-code.tsx';

const PATIENCE_MILLISECONDS = 300; // a build that takes no longer needs no word
const READING_MILLISECONDS = 10_000; // for words that something new would take away at once

export interface StatusAction {
  readonly title: string;
  run(): void;
}

export interface StatusText {
  readonly message: string;
  /** What a screen reader says in place of the message. */
  readonly spoken?: string;
  readonly action?: StatusAction | undefined;
  /** What the person should know before they go on. */
  readonly warnings?: readonly string[];
}

type Result = Pick<StatusText, 'action' | 'warnings'>;

export interface StatusActions {
  stop(): void;
  reopen(): void;
  /** What the model that is seen is made of. Many builds follow by themselves, and make the same once more. */
  readInputs(): JsonValue;
  /** Whether the view is closed, where nobody sees its status any more. */
  isClosed(): boolean;
}

/** Says what the picture can't. */
export class Status {
  readonly ofModel = signal<StatusText>({ message: '' });
  /** The status of whatever else was asked for, such as an export. */
  readonly ofOthers = signal<StatusText>({ message: '' });
  readonly #actions: StatusActions;
  #patience: ReturnType<typeof setTimeout> | undefined;
  #hasPicture = false;
  #hasRestarted = false;
  /** What was built when the restart was told. */
  #builtAgain: JsonValue | undefined;
  #wasFaulty = false;
  #hadWarnings = false;
  /** What the status of others was said beside, and when. */
  #said: { readonly inputs?: JsonValue; readonly at: number } = { at: -Infinity };
  /** Whether it tells of something that hasn't ended yet. */
  #isGoingOn = false;
  #isOfOthersOld = false;
  #reading: ReturnType<typeof setTimeout> | undefined;

  constructor(actions: StatusActions) {
    this.#actions = actions;
  }

  /** Another model takes the place of the one before, of which an export may go on. */
  beginModel(): void {
    this.#hasPicture = false;
    this.#hasRestarted = false;
    this.#wasFaulty = false;
    this.#hadWarnings = false;
    this.#endOthers();
  }

  /** Notes whether the picture has shapes. They stay when the model can't be built any more. */
  notePicture(hasShapes = true): void {
    this.#hasPicture = hasShapes;
    if (hasShapes) return;
    this.#show('The model has no shapes.');
    this.#said = { at: -Infinity }; // the next picture may have some
  }

  /** Notes that the kernel host was restarted, which is told once the model is there again. */
  noteRestart(): void {
    this.#hasRestarted = true;
    this.#builtAgain = undefined;
  }

  showState(state: ModelState): void {
    this.end();
    if (state.name === 'building') {
      this.#isOfOthersOld = true;
      const begun = performance.now();
      this.#patience = setTimeout(() => this.#tellTime(begun), PATIENCE_MILLISECONDS);
      return;
    }
    if (state.name === 'unfinished') return;
    if (this.#isOfOthersOld) this.#endOthers();
    if (state.name === 'current' && this.#hasRestarted) {
      const inputs = this.#actions.readInputs();
      this.#builtAgain ??= inputs;
      this.#hasRestarted = isEqual(this.#builtAgain, inputs);
    }
    this.ofModel.value = this.#describe(state);
    if (state.name === 'stopped') return;
    this.#wasFaulty = hasFault(state);
    this.#hadWarnings = state.name === 'current' && state.issues.length > 0;
  }

  /** Says what goes on, until its end is said. */
  begin(message: string): void {
    this.#show(message);
    this.#isGoingOn = true;
  }

  /** Says what has happened, until something else is seen and there was time to read it. */
  say(message: string, more: Result = {}): void {
    this.#show(message, more);
    const { action, warnings = [] } = more;
    const words = [message, ...warnings].filter(Boolean).join(' ');
    if (words && this.#actions.isClosed()) showNotice(words, ...(action ? [action] : []));
  }

  end(): void {
    clearTimeout(this.#patience);
  }

  #show(message: string, more: Result = {}): void {
    clearTimeout(this.#reading);
    this.#said = { inputs: this.#actions.readInputs(), at: performance.now() };
    this.#isGoingOn = false;
    this.#isOfOthersOld = false;
    this.ofOthers.value = { message, ...more };
  }

  /** Ends the status of others, unless what is seen is the same as when it was said. */
  #endOthers(): void {
    const { inputs, at } = this.#said;
    if (this.#isGoingOn || isEqual(inputs, this.#actions.readInputs())) return;
    clearTimeout(this.#reading);
    const left = at + READING_MILLISECONDS - performance.now();
    if (left > 0) this.#reading = setTimeout(() => this.#show(''), left);
    else this.#show('');
  }

  #describe(state: Exclude<ModelState, { name: 'building' | 'unfinished' }>): StatusText {
    switch (state.name) {
      case 'current': {
        if (this.#hasRestarted) {
          return { message: 'The model stopped unexpectedly and was built again.' };
        }
        // One sees that the problem has gone.
        const isMended = this.#wasFaulty || (this.#hadWarnings && state.issues.length === 0);
        return { message: '', ...(isMended && { spoken: 'The model is right again.' }) };
      }
      case 'faulty': {
        if (!hasFault(state)) {
          return { message: this.#hasPicture ? 'You see the model’s last good shape.' : '' };
        }
        const remains = this.#hasPicture ? ' You see its last good shape.' : '';
        return { message: `The model has a problem.${remains}` };
      }
      case 'stopped':
        return {
          message: `The model isn’t being built. ${state.reason}`,
          action: { title: 'Try again', run: () => this.#tryAgain() },
        };
    }
  }

  /** An export that failed since nothing was being built may work after that, too. */
  #tryAgain(): void {
    this.#said = { at: this.#said.at };
    this.#actions.reopen();
  }

  #tellTime(begun: number): void {
    const seconds = Math.floor((performance.now() - begun) / 1000);
    this.ofModel.value =
      seconds === 0
        ? { message: 'Building …' }
        : {
            message: `Building for ${seconds} s …`,
            spoken: 'Building …',
            action: { title: 'Stop', run: () => this.#actions.stop() },
          };
    this.#patience = setTimeout(() => this.#tellTime(begun), 1000);
  }
}

/** Whether an issue only asks for the person's word, such as to download what builds the model. */
export function isOffer(issue: KernelIssue): boolean {
  return (preparationOffer(issue) ?? foreignCodeOf(issue)) !== undefined;
}

function hasFault(state: ModelState): boolean {
  return state.name === 'faulty' && !state.issues.some(isOffer);
}
