/*
 * Opens a session on a printer's link and binds its operations to one shared printer object.
 * Opening asks for everything, waits for the greeting and checks the model before a session is
 * handed out; a failure there closes the link. Afterwards actions, jobs and stops all work on that
 * object, and observers are woken by its changes. Closing, by call or by the signal, ends the link
 * first and then marks the printer as lost.
 */
import { after, CodedError, onAbort } from '@zorlen/core';
import type {
  MachineObservation,
  MachineReceipt,
  MachineSession,
  MachineStillFacet,
} from '@zorlen/runtime/machines';
import { isSerialOf } from '../models/device-values.ts';
import { manifestFacts } from '../models/facts.ts';
import { applyAction, confirmAction } from './actions.ts';
import { capabilitiesOf } from './capabilities.ts';
import { completeConfiguration, prepareJob, startedRunId, startJob, transferJob } from './jobs.ts';
import { BambuPrinter, type BambuPrinterOptions } from './printer.ts';
import { bambuReport, createReporter } from './report.ts';
import { stopPrinter } from './stop.ts';

export interface BambuSessionOptions extends BambuPrinterOptions {
  readonly stillCapture: MachineStillFacet;
  readonly signal: AbortSignal;
}

/**
 * The longest wait for the greeting, counted from before the questions are sent.
 */
const GREETING_MILLISECONDS = 15_000;

/** Opens the session of a printer that can be reached. Closes the link when it can't be used. */
export async function openBambuSession(options: BambuSessionOptions): Promise<MachineSession> {
  const printer = new BambuPrinter(options);
  try {
    await untilGreeted(printer, options.signal);
  } catch (error) {
    // No session exists yet that a caller could close, so the link has to be closed here before
    // the error goes on.
    await options.link.close();
    throw error;
  }
  return sessionOf(printer, options);
}

/** The printer has to say who it is, and how it is. */
async function untilGreeted(printer: BambuPrinter, signal: AbortSignal): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  // A lost connection ends the wait as well, as no further reply can come.
  const isGreeted = () => (printer.version && printer.status) || !printer.isConnected;
  // Listening starts before the questions are sent, so that a quick reply isn't missed.
  const stops = [
    printer.changes.subscribe(() => isGreeted() && resolve()),
    onAbort(signal, () => resolve()),
    after(GREETING_MILLISECONDS, resolve),
  ];
  try {
    await printer.askForEverything();
    // The replies may have come in while the questions were still being sent; then there is
    // nothing left to wait for.
    if (!isGreeted()) await promise;
  } finally {
    for (const stop of stops) stop();
  }
  // Abort, timeout and lost connection all merely end the wait, so what happened is sorted out
  // from here on, the abort first.
  signal.throwIfAborted();
  const { version, options } = printer;
  if (!version) throw new Error('MACHINE_REPLY_TIMEOUT');
  // A version may come without a known model; then only the serial number below can tell. Here the
  // error names the model that was found.
  if (version.model && version.model !== options.model) {
    const { displayName } = manifestFacts[version.model].identity;
    throw new CodedError('BAMBU_MODEL_MISMATCH', `This printer is an ${displayName}.`);
  }
  // Which model it really is isn't known here, so the error names the chosen one.
  if (!isSerialOf(options.model, version.serial)) {
    const { displayName } = manifestFacts[options.model].identity;
    throw new CodedError('BAMBU_MODEL_MISMATCH', `This printer is no ${displayName}.`);
  }
}

function sessionOf(
  printer: BambuPrinter,
  { stillCapture, signal }: BambuSessionOptions,
): MachineSession {
  const { ledger, options } = printer;
  const close = async (): Promise<void> => {
    // Letting go of the signal first keeps a later abort from closing the session again.
    forgetSignal();
    await options.link.close();
    printer.lost();
  };
  const forgetSignal = onAbort(signal, () => void close().catch(() => undefined));
  return {
    async getDescriptor() {
      const { vendor, displayName: model } = options.manifest.identity;
      // The version is there: opening fails without one.
      const { serial: id, firmware } = printer.version!;
      return {
        id,
        name: options.name,
        vendor,
        model,
        firmware,
        capabilities: capabilitiesOf(printer),
      };
    },
    observe: (input) => observe(printer, input.signal),
    actions: {
      type: 'supported',
      apply: (action) => applyAction(printer, action),
      confirm: ({ operationId }) => confirmAction(printer, operationId),
    },
    holds: { type: 'unsupported' },
    jobs: {
      type: 'supported',
      delivery: 'stored',
      completeConfiguration: (job) => completeConfiguration(printer, job),
      prepare: (job) => prepareJob(printer, job),
      transfer: (transfer) => transferJob(printer, transfer),
      start: (start) => startJob(printer, start),
    },
    stillCapture,
    stop: (input) => stopPrinter(printer, input),
    async reconcile({ operationId, kind, transferId }): Promise<MachineReceipt> {
      // A receipt bears the time of the last status it rests on, or the present if there has been
      // none.
      const { statusAt: observedAt = printer.now() } = printer;
      // What the printer itself shows comes before the ledger: a run that can be matched to this
      // start proves it, even when no receipt was kept.
      const runId = kind === 'start' && startedRunId(printer, operationId, transferId);
      if (runId) return { status: 'accepted', runId, observedAt };
      if (kind === 'stop' && printer.hasStopped) return { status: 'accepted', observedAt };
      const entry = ledger.get(operationId);
      // An id recorded for another kind of operation doesn't count. Without a receipt the answer
      // is unknown, not refused, since the command may still have arrived.
      return entry?.kind === kind && entry.receipt
        ? entry.receipt
        : printer.unknown('no-correlated-provider-reply');
    },
    close,
  };
}

/** One report for each status that came in since the last one. */
async function* observe(
  printer: BambuPrinter,
  signal: AbortSignal,
): AsyncGenerator<MachineObservation> {
  const observationOf = createReporter();
  let changed = Promise.withResolvers<void>();
  const wake = () => changed.resolve();
  const stops = [printer.changes.subscribe(wake), onAbort(signal, wake)];
  try {
    while (!signal.aborted) {
      // The promise is renewed before the report is handed out. A change that comes while the
      // consumer is still busy resolves the new one, so the next wait ends at once; renewed after
      // the yield, that change would be lost.
      changed = Promise.withResolvers();
      yield observationOf(bambuReport(printer));
      // Checked only after the yield, so that the report of the lost connection still gets out
      // before the observation ends.
      if (!printer.isConnected) return;
      await changed.promise;
    }
  } finally {
    // Also runs when the consumer leaves its loop early, so no subscription stays behind.
    for (const stop of stops) stop();
  }
}
