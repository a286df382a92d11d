/*
 * Wraps one mill object as the session that the runtime works with. Connecting starts the mill,
 * then hands out an object of closures over it, which pass actions, jogs, jobs and stops on to
 * functions of other modules. They share the mill's facts; a transfer or a start goes through the
 * receipts there under its operation id, and confirm and reconcile look them up later. Observation
 * runs beside this, as a generator that builds a report from the mill's present state and then
 * sleeps until a change or an end wakes it.
 */
import { after, onAbort } from '@zorlen/core';
import type { MachineObservation, MachineReceipt, MachineSession } from '@zorlen/runtime/machines';
import { carveraReport } from '../report.ts';
import { applyAction } from './actions.ts';
import { descriptorOf } from './admission.ts';
import { beginJog } from './jog.ts';
import { CarveraMill, defaultAskEvery, type CarveraMillOptions } from './mill.ts';
import { prepareJob } from './prepare.ts';
import { runIdOf, startJob } from './start.ts';
import { stopMill } from './stop.ts';
import { transferJob } from './transfer.ts';

/** Opens a session that keeps the link by itself, once it has tried for the first time. */
export async function connectCarveraSession(options: CarveraMillOptions): Promise<MachineSession> {
  const mill = new CarveraMill(options);
  await mill.start();
  // The signal may have aborted while the mill was starting; the caller then gets the abort reason
  // and no session.
  options.signal.throwIfAborted();
  return sessionOf(mill);
}

function sessionOf(mill: CarveraMill): MachineSession {
  const { facts } = mill;
  const { receipts } = facts;
  return {
    async getDescriptor() {
      return descriptorOf(mill);
    },
    observe: ({ signal }) => observe(mill, signal),
    actions: {
      type: 'supported',
      apply: (action) => applyAction(mill, action),
      confirm: ({ operationId }) => receipts.confirm(operationId),
    },
    holds: { type: 'supported', begin: (hold) => beginJog(mill, hold) },
    jobs: {
      type: 'supported',
      delivery: 'stored',
      prepare: (job) => prepareJob(mill, job),
      transfer: (transfer) =>
        receipts.once(transfer.operationId, () => transferJob(mill, transfer)),
      start: (start) => receipts.once(start.operationId, () => startJob(mill, start)),
    },
    stillCapture: { type: 'unsupported' },
    stop: ({ operationId }) => stopMill(mill, operationId),
    async reconcile({ operationId, kind }): Promise<MachineReceipt> {
      const runId = runIdOf(operationId);
      // An ended run counts as well as a present one, so a start whose receipt was unknown still
      // comes out as accepted once the facts hold its run. For operation "a1" that is run
      // "qiv-a1".
      const isItsRun = facts.run?.runId === runId || facts.ended?.runId === runId;
      if (kind === 'start' && isItsRun) return mill.accepted({ runId });
      return (
        receipts.get(operationId) ?? mill.unknown('This session holds no record of that operation.')
      );
    },
    close: () => mill.close(),
  };
}

/** Whole reports: one at once, then one whenever something has changed. */
async function* observe(
  mill: CarveraMill,
  signal: AbortSignal,
): AsyncGenerator<MachineObservation> {
  const pause = (mill.options.askEvery ?? defaultAskEvery) / 2; // lines that come together make one report
  let changed = Promise.withResolvers<void>();
  const wake = () => changed.resolve();
  const stops = [mill.changes.subscribe(wake), onAbort(signal, wake), onAbort(mill.signal, wake)];
  try {
    while (!signal.aborted && !mill.signal.aborted) {
      // Renewed before the report is built, so that a change that comes while the consumer still
      // holds the report resolves this promise and the next wait passes at once. Renewed after the
      // yield, it would lose that change.
      changed = Promise.withResolvers();
      yield { type: 'snapshot', snapshot: carveraReport(mill) };
      await changed.promise;
      await new Promise<void>((resolve) => after(pause, resolve));
    }
  } finally {
    // Runs too when the consumer leaves its loop early, which ends the generator at the yield.
    for (const stop of stops) stop();
  }
}
