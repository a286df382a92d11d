// What the state of a controller can be told, and what is to be done then.

import type { Decision, RunStep, StepEvent, Wait } from '@zorlen/core';
import type { WorkOffset } from '@zorlen/runtime/machines/gcode';
import type { GrblLine, GrblReply } from '../protocol/lines.ts';
import type { grblRealtime } from '../protocol/realtime.ts';
import type { GrblState } from './state.ts';

/** What takes its time, and is answered with an event. */
export interface GrblSteps {
  /** Sends the line, and waits for the end of the homing cycle. */
  home(line: string): Promise<GrblReply>;
}

/** The wait with this number is over. */
export interface Late {
  readonly type: 'late';
  readonly wait: number;
}

export type GrblEvent =
  // What comes over the line. Replies go to whoever sent the line that they answer.
  | { readonly type: 'heard'; readonly line: GrblLine; readonly at: string }
  | { readonly type: 'disconnected' }
  // What the controller is to do.
  | { readonly type: 'halt' }
  | { readonly type: 'reset' }
  | { readonly type: 'home' }
  // What those know who send lines.
  /** Somebody is about to change the bit. */
  | { readonly type: 'bitAwaited' }
  | { readonly type: 'bitFitted'; readonly tool: number }
  /**
   * A program takes this bit for the one that is fitted, and was started by somebody who has read what Qiv says of it. Some
   * ask for a change without naming a bit.
   */
  | { readonly type: 'bitTaken'; readonly tool: number | undefined }
  | { readonly type: 'offsetSelected'; readonly workOffset: WorkOffset }
  /** A program has gone over to another zero than it was started from. */
  | { readonly type: 'offsetTaken'; readonly workOffset: WorkOffset }
  | { readonly type: 'offsetsChanged' }
  /** The Z zero of the active work coordinate system was set with the bit where it is. */
  | { readonly type: 'zeroFound' }
  | { readonly type: 'modesLost' }
  | { readonly type: 'routerTimed'; readonly isTimed: boolean }
  /** The controller is about to be asked for it, and an older answer must not be taken for the new one. */
  | { readonly type: 'forget'; readonly what: 'lastProbe' | 'parserWords' }
  | Late
  | StepEvent<GrblSteps>;

export type GrblEffect =
  /** Acts at once, whatever lines wait. */
  | { readonly type: 'realtime'; readonly command: keyof typeof grblRealtime }
  | { readonly type: 'send'; readonly line: string }
  /** No line that was sent, or waits to be, gets an answer any more. */
  | { readonly type: 'discardLines'; readonly as: 'reset' | 'closed' }
  | { readonly type: 'stopFeeding' }
  | {
      readonly type: 'endRun';
      readonly as: 'cancelled' | 'failed' | 'unknown';
      readonly why?: string | undefined;
    }
  | {
      readonly type: 'endActivity';
      readonly as: 'succeeded' | 'failed';
      readonly why?: string | undefined;
    }
  /** The run follows what people do at the machine itself. */
  | { readonly type: 'followRun'; readonly state: string; readonly before: string | undefined }
  /** A halt or a reset is over. */
  | { readonly type: 'stopped'; readonly hasSettled: boolean; readonly hasRestarted: boolean }
  | Wait<Late>
  | RunStep<GrblSteps>;

export type GrblDecision = Decision<GrblState, GrblEffect>;

export const become = (state: GrblState, ...effects: readonly GrblEffect[]): GrblDecision => ({
  state,
  effects,
});
