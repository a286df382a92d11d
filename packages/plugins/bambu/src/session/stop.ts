/*
 * Sends a stop to a printer and turns what comes back into one receipt, kept in the ledger under
 * the operation's id. The status before sending decides whether a second command, an abort of the
 * filament change, goes along and how the reply is waited for. Afterwards the printer's own state
 * and the recorded reply are weighed in a fixed order, and whatever stays unclear is reported as
 * unknown.
 */
import type { MachineReceipt, MachineSession } from '@zorlen/runtime/machines';
import { bambuAmsControl, bambuRunCommand } from '../commands.ts';
import { amsMain } from '../models/device-values.ts';
import type { BambuPrinter } from './printer.ts';
import { isFilamentBusy, isLive, mainOf } from './status.ts';

type StopInput = Parameters<MachineSession['stop']>[0];

/** Ends a print, and a change of filament that goes on beside none. */
export async function stopPrinter(
  printer: BambuPrinter,
  { operationId, signal }: StopInput,
): Promise<MachineReceipt> {
  const { ledger, status } = printer;
  const known = ledger.get(operationId);
  // A repeated call with the same id gets the first receipt back, and nothing is published again.
  if (known?.kind === 'stop' && known.receipt) return known.receipt;
  const sequence = ledger.sequenceFor(operationId);
  const entry = ledger.record(operationId, {
    kind: 'stop',
    key: 'stop',
    sequence,
    command: 'stop',
    sawActivity: false,
  });
  // Read before anything is sent. Without a status this is false, so a plain stop goes out and no
  // abort.
  const isProcedure = status !== undefined && !isLive(status) && isFilamentBusy(status);
  const isChange = isProcedure && mainOf(status) === amsMain.change;
  entry.receipt = await send(printer, {
    sequence,
    signal,
    isProcedure,
    ...(isChange && { abort: ledger.sequenceFor(`${operationId}:abort`) }),
  });
  return entry.receipt;
}

interface Sending {
  readonly sequence: string;
  readonly signal: AbortSignal;
  readonly isProcedure: boolean;
  /** The number of the command that ends a change of filament. */
  readonly abort?: string;
}

async function send(
  printer: BambuPrinter,
  { sequence, signal, isProcedure, abort }: Sending,
): Promise<MachineReceipt> {
  const { ledger, options } = printer;
  try {
    // Both go out together. If either publish fails the other may still have arrived, so the
    // outcome is unknown and not a refusal.
    await Promise.all([
      options.link.publish(bambuRunCommand(sequence, 'stop')),
      ...(abort === undefined ? [] : [options.link.publish(bambuAmsControl(abort, 'abort'))]),
    ]);
  } catch {
    return printer.unknown('publish-result-unknown');
  }
  // While filament moves, the printer says yes to a stop before anything has stopped.
  await ledger.waitForReply({
    signal,
    isSettled: () => printer.hasStopped,
    ...(!isProcedure && { sequence }),
  });
  // The order matters: a printer seen to have stopped counts as accepted even if its reply said
  // fail or never came, while filament that still moves makes even a success unknown.
  const reply = ledger.replyTo(sequence);
  if (reply?.unauthorized) return printer.unauthorizedReceipt();
  if (printer.hasStopped) return printer.accepted();
  if (printer.status && isFilamentBusy(printer.status)) return lost(printer);
  if (reply?.result === 'success') return printer.accepted();
  // Only an explicit fail is a refusal. A missing reply, or one with another result, may hide a
  // stop that was carried out.
  if (reply?.result !== 'fail') return lost(printer);
  const message = reply.reason ?? 'The printer refused to stop.';
  return printer.rejected({ code: 'MACHINE_ACTION_PROVIDER_REJECTED', message });
}

const lost = (printer: BambuPrinter) => printer.unknown('reply-lost-after-possible-acceptance');
