import type { ServicesQuiesceOutcome } from '@zorlen/services-frames';

/** How the services host came to rest, or why nobody knows. */
export type QuiesceOutcome =
  | ServicesQuiesceOutcome
  | { readonly status: 'no-utility' | 'host-exited' }
  /** The host still finishes its work, and can be asked again. */
  | { readonly status: 'timeout' }
  /** The review asked another host than the one that runs now. */
  | { readonly status: 'streaming-unknown'; readonly message: string };

export type RecoverOutcome =
  | { readonly status: 'recovered' }
  | { readonly status: 'refused'; readonly message: string };

export interface QuitState {
  /** The number of the running host. */
  readonly host: number | null;
  /** The attempt to quit that is under review, and the host that ran when the review began. */
  readonly review: { readonly attemptId: string; readonly host: number | null } | null;
  readonly phase:
    | { readonly name: 'serving' }
    | Quiescing
    | { readonly name: 'quiesced'; readonly outcome: QuiesceOutcome }
    | { readonly name: 'disposed' };
}

/** The host finishes its work. After that it opens no project, so it ends also when the quit is cancelled. */
interface Quiescing {
  readonly name: 'quiescing';
  /** The requests that wait for the outcome. */
  readonly waiting: readonly string[];
  readonly recoveries: readonly Recovery[];
}

interface Recovery {
  readonly requestId: string;
  readonly attemptId: string;
}

export type QuitEvent =
  | { readonly type: 'forked' | 'exited'; readonly host: number }
  | { readonly type: 'review'; readonly attemptId: string }
  /** A `quiesce` without an attempt was reviewed by nobody. */
  | { readonly type: 'quiesce'; readonly requestId: string; readonly attemptId: string | undefined }
  | { readonly type: 'quiesced'; readonly outcome: ServicesQuiesceOutcome }
  /** The quit is cancelled, and the application goes on. */
  | ({ readonly type: 'recover' } & Recovery)
  /** Whoever asked to quiesce or recover has waited long enough. */
  | { readonly type: 'late'; readonly requestId: string }
  | { readonly type: 'dispose' };

export type QuitEffect =
  | { readonly type: 'quiesce-host'; readonly attemptId: string | undefined }
  | { readonly type: 'resume-host'; readonly attemptId: string }
  /** The host is ended also when it has exited by itself: what was kept for it goes too. */
  | { readonly type: 'end-host' }
  /** The one answer to a request to quiesce or recover. */
  | {
      readonly type: 'answer';
      readonly requestId: string;
      readonly outcome: QuiesceOutcome | RecoverOutcome;
    };

export interface Decision {
  readonly state: QuitState;
  readonly effects: readonly QuitEffect[];
}

export const initialQuitState: QuitState = { host: null, review: null, phase: { name: 'serving' } };

/** While a quit is under review, no host starts that the review doesn't know. */
export function admitsConnections({ host, review, phase }: QuitState): boolean {
  return phase.name === 'serving' && (host !== null || review === null);
}

/** Decides how the services host comes to rest for a quit, and how it serves again after a cancelled one. */
export function decide(state: QuitState, event: QuitEvent): Decision {
  if (state.phase.name === 'disposed') return refuseForGood(state, event);
  switch (event.type) {
    case 'forked':
      return { state: { ...state, host: event.host }, effects: [] };
    case 'exited':
      if (event.host !== state.host) return { state, effects: [] };
      return settle({ ...state, host: null }, { status: 'host-exited' });
    case 'review': {
      const { attemptId } = event;
      return { state: { ...state, review: { attemptId, host: state.host } }, effects: [] };
    }
    case 'quiesce':
      return quiesce(state, event);
    case 'quiesced':
      return settle(state, event.outcome);
    case 'recover':
      return recover(state, event);
    case 'late':
      return stopWaiting(state, event.requestId);
    case 'dispose': {
      const { effects } = settle({ ...state, review: null }, { status: 'host-exited' });
      const disposed: QuitState = { ...initialQuitState, phase: { name: 'disposed' } };
      return { state: disposed, effects: [...effects, { type: 'end-host' }] };
    }
  }
}

