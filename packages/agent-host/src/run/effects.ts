/*
 * Performs the effects that the machine of a chat's runs asks for and turns each outcome into an
 * event for it. Failures of the log, the services and the placement port become events too, or a
 * warning where the machine needn't know. Drivers and placement grants live in maps by attempt,
 * which the effects share: admitting a placement fills the grant that starting the driver looks
 * up, and later effects reach the driver by the same name. Winding down ends the listening for
 * settlements and waits until the last driver is gone.
 */
import { codeOf, getOwn, isPlainRecord, messageOf } from '@zorlen/core';
import type { SettlementFact, TurnKey, TurnPlacement, TurnPlacementPort } from '@zorlen/types';
import type { ChatLedger } from '../contract/ledger.ts';
import type { CommandAnswer, RunCommand } from '../contract/commands.ts';
import type { TurnDriver } from '../contract/turn-engine.ts';
import { nameOfAttempt, type RunInput } from './context.ts';
import { isSettled } from './endings.ts';
import type { Refusal, RunEffects, RunEvent } from './events.ts';
import type { ChatServices } from './services.ts';

export interface ChatRunDependencies {
  readonly services: ChatServices;
  readonly answer: (answer: CommandAnswer) => void;
  readonly redeliver: (commands: readonly RunCommand[]) => void;
}

/**
 * Mapped over RunEffects, so an effect added there doesn't compile until it is performed here.
 */
type Performed = { readonly [Name in keyof RunEffects]: (params: RunEffects[Name]) => void };

/**
 * Does what the machine of a chat's runs decides, and tells it how that went. Drivers and the tools of their
 * checkouts are kept here.
 */
