/** What happens to the host of a workspace root. Generations count the attachments of pages to the root. */
export type ProjectHostEvent =
  | Connect
  | Release
  | { readonly type: 'shutdown'; readonly requestId: string }
  | { readonly type: 'opened'; readonly incarnation: number }
  /** The incarnation didn't open, or ended by itself. */
  | { readonly type: 'failed'; readonly incarnation: number; readonly message: string }
  | { readonly type: 'drained'; readonly drain: number }
  /** The message tells what couldn't be released. */
  | { readonly type: 'closed'; readonly incarnation: number; readonly message: string | null }
  /** Something went wrong that no other event tells of. */
  | { readonly type: 'fault' };

interface Connect {
  readonly type: 'connect';
  readonly connectionId: string;
  readonly gen: number | null;
}

interface Release {
  readonly type: 'release';
  readonly requestId: string;
  readonly gen: number | null;
}

/** What a decision has done. */
export type ProjectHostEffect =
  | { readonly type: 'open'; readonly incarnation: number }
  | { readonly type: 'serve'; readonly connectionId: string }
  | { readonly type: 'refuse'; readonly connectionId: string }
  /** Admits no new runs, and tells once the others are over. */
  | { readonly type: 'drain'; readonly drain: number }
  | { readonly type: 'close'; readonly incarnation: number }
  | Released;

/** The one answer to a release or a shutdown. */
export interface Released {
  readonly type: 'released';
  readonly requestId: string;
  /** "stale": the request was overtaken, and nothing was closed for it. */
  readonly outcome: 'closed' | 'failed' | 'stale';
  readonly message: string | null;
}

export interface ProjectHostState {
  readonly phase: 'closed' | 'opening' | 'serving' | 'draining' | 'closing';
  /** Reports of earlier incarnations are ignored. */
  readonly incarnation: number;
  /** The highest generation that was seen. */
  readonly gen: number;
  /** The number of the latest drain. What earlier ones report is ignored. */
  readonly drain: number;
  /** What came while an incarnation opens or closes. */
  readonly queue: readonly (Connect | Release)[];
  /** Releases and shutdowns that wait for the close. */
  readonly owed: readonly string[];
  /** Whether the host is ending, so that nothing opens any more. */
  readonly shutdown: boolean;
}

export interface Decision {
  readonly state: ProjectHostState;
  readonly effects: readonly ProjectHostEffect[];
}

export const initialProjectHost: ProjectHostState = {
  phase: 'closed',
  incarnation: 0,
  gen: 0,
  drain: 0,
  queue: [],
  owed: [],
  shutdown: false,
};

/**
 * Decides on which incarnation of a root's host a connection is served, and when a host that was released
 * drains and closes. Every connect is served or refused once, and every release and shutdown answered once.
 */
export function decide(state: ProjectHostState, event: ProjectHostEvent): Decision {
  if (event.type === 'fault') return giveUp(state, 'projectHost fault');
  const isOfEarlier = 'incarnation' in event && event.incarnation !== state.incarnation;
  const rule = rules[state.phase][event.type] as Rule<ProjectHostEvent> | undefined;
  return isOfEarlier || !rule ? { state, effects: [] } : rule(state, event);
}

type Rule<Event> = (state: ProjectHostState, event: Event) => Decision;
type Rules = {
  readonly [Type in ProjectHostEvent['type']]?: Rule<Extract<ProjectHostEvent, { type: Type }>>;
};