function quiesce(
  state: QuitState,
  { requestId, attemptId }: { readonly requestId: string; readonly attemptId: string | undefined },
): Decision {
  const { host, review, phase } = state;
  const isReviewed = review?.attemptId === attemptId && review?.host === host;
  if (attemptId !== undefined && !isReviewed) {
    const message = 'The machine host changed. Review quitting again.';
    return { state, effects: [answer(requestId, { status: 'streaming-unknown', message })] };
  }
  if (phase.name === 'quiesced') return { state, effects: [answer(requestId, phase.outcome)] };
  if (host === null) {
    const outcome = { status: 'no-utility' } as const;
    const quiesced: QuitState = { ...state, phase: { name: 'quiesced', outcome } };
    return { state: quiesced, effects: [answer(requestId, outcome)] };
  }
  const { waiting, recoveries } = phase.name === 'quiescing' ? phase : nobodyWaits;
  const quiescing: Quiescing = {
    name: 'quiescing',
    waiting: [...waiting, requestId],
    recoveries,
  };
  return {
    state: { ...state, phase: quiescing },
    effects: waiting.length === 0 ? [{ type: 'quiesce-host', attemptId }] : [],
  };
}

const nobodyWaits = { waiting: [], recoveries: [] } as const;

/** The host has done what it could, or is gone. */
function settle(state: QuitState, outcome: QuiesceOutcome): Decision {
  const { review, phase } = state;
  if (phase.name !== 'quiescing') return { state, effects: [] };
  const answers = phase.waiting.map((requestId) => answer(requestId, outcome));
  const isCurrent = ({ attemptId }: Recovery) => attemptId === review?.attemptId;
  const recoveries = phase.recoveries.map((recovery) =>
    answer(recovery.requestId, isCurrent(recovery) ? recovered : attemptChanged),
  );
  if (!phase.recoveries.some(isCurrent)) {
    const quiesced: QuitState = { ...state, phase: { name: 'quiesced', outcome } };
    return { state: quiesced, effects: [...answers, ...recoveries] };
  }
  return { state: initialQuitState, effects: [...answers, { type: 'end-host' }, ...recoveries] };
}

function recover(state: QuitState, { requestId, attemptId }: Recovery): Decision {
  const { host, review, phase } = state;
  if (review?.attemptId !== attemptId) {
    return { state, effects: [answer(requestId, attemptChanged)] };
  }
  if (phase.name === 'quiescing') {
    const recoveries = [...phase.recoveries, { requestId, attemptId }];
    return { state: { ...state, phase: { ...phase, recoveries } }, effects: [] };
  }
  const hasHostQuiesced = phase.name === 'quiesced' && phase.outcome.status !== 'no-utility';
  return hasHostQuiesced
    ? { state: initialQuitState, effects: [{ type: 'end-host' }, answer(requestId, recovered)] }
    : {
        state: { ...initialQuitState, host },
        effects: [{ type: 'resume-host', attemptId }, answer(requestId, recovered)],
      };
}

function stopWaiting(state: QuitState, requestId: string): Decision {
  const { phase } = state;
  if (phase.name !== 'quiescing') return { state, effects: [] };
  const waiting = phase.waiting.filter((other) => other !== requestId);
  const recoveries = phase.recoveries.filter((recovery) => recovery.requestId !== requestId);
  const effects: QuitEffect[] = [];
  if (waiting.length < phase.waiting.length) effects.push(answer(requestId, { status: 'timeout' }));
  if (recoveries.length < phase.recoveries.length) effects.push(answer(requestId, stillSettling));
  return { state: { ...state, phase: { ...phase, waiting, recoveries } }, effects };
}

function refuseForGood(state: QuitState, event: QuitEvent): Decision {
  if (event.type === 'quiesce') {
    return { state, effects: [answer(event.requestId, { status: 'host-exited' })] };
  }
  return {
    state,
    effects: event.type === 'recover' ? [answer(event.requestId, attemptChanged)] : [],
  };
}

function answer(requestId: string, outcome: QuiesceOutcome | RecoverOutcome): QuitEffect {
  return { type: 'answer', requestId, outcome };
}

const recovered: RecoverOutcome = { status: 'recovered' };
const attemptChanged: RecoverOutcome = { status: 'refused', message: 'The quit attempt changed.' };
const stillSettling: RecoverOutcome = {
  status: 'refused',
  message: 'Projects are still settling. Retry recovery when saving finishes.',
};
