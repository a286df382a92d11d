// Keeps what a person has decided of one conflict until all of it is, and then has it recorded.

import type { Decision, RunStep, StepDone, StepEvent, StepFailed } from '@zorlen/core';
import type { ResolutionFacet } from '../channel/status.ts';
import type { ConflictSide, ResolutionEffects } from './effects.ts';
import type { ConflictEntry, RevisionFact, Tell } from './facts.ts';
import type { ResolutionCommand, ResolutionMessage } from './project-children.ts';

export type ResolutionEvent = ResolutionMessage | StepEvent<ResolutionEffects>;

export type ResolutionEffect = Tell<RevisionFact> | RunStep<ResolutionEffects>;

type Loaded = Awaited<ReturnType<ResolutionEffects['loadConflict']>>;

/**
 * Commands run one at a time: one is in running, the rest stand in waiting in the order they came.
 */
export interface ResolutionState {
  readonly revisionId: string;
  readonly branch: string;
  /** Whether it ends by itself once nothing is left to decide. Another computer's conflict is ended there. */
  readonly endsItself: boolean;
  /**
   * Absent until a first load is done, which tells a conflict that isn't loaded yet from one
   * without files.
   */
  readonly labels?: Loaded['labels'] | undefined;
  readonly computers?: Loaded['computers'];
  readonly paths: Loaded['paths'];
  /**
   * Keyed by path. It outlives a reload, and gets an entry only once the choice has been noted.
   */
  readonly chosen: Readonly<Record<string, ConflictSide>>;
  readonly running?: ResolutionCommand | undefined;
  /** What was asked meanwhile. Choices follow each other faster than they are noted. */
  readonly waiting: readonly ResolutionCommand[];
  readonly reason?: string | undefined;
}

export type ResolutionDecision = Decision<ResolutionState, ResolutionEffect>;

const unopenable = 'This file can’t be shown as text. Keep one of its versions.';

/**
 * The decision already holds the step loadConflict, so nobody has to send a first event.
 */
export function openResolution({ revisionId, into, foreign }: ConflictEntry): ResolutionDecision {
  const state = {
    revisionId,
    branch: into,
    endsItself: !foreign,
    paths: [],
    chosen: {},
    waiting: [],
  };
  return begin(state, { type: 'load' });
}

export function decideResolution(
  state: ResolutionState,
  event: ResolutionEvent,
): ResolutionDecision {
  // react settles what ran or queues what was asked, and the loop then begins what may begin. So a
  // command that comes while nothing runs is queued and begun in the same call.
  let { state: next, effects } = react(state, event);
  // This loops because a refused finish leaves nothing running, and the next command has its turn
  // at once.
  while (!next.running && next.waiting[0]) {
    const [command, ...waiting] = next.waiting;
    const begun = begin({ ...next, waiting }, command);
    next = begun.state;
    effects = [...effects, ...begun.effects];
  }
  const value = resolutionFacetOf(next);
  // Both facets are built by the same function in the same key order, so equal strings mean that
  // nothing shown has changed.
  if (JSON.stringify(value) === JSON.stringify(resolutionFacetOf(state))) {
    return { state: next, effects };
  }
  return stay(next, ...effects, tell({ type: 'resolutionChanged', value }));
}

/**
 * ready asks for labels too, since paths is empty before the first load and every holds for an
 * empty list.
 */
function resolutionFacetOf(state: ResolutionState): ResolutionFacet {
  const { revisionId, branch, labels, computers, paths, chosen, running, reason } = state;
  return {
    revisionId,
    branch,
    ...(labels && { labels }),
    ...(computers && { computers }),
    paths: paths.map(({ path, openable, keys }) => {
      // A file may be called constructor, and plain indexing would find what the object inherits
      // under that name.
      const side = Object.hasOwn(chosen, path) ? chosen[path] : undefined;
      return { path, openable, ...(keys && { keys }), ...(side && { side }) };
    }),
    busy: running !== undefined,
    finishing: running?.type === 'finish',
    ready: labels !== undefined && paths.every(({ path }) => Object.hasOwn(chosen, path)),
    ...(reason !== undefined && { reason }),
  };
}

const stay = (
  state: ResolutionState,
  ...effects: readonly ResolutionEffect[]
): ResolutionDecision => ({ state, effects });
const tell = (fact: RevisionFact): ResolutionEffect => ({ type: 'tell', fact });

