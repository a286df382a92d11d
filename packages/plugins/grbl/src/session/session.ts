/*
 * Opens a connection to a Grbl controller and wraps it as the session that the runtime drives.
 * Preparing, starting, jogging and stopping are handed to procedures that share this one
 * controller, and its receipts are looked up by operation id. Watching is a loop that sleeps until
 * the controller tells of a change and then reports at a limited pace.
 */
import { after, onAbort } from '@zorlen/core';
import type {
  MachineObservation,
  MachineReceipt,
  MachineSession,
  MachineSnapshot,
} from '@zorlen/runtime/machines';
import { beginJog } from '../procedures/jog.ts';
import { grblObservation, grblReport } from '../report.ts';
import { prepareJob } from '../run/prepare.ts';
import { startJob } from '../run/start.ts';
import { applyAction, stop, type ActionHandler } from './actions.ts';
import { GrblController, type GrblControllerOptions } from '../controller/controller.ts';
import { descriptorOf } from '../controller/descriptor.ts';

export interface GrblSessionOptions extends GrblControllerOptions {
  /** Controls that only this type of machine has, as "component:action". */
  readonly ownActions?: Readonly<Record<string, ActionHandler>>;
}

const REPORT_PAUSE = 100; // milliseconds; a program's lines are answered far more often than people look

export async function openGrblSession(options: GrblSessionOptions): Promise<MachineSession> {
  const controller = new GrblController(options);
  // The session is built only after this has settled, so a failed opening rejects and nobody gets
  // a half-open session.
  await controller.open();
  return sessionOf(controller, options.ownActions);
}

function sessionOf(
  controller: GrblController,
  ownActions: GrblSessionOptions['ownActions'],
): MachineSession {
  const { receipts } = controller;
  return {
    async getDescriptor() {
      return descriptorOf(controller);
    },
    observe: ({ signal }) => observe(controller, signal),
    actions: {
      type: 'supported',
      apply: (action) => applyAction(controller, action, ownActions),
      confirm: ({ operationId }) => receipts.confirm(operationId),
    },
    holds: { type: 'supported', begin: (hold) => beginJog(controller, hold) },
    jobs: {
      type: 'supported',
      delivery: 'streamed',
      prepare: (job) => prepareJob(controller, job),
      start: (start) => receipts.once(start.operationId, () => startJob(controller, start)),
    },
    stillCapture: { type: 'unsupported' },
    stop: ({ operationId }) => receipts.once(operationId, () => stop(controller)),
    // A receipt whose status is still unknown gets one more look through confirm; if that says
    // confirmed, the operation counts as accepted. Otherwise the stored receipt goes back as it
    // stands.
    async reconcile({ operationId }): Promise<MachineReceipt> {
      const known = receipts.get(operationId);
      if (!known) return controller.unknown('This connection doesn’t know the operation.');
      const isShown =
        known.status === 'unknown' && receipts.confirm(operationId)?.status === 'confirmed';
      return isShown ? controller.accepted() : known;
    },
    close: () => controller.close(),
  };
}

async function* observe(
  controller: GrblController,
  signal: AbortSignal,
): AsyncGenerator<MachineObservation> {
  let last: MachineSnapshot | undefined;
  let changed = Promise.withResolvers<void>();
  const wake = () => changed.resolve();
  const unsubscribe = controller.changes.subscribe(wake);
  const forgetSignal = onAbort(signal, wake);
  try {
    while (!signal.aborted) {
      // The fresh promise has to be in place before the state is read. A change that comes during
      // the yield then resolves this one, and the wait below ends at once instead of missing it.
      changed = Promise.withResolvers();
      const reported = performance.now();
      const report = grblReport(controller);
      const observation = grblObservation(last, report);
      last = report;
      if (observation) yield observation;
      // Checked after the yield, so that the lost connection can still be reported before the
      // sequence ends.
      if (!controller.isConnected) return;
      await changed.promise;
      // If 30 ms have gone by since the report was begun, 70 are left to wait. A change during the
      // pause needs no wake, because the next turn reads the state anew.
      const pause = reported + REPORT_PAUSE - performance.now();
      if (pause > 0) await new Promise<void>((resolve) => after(pause, resolve));
    }
  } finally {
    unsubscribe();
    forgetSignal();
  }
}
