/*
 * Turns a state and an event into the next state and a list of effects, without sending anything
 * itself. decideGrbl passes heard lines, stops and resets on to other modules, and settles the
 * smaller events by copying the state with a few fields changed. Homing spans two events:
 * beginHoming sets the condition and asks for the run, and endHoming takes the reply as a result
 * only while that condition stands. The caller must pass the returned state to the next call,
 * since waits and revisions are counted in it.
 */
import { grblErrorSentence } from '../protocol/codes.ts';
import type { GrblReply } from '../protocol/lines.ts';
import { become, type GrblDecision, type GrblEvent } from './decision.ts';
import { hear, unlock } from './hearing.ts';
import {
  alarmOf,
  atRest,
  isTrusted,
  lostPosition,
  noPlaces,
  withTool,
  withZeroOfBit,
  type GrblState,
} from './state.ts';
import { giveUpWaiting, halt, outcomeOf, restart } from './stopping.ts';

/** Gives what a line or a command makes of the state, and what is to be sent then. */
export function decideGrbl(state: GrblState, event: GrblEvent): GrblDecision {
  switch (event.type) {
    case 'heard':
      return hear(state, event.line, event.at);
    case 'disconnected':
      return disconnect(state);
    case 'halt':
      return halt(state);
    case 'reset':
      return restart(state);
    case 'late':
      // A wait that was replaced may still run out. If the state is at wait 3, "late" for wait 2
      // changes nothing.
      return event.wait === state.waits ? giveUpWaiting(state) : become(state);
    case 'home':
      return beginHoming(state);
    case 'done':
      return endHoming(state, event.output);
    case 'failed':
      return endHoming(state, { type: 'closed' });
    case 'bitAwaited':
      return become({
        ...state,
        tool: undefined,
        isBitUnsure: true,
        bitChanges: state.bitChanges + 1,
        offsetRevision: state.offsetRevision + 1,
      });
    case 'bitFitted':
      return become(withTool(state, event.tool));
    case 'bitTaken': {
      // The flag is read before withTool, and the current offset's zero is put down to the bit
      // only if the bit was unsure.
      const zeroed = state.isBitUnsure ? withZeroOfBit(state, state.workOffset) : state;
      return become(withTool(zeroed, event.tool));
    }
    case 'offsetSelected':
      return become({
        ...state,
        workOffset: event.workOffset,
        chosenOffset: event.workOffset,
      });
    case 'offsetTaken': {
      const { workOffset } = event;
      // Many programs choose G54 by habit, whatever people work from.
      const isOther = workOffset !== 'G54';
      // After G55 both fields say G55; a G54 that follows changes workOffset and leaves
      // chosenOffset at G55.
      return become({ ...state, workOffset, ...(isOther && { chosenOffset: workOffset }) });
    }
    case 'offsetsChanged':
      return become({ ...state, offsetRevision: state.offsetRevision + 1 });
    case 'zeroFound': {
      const { zeroPlaces, workOffset, machine } = state;
      const found = withZeroOfBit(state, workOffset);
      if (!machine) return become(found);
      // The map is copied, so earlier states keep their own places.
      return become({ ...found, zeroPlaces: new Map(zeroPlaces).set(workOffset, machine) });
    }
    case 'modesLost':
      return become({ ...state, owesModes: true });
    case 'routerTimed':
      return become({ ...state, isRouterTimed: event.isTimed });
    case 'forget':
      return become(
        event.what === 'lastProbe'
          ? { ...state, lastProbe: undefined }
          : { ...state, parserWords: [] },
      );
  }
}

function disconnect(state: GrblState): GrblDecision {
  const { condition } = state;
  // A second loss of the connection has no effects, so nothing is ended twice.
  if (condition.type === 'disconnected') return become(state);
  return become(
    { ...state, condition: { type: 'disconnected', alarm: alarmOf(condition) } },
    { type: 'discardLines', as: 'closed' },
    {
      type: 'endRun',
      as: 'unknown',
      why: 'The connection was lost while the job was being fed.',
    },
    { type: 'endActivity', as: 'failed', why: 'The connection was lost.' },
    outcomeOf(condition),
  );
}

const unfinished = 'Homing did not finish.';

/**
 * Needs a controller that is ready, or in an alarm that doesn't ask for a reset; otherwise only
 * the procedure fails and the state stays. The alarm travels along in the homing condition, so
 * that a refusal can bring it back.
 */
function beginHoming(state: GrblState): GrblDecision {
  const { condition } = state;
  const alarm = alarmOf(condition);
  // While everything is being stopped, nothing may begin to move.
  const hearsLines = ['ready', 'alarmed'].includes(condition.type) && alarm?.asksFor !== 'reset';
  return hearsLines
    ? become(
        { ...state, condition: { type: 'homing', alarm } },
        { type: 'run', step: 'home', input: '$H' },
      )
    : become(state, { type: 'endActivity', as: 'failed', why: unfinished });
}

function endHoming(state: GrblState, reply: GrblReply): GrblDecision {
  const { condition } = state;
  // An alarm, a stop or a restart has ended it already.
  if (condition.type !== 'homing') return become({ ...state, ...lostPosition });
  if (reply.type === 'ok') {
    // Success clears the alarm, and unlock may add effects that must go out before the procedure
    // is told to have succeeded.
    const free = unlock({ ...state, condition: atRest(undefined) });
    const { offsetRevision } = state;
    return become(
      {
        ...free.state,
        ...(!isTrusted(state) && noPlaces),
        trust: 'homed',
        home: undefined,
        offsetRevision: offsetRevision + 1,
      },
      ...free.effects,
      { type: 'endActivity', as: 'succeeded' },
    );
  }
  // Only an error has a sentence of its own; a reset or a closed connection gets the general one.
  const why = reply.type === 'error' ? grblErrorSentence(reply.code) : unfinished;
  return become(
    { ...state, ...lostPosition, condition: atRest(condition.alarm) },
    { type: 'endActivity', as: 'failed', why },
  );
}
