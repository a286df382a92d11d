import { signal } from '@preact/signals';
import { isEqual, type JsonValue } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { preparationOffer } from '../model/kernel-preparations.ts';
import type { ModelState } from '../model/model-builder.ts';
import { showEnd } from '../notice/state.ts';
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
  readonly actions?: readonly StatusAction[];
  /** What the person should know before they go on. */
  readonly warnings?: readonly string[];
}

type Result = Pick<StatusText, 'actions' | 'warnings'>;

/** What is told of one thing that was asked for, such as an export. Others may go on beside it. */
export interface Task {
  /** Says what goes on, until its end is said. */
  begin(message: string): void;
  /** Says what has happened, until something else is seen and there was time to read it. */
  say(message: string, more?: Result): void;
}

export interface ToldText extends StatusText {
  readonly id: number;
}

interface Told {
  readonly id: number;
  /** What it began with. Whoever asks for the same again has read how it ended before. */
  readonly wish: string;
  text: StatusText;
  isGoingOn: boolean;
  /** Whether something was built since. */
  isOld: boolean;
  /** What it was said beside, and when. */
  inputs?: JsonValue;
  at: number;
  reading?: ReturnType<typeof setTimeout>;
}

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
  readonly ofOthers = signal<readonly ToldText[]>([]);
  readonly #actions: StatusActions;
  #patience: ReturnType<typeof setTimeout> | undefined;
  #hasPicture = false;
  #hasRestarted = false;
  /** What was built when the restart was told. */
  #builtAgain: JsonValue | undefined;
  #wasFaulty = false;
  #hadWarnings = false;
  readonly #told = new Set<Told>();
  /** That the picture is empty. The next one tells whether that still holds. */
  #emptiness: Told | undefined;
  #count = 0;

  constructor(actions: StatusActions) {
    this.#actions = actions;
  }

  /** Another model takes the place of the one before, of which an export may go on. */
  beginModel(): void {
    this.#hasPicture = false;
    this.#hasRestarted = false;
    this.#wasFaulty = false;
    this.#hadWarnings = false;
    for (const told of this.#told) this.#endIfOther(told);
  }

  /** Notes whether the picture has shapes. They stay when the model can't be built any more. */
  notePicture(hasShapes = true): void {
    this.#hasPicture = hasShapes;
    if (hasShapes) {
      if (this.#emptiness) this.#remove(this.#emptiness);
      this.#emptiness = undefined;
      return;
    }
    const told = this.#add('no shapes', 0);
    this.#emptiness = told;
    this.#tell(told, 'The model has no shapes.');
    delete told.inputs; // the next picture may have some
    told.at = -Infinity;
  }

  /** Notes that the kernel host was restarted, which is told once the model is there again. */
  noteRestart(): void {
    this.#hasRestarted = true;
    this.#builtAgain = undefined;
  }

  showState(state: ModelState): void {
    this.end();
    if (state.name === 'building') {
      for (const told of this.#told) told.isOld = true;
      const begun = performance.now();
      this.#patience = setTimeout(() => this.#tellTime(begun), PATIENCE_MILLISECONDS);
      return;
    }
    if (state.name === 'unfinished') return;
    for (const told of this.#told) {
      // Screen readers would say it anew with each letter that somebody types.
      const isStillEmpty = told === this.#emptiness && state.name === 'current';
      if (told.isOld && !isStillEmpty) this.#endIfOther(told);
    }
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

  /** Says what goes on, and lets its end be said. */
  begin(message: string): Task {
    const told = this.#add(message);
    const task: Task = {
      begin: (step) => {
        this.#tell(told, step);
        told.isGoingOn = true;
      },
      say: (end, more = {}) => {
        this.#tell(told, end, more);
        const { actions = [], warnings = [] } = more;
        const words = [end, ...warnings].filter(Boolean).join(' ');
        if (words && this.#actions.isClosed()) showEnd(words, ...actions);
      },
    };
    task.begin(message);
    return task;
  }

  end(): void {
    clearTimeout(this.#patience);
  }

  /** Takes the place of what has ended before it, once that could be read. */
  #add(wish: string, id = (this.#count += 1)): Told {
    for (const told of this.#told) {
      if (told.isGoingOn) continue;
      if (told.wish === wish) this.#remove(told);
      else this.#removeOnceRead(told);
    }
    return { id, wish, text: { message: '' }, isGoingOn: false, isOld: false, at: 0 };
  }

  #tell(told: Told, message: string, more: Result = {}): void {
    clearTimeout(told.reading);
    const { actions = [], warnings = [] } = more;
    // Warnings are long, and would cover the picture until something else is built.
    const close = { title: 'Close', run: () => this.#remove(told) };
    told.text = { message, ...more, actions: warnings.length > 0 ? [...actions, close] : actions };
    told.inputs = this.#actions.readInputs();
    told.at = performance.now();
    told.isGoingOn = false;
    told.isOld = false;
    const isEmpty = message === '' && warnings.length === 0;
    if (isEmpty) return this.#remove(told);
    this.#told.add(told);
    this.#show();
  }

  #remove(told: Told): void {
    clearTimeout(told.reading);
    this.#told.delete(told);
    this.#show();
  }

  #show(): void {
    this.ofOthers.value = Array.from(this.#told, ({ id, text }) => ({ id, ...text }));
  }

  /** Ends what is told, unless what is seen is the same as when it was said. */
  #endIfOther(told: Told): void {
    if (told.isGoingOn || isEqual(told.inputs, this.#actions.readInputs())) return;
    this.#removeOnceRead(told);
  }

  #removeOnceRead(told: Told): void {
    clearTimeout(told.reading);
    const left = told.at + READING_MILLISECONDS - performance.now();
    if (left > 0) told.reading = setTimeout(() => this.#remove(told), left);
    else this.#remove(told);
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
      case 'faulty':
        if (this.#hasPicture) return { message: 'You see the last good shape.' };
        return { message: hasFault(state) ? 'The model has a problem.' : '' };
      case 'stopped':
        return {
          message: `The model isn’t being built. ${state.reason}`,
          actions: [{ title: 'Try again', run: () => this.#tryAgain() }],
        };
    }
  }

  /** An export that failed since nothing was being built may work after that, too. */
  #tryAgain(): void {
    for (const told of this.#told) delete told.inputs;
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
            actions: [{ title: 'Stop', run: () => this.#actions.stop() }],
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