const rules: Record<ProjectHostState['phase'], Rules> = {
  closed: {
    connect: (state, event) =>
      state.shutdown ? refuse(state, event) : openNext({ ...state, queue: [event] }),
    release: (state, { requestId }) => answer(state, [requestId], 'stale'),
    shutdown: (state, { requestId }) => answer({ ...state, shutdown: true }, [requestId], 'stale'),
  },
  opening: {
    connect: hold,
    release: hold,
    opened: (state) => replay({ ...state, phase: 'serving', queue: [] }, state.queue),
    failed: (state, { message }) => giveUp(state, message),
    shutdown: (state, event) => andThen(endWith(state, event), close),
  },
  serving: {
    connect: serve,
    release: (state, { requestId, gen }) =>
      gen !== null && gen < state.gen
        ? answer(state, [requestId], 'stale')
        : startDrain({ ...state, gen: Math.max(state.gen, gen ?? 0), owed: [requestId] }),
    failed: (state, { message }) => giveUp(state, message),
    shutdown: (state, event) => andThen(endWith(state, event), startDrain),
  },
  draining: {
    connect(state, event) {
      if (state.shutdown) return refuse(state, event);
      // A page of the attachments that were released is served while there is something to serve it.
      if (event.gen !== null && event.gen <= state.gen) return serve(state, event);
      const kept = answer({ ...state, phase: 'serving', owed: [] }, state.owed, 'stale');
      return andThen(kept, (next) => serve(next, event));
    },
    release: (state, { requestId, gen }) => ({
      state: { ...state, gen: Math.max(state.gen, gen ?? 0), owed: [...state.owed, requestId] },
      effects: [],
    }),
    drained: (state, { drain }) => (drain === state.drain ? close(state) : { state, effects: [] }),
    failed: (state, { message }) => giveUp(state, message),
    shutdown: endWith,
  },
  closing: {
    connect: (state, event) => (state.shutdown ? refuse(state, event) : hold(state, event)),
    release: hold,
    shutdown: endWith,
    closed(state, { message }) {
      const outcome = message === null ? 'closed' : 'failed';
      const answered = answer({ ...state, owed: [] }, state.owed, outcome, message);
      return andThen(answered, (next) =>
        next.queue.some(({ type }) => type === 'connect')
          ? openNext(next)
          : answer({ ...next, phase: 'closed', queue: [] }, heldReleases(next), 'stale'),
      );
    },
  },
};

function hold(state: ProjectHostState, event: Connect | Release): Decision {
  return { state: { ...state, queue: [...state.queue, event] }, effects: [] };
}

function openNext(state: ProjectHostState): Decision {
  const incarnation = state.incarnation + 1;
  return {
    state: { ...state, phase: 'opening', incarnation },
    effects: [{ type: 'open', incarnation }],
  };
}

function serve(state: ProjectHostState, { connectionId, gen }: Connect): Decision {
  return {
    state: { ...state, gen: Math.max(state.gen, gen ?? 0) },
    effects: [{ type: 'serve', connectionId }],
  };
}

function refuse(state: ProjectHostState, { connectionId }: Connect): Decision {
  return { state, effects: [{ type: 'refuse', connectionId }] };
}

function startDrain(state: ProjectHostState): Decision {
  const drain = state.drain + 1;
  return { state: { ...state, phase: 'draining', drain }, effects: [{ type: 'drain', drain }] };
}

function close(state: ProjectHostState): Decision {
  const { incarnation } = state;
  return { state: { ...state, phase: 'closing' }, effects: [{ type: 'close', incarnation }] };
}

/** Leaves nothing to come but the close, which answers the shutdown. */
function endWith(state: ProjectHostState, { requestId }: { readonly requestId: string }): Decision {
  const { effects } = answer(state, heldReleases(state), 'stale');
  return {
    state: { ...state, queue: [], owed: [...state.owed, requestId], shutdown: true },
    effects: [...refusals(state), ...effects],
  };
}

/** Refuses all that waits, since none of it can be had any more. */
function giveUp(state: ProjectHostState, message: string): Decision {
  const waiting = [...heldReleases(state), ...state.owed];
  const next = { ...state, phase: 'closed', queue: [], owed: [] } as const;
  const { effects } = answer(next, waiting, 'failed', message);
  return { state: next, effects: [...refusals(state), ...effects] };
}

function answer(
  state: ProjectHostState,
  requestIds: readonly string[],
  outcome: Released['outcome'],
  message: string | null = null,
): Decision {
  const effects = requestIds.map((requestId): Released => ({
    type: 'released',
    requestId,
    outcome,
    message,
  }));
  return { state, effects };
}

function heldReleases({ queue }: ProjectHostState): string[] {
  return queue.flatMap((held) => (held.type === 'release' ? held.requestId : []));
}

function refusals({ queue }: ProjectHostState): ProjectHostEffect[] {
  return queue.flatMap((held) =>
    held.type === 'connect' ? { type: 'refuse', connectionId: held.connectionId } : [],
  );
}

function replay(state: ProjectHostState, events: readonly ProjectHostEvent[]): Decision {
  const start: Decision = { state, effects: [] };
  return events.reduce((done, event) => andThen(done, (next) => decide(next, event)), start);
}

function andThen(
  { state, effects }: Decision,
  next: (state: ProjectHostState) => Decision,
): Decision {
  const following = next(state);
  return { state: following.state, effects: [...effects, ...following.effects] };
}