export function createChatRunEffects(
  { chatId, leaderEpoch }: Pick<RunInput, 'chatId' | 'leaderEpoch'>,
  { services, answer, redeliver }: ChatRunDependencies,
  deliver: (event: RunEvent) => void,
): Performed {
  const { placement: port } = services;
  const drivers = new Map<string, TurnDriver>();
  // Holds the whole placement, with the root and tools that the machine never gets to see.
  const grants = new Map<string, TurnPlacement>();
  const listening = new AbortController();
  let preparing = new AbortController();
  let isWindingDown = false;

  const forgetDriver = (key: TurnKey): void => {
    drivers.delete(nameOfAttempt(key));
    // While winding down, the end of the last driver is what lets the machine finish.
    if (isWindingDown && drivers.size === 0) deliver({ type: 'woundDown' });
  };

  const openLog = async (): Promise<void> => {
    try {
      const { ledger, repair } = await services.openLog({ chatId, deliver });
      // The held attempts are asked for before logOpened is told, so the machine learns of the log
      // and of them in one event. The settlements are followed only afterwards, and not awaited,
      // because that loop runs on while the chat is open.
      const held = port ? await reconcile(port, ledger) : [];
      deliver({ type: 'logOpened', ledger, repair, held });
      if (port) void follow(port);
    } catch (error) {
      deliver({ type: 'logOpenFailed', ...refusalOf(error) });
    }
  };

  /** The attempts that the port still holds and that the log doesn't know as settled. */
  const reconcile = async (port: TurnPlacementPort, ledger: ChatLedger): Promise<TurnKey[]> => {
    const requestId = `reconcile:${chatId}:${leaderEpoch}`;
    // A port that fails or refuses counts as holding nothing, so the chat still opens.
    const answered = await port.reconcile({ requestId, chatId }).catch(() => undefined);
    if (!answered || answered.status === 'refused') return [];
    const open: TurnKey[] = [];
    for (const { key, checkoutId } of answered.held) {
      if (key.chatId !== chatId) continue;
      const run = ledger.runs.get(key.runId);
      if (!run) {
        const lease = `run ${key.runId}, which holds checkout ${checkoutId}`;
        console.warn(`[agent-host] Chat ${chatId} knows nothing of ${lease}.`);
      } else if (isSettled(run, key.attempt)) {
        // The log already has the end of this attempt, so the port is only told that it may let
        // go.
        await port.acknowledge(requestFor('acknowledge', key)).catch(() => undefined); // asked again at the next opening
      } else {
        open.push(key);
      }
    }
    return open;
  };

  const follow = async (port: TurnPlacementPort): Promise<void> => {
    try {
      for await (const fact of port.settlements({ signal: listening.signal })) {
        if (fact.key.chatId === chatId) await take(fact);
      }
    } catch (error) {
      // The next opening of the chat listens again.
      console.warn(`[agent-host] Settlements of chat ${chatId} are no longer heard:`, error);
    }
  };

  const take = async (fact: SettlementFact): Promise<void> => {
    const { kind, key } = fact;
    if (kind === 'settled') return deliver({ type: 'settlementPublished', key, row: fact.row });
    if (kind !== 'changed') return; // others follow who holds what
    const { turnId, runId, attempt } = key;
    const { checkoutId } = fact;
    const body = { type: 'turn.changed', turnId, chatId, attempt, checkoutId } as const;
    try {
      // This append is made beside those of the machine. The event therefore carries no key, but
      // still brings what was appended.
      const appended = await services.append({ chatId, leaderEpoch, rows: [{ runId, body }] });
      deliver({ type: 'rowsCommitted', ...appended });
    } catch (error) {
      console.warn(
        '[agent-host] Turn change proof could not be recorded; the marker remains unconfirmed.',
        error,
      );
    }
  };

  const startDriver = (request: RunEffects['startDriver']): void => {
    const { key } = request;
    const name = nameOfAttempt(key);
    let hasEnded = false;
    const end = (): void => {
      hasEnded = true;
      forgetDriver(key);
    };
    try {
      const driver = services.startDriver({
        ...request,
        leaderEpoch,
        grant: grants.get(name),
        report(report) {
          if (hasEnded) return; // an end is told once
          // The driver is forgotten before the machine hears of the end, so whatever the machine
          // does in response no longer finds it.
          if (report.type === 'agentEnded') end();
          deliver({ ...report, key });
        },
      });
      // A driver may report its end while startDriver is still running. Adding it afterwards would
      // leave a dead driver in the map, and winding down would wait for it.
      if (!hasEnded) drivers.set(name, driver);
    } catch (error) {
      end();
      deliver({ type: 'agentEnded', key, outcome: 'failed', failure: refusalOf(error) });
    }
  };

  const admitPlacement = async ({
    key,
    ...wishes
  }: RunEffects['admitPlacement']): Promise<void> => {
    if (!port) {
      const refusal = { code: 'REVISIONS_UNAVAILABLE', message: 'No placement port.' };
      return deliver({ type: 'placementRefused', key, ...refusal, effect: 'not-applied' });
    }
    try {
      const answered = await port.admit({ ...requestFor('admit', key), ...wishes });
      if (answered.status === 'refused') {
        const { code, message, details } = answered;
        const revisionId = details && getOwn(details, 'revisionId');
        return deliver({
          type: 'placementRefused',
          key,
          code,
          message,
          effect: 'not-applied',
          ...(details && { details }),
          ...(typeof revisionId === 'string' && { revisionId }),
        });
      }
      // The grant has to be in the map before "placed" is told, since the driver that the machine
      // starts next takes it from there.
      grants.set(nameOfAttempt(key), answered.placement);
      // The root, the tools and noteChanges stay behind in the grant; the event carries the rest.
      const { root: _, tools: _tools, noteChanges: _note, ...placement } = answered.placement;
      deliver({ type: 'placed', key, placement });
    } catch (error) {
      // A thrown error doesn't tell whether the port admitted the attempt, so the effect is
      // "unknown", unlike a refusal, which is a clear no. The details of the error move under
      // cause, beside the phase.
      const { code, message, details: cause } = refusalOf(error);
      const details = { phase: 'placement.admit', code, ...(cause && { cause }) };
      deliver({ type: 'placementRefused', key, code, message, details, effect: 'unknown' });
    }
  };

  return {
    openLog: () => void openLog(),
    async appendRows({ key, rows, ends }) {
      // From here on no steer, abort or decision reaches the driver of the attempt that these rows
      // end, even if the append fails.
      if (ends) drivers.delete(nameOfAttempt(ends));
      try {
        const appended = await services.append({ chatId, leaderEpoch, rows, ends });
        deliver({ type: 'rowsCommitted', key, ...appended });
      } catch (error) {
        // Only an error that says so itself leaves open whether the rows were written; any other
        // counts as not written.
        const effect =
          (error as { effect?: unknown }).effect === 'unknown' ? 'unknown' : 'not-applied';
        deliver({ type: 'appendRefused', key, ...refusalOf(error), effect });
      }
    },
    async prepareAdmission({ commandId, payload }) {
      try {
        const prepared = await services.prepareAdmission({ chatId, commandId, payload });
        deliver({ type: 'admissionPrepared', commandId, prepared });
      } catch (error) {
        deliver({ type: 'admissionRefused', commandId, ...refusalOf(error) });
      }
    },
    async prepareResume(request) {
      const { commandId } = request;
      // An aborted signal stays aborted, so each resume gets a controller of its own.
      // stopPreparing reaches the latest one only.
      preparing = new AbortController();
      const { signal } = preparing;
      try {
        const prepared = await services.prepareResume({ chatId, ...request, signal });
        deliver({ type: 'resumePrepared', commandId, prepared });
      } catch (error) {
        deliver({ type: 'resumeRefused', commandId, ...refusalOf(error) });
      }
    },
    stopPreparing: () => preparing.abort(),
    startDriver,
    // A driver that has ended needs no more words. Its end answers them.
    steerDriver: ({ key, commandId, message }) =>
      drivers.get(nameOfAttempt(key))?.steer(commandId, message),
    abortDriver: ({ key, reason }) => drivers.get(nameOfAttempt(key))?.abort(reason),
    killDriver: ({ key }) => drivers.get(nameOfAttempt(key))?.kill?.(),
    decideApproval: ({ key, resolution }) => drivers.get(nameOfAttempt(key))?.decide(resolution),
    admitPlacement: (request) => void admitPlacement(request),
    async completePlacement({ key, cut }) {
      grants.delete(nameOfAttempt(key));
      const answered = await port
        ?.complete({ ...requestFor('complete', key), cut })
        .catch(() => undefined);
      // Three outcomes: a refusal with its code, "applied" for any other answer, and "unknown"
      // when the port failed or there is none.
      const outcome =
        answered?.status === 'refused'
          ? ({ status: 'refused', code: answered.code, message: answered.message } as const)
          : ({ status: answered ? 'applied' : 'unknown' } as const);
      deliver({ type: 'completeAnswered', key, ...outcome });
    },
    async abandonPlacement({ key }) {
      grants.delete(nameOfAttempt(key));
      const answered = await port?.abandon(requestFor('abandon', key)).catch(() => undefined);
      deliver({ type: 'abandoned', key, ...(!answered && { unknown: true }) });
    },
    async acknowledgePlacement({ key }) {
      const answered = await port
        ?.acknowledge(requestFor('acknowledge', key))
        .catch(() => undefined);
      deliver({ type: 'acknowledged', key, ...(!answered && { unknown: true }) });
    },
    answer: (params) => answer(params.answer),
    redeliver: ({ commands }) => redeliver(commands),
    windDown() {
      // The flag is set before the count is taken. With no driver left the end is told at once;
      // otherwise forgetDriver tells it when the last one goes.
      isWindingDown = true;
      listening.abort();
      if (drivers.size === 0) deliver({ type: 'woundDown' });
    },
  };
}

/** The same request bears the same id each time, so that the port can tell a repetition. */
function requestFor(
  verb: string,
  key: TurnKey,
): { readonly requestId: string; readonly key: TurnKey } {
  // Built from the key alone, with no counter or clock: admitting attempt 2 of run r1 in chat c1
  // always gives "admit:c1:r1:2".
  return { requestId: `${verb}:${key.chatId}:${nameOfAttempt(key)}`, key };
}

/**
 * Anything can be thrown, so details are read only from a record or an Error, and kept only if
 * they are a plain record. An error without a code becomes HOST_FAULT.
 */
export function refusalOf(error: unknown): Refusal {
  const details =
    isPlainRecord(error) || error instanceof Error
      ? (error as { details?: unknown }).details
      : undefined;
  return {
    code: codeOf(error) ?? 'HOST_FAULT',
    message: messageOf(error),
    ...(isPlainRecord(details) && { details }),
  };
}