function react(state: ResolutionState, event: ResolutionEvent): ResolutionDecision {
  switch (event.type) {
    case 'done':
      // running is emptied before the handler sees the state, and the command that ended is handed
      // over beside it. Otherwise the loop in decideResolution would never get to what waits.
      return finish({ ...state, running: undefined }, state.running, event);
    case 'failed':
      return fail({ ...state, running: undefined }, state.running, event);
    case 'reload':
      return stay({ ...state, waiting: [...state.waiting, { type: 'load' }] });
    default:
      return stay({ ...state, waiting: [...state.waiting, event] });
  }
}

/**
 * Call it only while nothing runs, as it overwrites running. A command that starts also clears the
 * reason of the last failure.
 */
function begin(state: ResolutionState, command: ResolutionCommand): ResolutionDecision {
  const { revisionId, branch, chosen } = state;
  const running = { ...state, running: command, reason: undefined };
  const run = (step: RunStep<ResolutionEffects>) => stay(running, step);
  switch (command.type) {
    case 'load':
      return run({ type: 'run', step: 'loadConflict', input: { revisionId } });
    case 'choose': {
      const { path, side, content } = command;
      const input = { revisionId, path, side, content };
      return run({ type: 'run', step: 'chooseSide', input });
    }
    case 'openPath': {
      const { path } = command;
      return run({ type: 'run', step: 'openConflict', input: { revisionId, path } });
    }
    case 'askAgent':
      return run({ type: 'run', step: 'prepareResolution', input: { revisionId } });
    case 'finish':
      // Checked when finish has its turn, not when it is asked for. With a chosen, and the choice
      // of b waiting ahead of finish, b is noted by then and the check holds.
      return resolutionFacetOf(state).ready
        ? run({ type: 'run', step: 'finishResolution', input: { revisionId, branch, chosen } })
        : stay({ ...state, reason: 'Choose a version of each file first.' });
  }
}

function finish(
  state: ResolutionState,
  command: ResolutionCommand | undefined,
  event: StepDone<ResolutionEffects>,
): ResolutionDecision {
  const { revisionId, branch } = state;
  switch (event.step) {
    case 'loadConflict': {
      const { labels, computers, paths, branch: named } = event.output;
      const loaded = { ...state, branch: named ?? branch, labels, computers, paths };
      // Where files are left, or it may not end by itself, loading is all. Otherwise a finish is
      // queued behind what already waits, and with no path to choose for it needs only the labels
      // to be ready.
      if (!state.endsItself || paths.length > 0) return stay(loaded);
      // Somebody has taken back what was in conflict, or a file has only another name now.
      return stay({ ...loaded, waiting: [...state.waiting, { type: 'finish' }] });
    }
    // chosen changes only now, so a choice that couldn't be noted leaves the earlier one standing.
    // Path and side come from the command, not from the output.
    case 'chooseSide': {
      if (command?.type !== 'choose') return stay(state);
      return stay({ ...state, chosen: { ...state.chosen, [command.path]: command.side } });
    }
    case 'openConflict': {
      const { path, text, ours, theirs } = event.output;
      // An empty text is a text too, hence the comparison with undefined.
      if (text !== undefined) {
        return stay(
          state,
          tell({ type: 'conflictMaterialized', revisionId, path, text, ours, theirs }),
        );
      }
      return stay(state, ...unopened(revisionId, path, unopenable));
    }
    case 'prepareResolution':
      return stay(state, tell({ type: 'turnRequested', revisionId, ...event.output }));
    case 'finishResolution':
      // With endsItself off, a reload that finds no paths after this doesn't queue a second
      // finish.
      return stay(
        { ...state, endsItself: false }, // it is still listed for a moment
        tell({ type: 'conflictResolved', revisionId, branch }),
      );
  }
}

/**
 * The reason stays in the facet until the next command begins. The failed command isn't tried
 * again, but what waits goes on all the same.
 */
function fail(
  state: ResolutionState,
  command: ResolutionCommand | undefined,
  { reason }: StepFailed<ResolutionEffects>,
): ResolutionDecision {
  const failed = { ...state, reason };
  if (command?.type === 'openPath') {
    // Whoever wants to open this path is told by a fact that names it, besides the toast.
    return stay(failed, ...unopened(state.revisionId, command.path, reason));
  }
  // The reason still reaches the facet; only the toast is left out.
  if (command?.type === 'finish' && state.paths.length === 0) return stay(failed); // nobody has asked for it
  return stay(failed, tell({ type: 'toast.error', message: reason }));
}

function unopened(revisionId: string, path: string, reason: string): ResolutionEffect[] {
  return [
    tell({ type: 'conflictMaterializationFailed', revisionId, path, reason }),
    tell({ type: 'toast.error', message: reason }),
  ];
}
