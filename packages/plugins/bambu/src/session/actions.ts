// The printer's controls: what each sends, and by what its effect shows.

import { isPlainRecord, type JsonValue } from '@zorlen/core';
import {
  checkMachineActionAtSend,
  type ActionConfirmation,
  type AdmittedAction,
  type MachineReceipt,
  type MachineRefusal,
} from '@zorlen/runtime/machines';
import type { z } from 'zod';
import {
  bambuAmsControl,
  bambuCalibrationRun,
  bambuGcodeLine,
  bambuLight,
  bambuLoad,
  bambuPrinterCalibration,
  bambuProfileDeletion,
  bambuProfileSave,
  bambuProfileSelection,
  bambuRunCommand,
  bambuSlotSetting,
  bambuTagReading,
  bambuUnload,
  type CommandMessage,
} from '../commands.ts';
import type { BambuTrayMaterial } from '../messages/materials.ts';
import {
  amsMain,
  externalSlot,
  hottestNozzle,
  materialPresets,
  presetOf,
  printerCalibrationOptions,
} from '../models/device-values.ts';
import type { filamentParameters } from '../models/manifest.ts';
import { bambuSlotLabel, bambuSlotOf } from '../models/material-units.ts';
import { capabilitiesOf } from './capabilities.ts';
import { activityIdOf, promptIdOf } from './filament-change.ts';
import type { BambuLedgerEntry } from './ledger.ts';
import type { BambuPrinter } from './printer.ts';
import { bambuReport, editingRefusal } from './report.ts';
import { isAtRest, isLive, mainOf, type BambuPrinterStatus } from './status.ts';

/**
 * `applyAction` tells a plan from a refusal by the `code` property alone, so a plan can't have a
 * field of that name.
 */
interface Plan {
  readonly message: CommandMessage;
  /** Whether the printer's status shows the effect. */
  readonly isShown?: (status: BambuPrinterStatus, entry: BambuLedgerEntry) => boolean;
  /** What the session keeps in mind from then on. */
  readonly remember?: () => void;
  /** Undoes `remember` when the printer refuses. */
  readonly forget?: () => void;
  /**
   * Goes back to the caller in the accepted receipt. For a change of filament it equals the id
   * that `beginChange` derives from the same operation, so receipt and activity can be matched.
   */
  readonly activityId?: string;
}

/**
 * Planners only look at the printer and build a message. What they want to change in the session
 * waits in `remember`, so a refusal leaves nothing behind.
 */
type Planner = (
  printer: BambuPrinter,
  action: AdmittedAction,
  sequence: string,
) => Plan | MachineRefusal;

/**
 * Takes an operation through replay, admission, planning, recording and sending, in that order.
 * Whatever is refused before `ledger.record` keeps no receipt, so the same operation is examined
 * afresh when it comes again; once recorded, a repeat is answered from the ledger.
 */
export async function applyAction(
  printer: BambuPrinter,
  action: AdmittedAction,
): Promise<MachineReceipt> {
  const { ledger, status } = printer;
  const { operationId, componentId, action: id, signal } = action;
  const known = ledger.get(operationId);
  // This has to come before the checks: a repeated load that has worked would otherwise be refused
  // because its slot “is loaded already”.
  if (known) return replay(printer, known);
  const refusal = admit(printer, action);
  if (refusal) return printer.rejected(refusal);
  // The last point at which an abort leaves nothing recorded or sent. There is no `await` between
  // here and the publishing of the message.
  signal.throwIfAborted();

  // The same form as the keys of `planners` and the comparison in `confirmsByObservation`, for
  // example `controller:run.pause`.
  const key = `${componentId}:${id}`;
  const sequence = ledger.sequenceFor(operationId);
  const planner = planners[key];
  const plan = planner
    ? planner(printer, action, sequence)
    : refuse('MACHINE_ACTION_UNDECLARED', `${key} is not declared.`);
  if ('code' in plan) return printer.rejected(plan);
  const { message, isShown } = plan;
  // Taken before the message goes out, because `hasNewTable` needs the old version to compare
  // with: if 4 is kept here, a later status with 5 shows the effect.
  const tableVersion = status?.calibrationVersion;
  // Recorded before sending, so a repeat that arrives while the first is still waiting for its
  // reply finds this entry and doesn't publish again.
  const entry = ledger.record(operationId, {
    kind: 'action',
    key,
    sequence,
    command: commandOf(message),
    sawActivity: false,
    ...(tableVersion !== undefined && { tableVersion }),
    ...(isShown && {
      // Reads `printer.status` at each call. The `status` taken at the top is the one from before
      // the command and couldn't show its effect.
      isShown: (own) => printer.status !== undefined && isShown(printer.status, own),
    }),
  });
  const receipt = await send(printer, { entry, plan, signal });
  // From now on `replay` returns this very receipt, whatever the printer's status says later.
  entry.receipt = receipt;
  // An unknown outcome keeps what was remembered, since the printer may have got the message and
  // be acting on it.
  if (receipt.status === 'rejected') plan.forget?.();
  // The pause plan has no `forget`, so its note is handled here, and for an unknown outcome as
  // well as for a refusal.
  if (key === 'controller:run.pause' && receipt.status !== 'accepted') printer.pauseRefused();
  printer.changes.emit();
  return receipt;
}

/**
 * Publishes the message and turns what comes back into a receipt. A failed publish or a missing
 * reply gives “unknown”, unless the status already shows the effect of an action confirmed by
 * observation. A reply of `fail` rejects the other actions, but for observed ones it is only
 * logged.
 */
async function send(
  printer: BambuPrinter,
  {
    entry,
    plan: { message, remember, activityId },
    signal,
  }: { readonly entry: BambuLedgerEntry; readonly plan: Plan; readonly signal: AbortSignal },
): Promise<MachineReceipt> {
  const { ledger, options } = printer;
  const { sequence, command, key } = entry;
  remember?.(); // the printer's first report may come before the message is known to be sent
  try {
    await options.link.publish(message);
  } catch {
    // Not a rejection: a publish that throws doesn't tell whether the printer got the message, and
    // a rejection would make `applyAction` undo what was remembered.
    return printer.unknown('publish-result-unknown');
  }
  // The comparison with `true` makes an action without `isShown` count as not settled.
  const isSettled = () => entry.isShown?.(entry) === true;
  const isObserved = confirmsByObservation(printer, key);
  // `isSettled` is handed over only for observed actions, where the status can stand in for a
  // reply. The others depend on the reply alone.
  const reply = await ledger.waitForReply({ sequence, signal, ...(isObserved && { isSettled }) });
  const accepted = printer.accepted(activityId === undefined ? {} : { activityId });
  if (!reply) return isObserved && isSettled() ? accepted : printer.unknown('no-reply');
  if (reply.unauthorized) return printer.unauthorizedReceipt();
  if (reply.result !== 'fail') return accepted;
  if (!isObserved) {
    const message = reply.reason ?? 'The printer refused the command.';
    return printer.rejected({ code: 'MACHINE_ACTION_PROVIDER_REJECTED', message });
  }
  // For an observed action the status has the last word, so `confirmAction` stays at “pending”
  // until the effect shows. The printer's reason survives in the log only, cut to 200 characters.
  const reason = (reply.reason ?? 'no reason').slice(0, 200);
  // A log that can't be written must not cost the caller the receipt, hence the swallowed error.
  await options.runtime
    .log({ level: 'warning', message: `${command} ${sequence} replied fail: ${reason}` })
    .catch(() => undefined);
  return accepted;
}

/**
 * The manifest decides this, not the plan: an action may have an `isShown` and still be judged by
 * its reply.
 */
const confirmsByObservation = (printer: BambuPrinter, key: string) =>
  printer.options.manifest.actions.some(
    ({ componentId, id, confirms }) => `${componentId}:${id}` === key && confirms === 'observation',
  );

/** The answer to an operation that comes again: nothing is sent twice. */
async function replay(printer: BambuPrinter, entry: BambuLedgerEntry): Promise<MachineReceipt> {
  if (entry.receipt) return entry.receipt;
  // Without a receipt the first sending is still under way, so only the status can tell whether it
  // has worked.
  return entry.isShown?.(entry) ? printer.accepted() : printer.unknown('no-reply');
}

export function confirmAction(
  { ledger }: BambuPrinter,
  operationId: string,
): ActionConfirmation | undefined {
  const entry = ledger.get(operationId);
  if (entry?.kind !== 'action') return undefined;
  // The receipt counts only for plans without `isShown`, such as homing. Where there is one, its
  // `false` stands and the action remains pending, even with an accepted receipt.
  const isDone = entry.isShown?.(entry) ?? entry.receipt?.status === 'accepted';
  return { status: isDone ? 'confirmed' : 'pending' };
}

/** Checks once more against what the printer said by now. */
function admit(printer: BambuPrinter, action: AdmittedAction): MachineRefusal | undefined {
  const { name, manifest } = printer.options;
  return checkMachineActionAtSend({
    name,
    capabilities: capabilitiesOf(printer),
    report: bambuReport(printer),
    observations: manifest.observations,
    componentId: action.componentId,
    action: action.action,
    kind: 'action',
    expectedRunId: action.expectedRunId,
    now: Date.parse(printer.now()),
  });
}

/**
 * A message holds its body under one outer key, as in `{ print: { command: … } }`, so the first
 * value is the body. The result goes into the ledger and the log.
 */
function commandOf(message: CommandMessage): string {
  const [body] = Object.values(message);
  return isPlainRecord(body) ? String(body['command']) : '';
}

const refuse = (code: MachineRefusal['code'], message: string): MachineRefusal => ({
  code,
  message,
});
const needs = (message: string) => refuse('MACHINE_ACTION_PRECONDITION_FAILED', message);

/** The host has checked them with the action's schema. */
const parametersOf = <Parameters>({ parameters }: { readonly parameters: JsonValue }) =>
  parameters as Parameters;

type SlotParameters = { readonly slot: { readonly unitId: string; readonly slotId: string } };
type FilamentParameters<Name extends keyof typeof filamentParameters> = z.infer<
  (typeof filamentParameters)[Name]
>;

/**
 * Gives the tray or a ready refusal, which callers tell apart with `'code' in tray`. Before the
 * first status no tray is known, so the refusal is the same as for a slot that doesn't exist.
 */
function trayOf(
  { status }: BambuPrinter,
  parameters: JsonValue,
): (BambuTrayMaterial & { readonly label: string }) | MachineRefusal {
  const slot = bambuSlotOf((parameters as SlotParameters).slot);
  const tray = slot === undefined ? undefined : status?.materials.get(slot);
  return tray
    ? { ...tray, label: capitalized(bambuSlotLabel(tray.slot)) }
    : refuse('MACHINE_ACTION_PARAMETERS_INVALID', 'The printer has no such slot.');
}

const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
/**
 * Rounds to whole degrees: 190 and 230 give 210.
 */
const middleOf = ([minimum, maximum]: readonly [number, number]) =>
  Math.round((minimum + maximum) / 2);

/**
 * Each bound that is 0 is replaced on its own: with 0 and 230 from the tray and a preset that
 * starts at 190, the middle is (190 + 230) / 2 = 210. An unknown material borrows the range of the
 * first preset, so that list must not be empty.
 */
function nozzleTemperatureOf(tray: BambuTrayMaterial): number {
  const { nozzleMinimum, nozzleMaximum, materialId } = tray;
  const range = presetOf(materialId)?.nozzle ?? materialPresets[0]!.nozzle;
  // A spool that nobody has described fully has 0 there.
  const temperature = middleOf([nozzleMinimum || range[0], nozzleMaximum || range[1]]);
  // The middle of a hot material's range may lie above what the nozzle is allowed, so it is capped
  // last.
  return Math.min(temperature, hottestNozzle);
}

const planners: Readonly<Record<string, Planner>> = {
  'controller:run.pause': (printer, { requestedBy }, sequence) => ({
    message: bambuRunCommand(sequence, 'pause'),
    isShown: ({ gcodeState }) => gcodeState === 'PAUSE',
    remember() {
      // Only an agent's pause is noted. `remember` runs before publishing, so the first report of
      // the pause finds the note in place.
      if (requestedBy.kind === 'agent') printer.pausedByAgent();
    },
  }),

  'controller:run.resume': (_printer, _action, sequence) => ({
    message: bambuRunCommand(sequence, 'resume'),
    isShown: (status) => isLive(status) && status.gcodeState !== 'PAUSE',
  }),

  'controller:run.cancel': (_printer, _action, sequence) => ({
    message: bambuRunCommand(sequence, 'stop'),
    isShown: isAtRest,
  }),

  'controller:calibration.run': (printer, { operationId }, sequence) => ({
    message: bambuPrinterCalibration(sequence, printerCalibrationOptions[printer.options.model]),
    ...calibration(printer, 'printer', operationId),
  }),

  'motion:motion.home': (_printer, _action, sequence) => ({
    message: bambuGcodeLine(sequence, 'G28'),
  }),

  'light:switch.set': (_printer, action, sequence) => {
    const { on } = parametersOf<{ readonly on: boolean }>(action);
    return {
      message: bambuLight(sequence, on),
      isShown: ({ light }) => light === (on ? 'on' : 'off'),
    };
  },

  'part-fan:level.set': fan(1, 'partFan'),
  'auxiliary-fan:level.set': fan(2, 'auxiliaryFan'),
  'chamber-fan:level.set': fan(3, 'chamberFan'),

  'filament:material.load'(printer, { operationId, parameters }, sequence) {
    const tray = trayOf(printer, parameters);
    if ('code' in tray) return tray;
    const { slot, state, label } = tray;
    // The external slot is exempt because its filament is pushed in by hand during the change, so
    // an empty state there is no obstacle.
    if (slot !== externalSlot && state === 'empty') return needs(`${label} is empty.`);
    if (printer.status?.currentMaterialSlot === slot) return needs(`${label} is loaded already.`);
    return {
      message: bambuLoad(sequence, {
        slot,
        currentTemperature: Math.round(printer.status?.nozzle ?? 0),
        targetTemperature: nozzleTemperatureOf(tray),
        form: printer.options.form,
      }),
      ...changing(printer, operationId, slot),
    };
  },

  'filament:material.unload'(printer, { operationId }, sequence) {
    // Compared with `undefined` because 0 is a slot like the others; a test for truth would take
    // it for “nothing loaded”.
    if (printer.status?.currentMaterialSlot === undefined) return needs('No filament is loaded.');
    return { message: bambuUnload(sequence), ...changing(printer, operationId, undefined) };
  },

  'filament:interaction.respond'(printer, action, sequence) {
    const { promptId, answer } = parametersOf<{ promptId: string; answer: string }>(action);
    const { change } = printer;
    // The id ends in the count of questions, so an answer to `…:1` is refused once the same change
    // has come to `…:2`.
    const isOpen = change?.promptStep !== undefined && promptIdOf(change) === promptId;
    if (!isOpen || !['done', 'retry'].includes(answer)) {
      return refuse('MACHINE_ACTION_PROMPT_STALE', 'This question is not asked any more.');
    }
    // The person's “retry” is the printer's `resume`; “done” goes out under its own name.
    return {
      message: bambuAmsControl(sequence, answer === 'retry' ? 'resume' : 'done'),
      remember: () => printer.questionAnswered(),
    };
  },

  'filament:bambu.filament.abort': (_printer, _action, sequence) => ({
    message: bambuAmsControl(sequence, 'abort'),
    isShown: (status) => mainOf(status) !== amsMain.change,
  }),

  'filament:material.set'(printer, action, sequence) {
    const tray = trayOf(printer, action.parameters);
    if ('code' in tray) return tray;
    const refusal = editingRefusal(printer, tray);
    if (refusal !== undefined) return needs(refusal);
    const { material, color } = parametersOf<FilamentParameters<'set'>>(action);
    // The `!` relies on the action's schema, which must offer only materials that have a preset.
    const preset = materialPresets.find(({ type }) => type === material)!;
    const { slot } = tray;
    return {
      message: bambuSlotSetting(sequence, { slot, preset, color, form: printer.options.form }),
      isShown: ({ materials }) => {
        const now = materials.get(slot);
        // The tray's colour may carry an opacity after its six digits. Cut to seven characters,
        // `#FF6A13FF` becomes `#FF6A13` and matches a requested `#ff6a13` in capitals.
        return now?.materialId === material && now.color?.slice(0, 7) === color.toUpperCase();
      },
    };
  },

  'filament:bambu.ams.read-tag'(printer, { parameters }, sequence) {
    const tray = trayOf(printer, parameters);
    if ('code' in tray) return tray;
    return tray.slot === externalSlot
      ? needs('Nothing reads the tag of an external spool.')
      : { message: bambuTagReading(sequence, tray.slot) };
  },

  'filament:material.calibration.run'(printer, action, sequence) {
    const tray = trayOf(printer, action.parameters);
    if ('code' in tray) return tray;
    const { method } = parametersOf<FilamentParameters<'measure'>>(action);
    const preset = presetOf(tray.materialId);
    // Bed temperature, flow ratio and maximum speed all come from the preset, so a tray without a
    // known material can't be measured.
    if (!preset) return needs(`Say first what is in ${tray.label}.`);
    const filament = {
      slot: tray.slot,
      bedTemperature: preset.bed,
      filamentId: tray.profileId ?? preset.profileId,
      settingId: tray.settingId ?? '',
      nozzleTemperature: nozzleTemperatureOf(tray),
      flowRatio: preset.flowRatio,
      maximumVolumetricSpeed: preset.maximumVolumetricSpeed,
    };
    const { form } = printer.options;
    return {
      message: bambuCalibrationRun(sequence, {
        method,
        nozzleDiameter: printer.nozzleDiameter,
        form,
        filaments: [filament],
      }),
      ...calibration(printer, method, action.operationId),
    };
  },

  'filament:material.calibration.save'(printer, action, sequence) {
    const tray = trayOf(printer, action.parameters);
    if ('code' in tray) return tray;
    const { name } = parametersOf<FilamentParameters<'save'>>(action);
    const measured = printer.calibration?.results?.find(({ slot }) => slot === tray.slot);
    // A result for the slot may lack this value. The test is for `undefined`, so a measured 0 can
    // be saved.
    if (measured?.pressureAdvance === undefined) {
      return needs(`Measure the pressure advance of ${tray.label} first.`);
    }
    // `pressureAdvance` is named again after the spread because the check above narrows the single
    // property, not the spread object. Only the made-up name is cut to 64 characters here.
    return {
      message: bambuProfileSave(sequence, {
        ...measured,
        pressureAdvance: measured.pressureAdvance,
        name: name ?? `${tray.brand ?? tray.materialId ?? 'Filament'} ${tray.label}`.slice(0, 64),
        nozzleDiameter: printer.nozzleDiameter,
        form: printer.options.form,
      }),
      isShown: hasNewTable,
    };
  },

  'filament:material.calibration.select'(printer, action, sequence) {
    const tray = trayOf(printer, action.parameters);
    if ('code' in tray) return tray;
    const { profile: index } = parametersOf<FilamentParameters<'select'>>(action);
    const row = printer.table.rows.find((one) => one.index === index);
    // A negative index needs no row: it stands for “no profile”, which is also how the check of
    // the effect reads a tray without an index.
    if (index >= 0 && !row) return needs(`The printer has no profile ${index}.`);
    const { slot, profileId = '' } = tray;
    return {
      message: bambuProfileSelection(sequence, {
        slot,
        index,
        filamentId: row?.filamentId ?? profileId,
        nozzleDiameter: printer.nozzleDiameter,
        form: printer.options.form,
      }),
      // A tray that reports no index counts as -1, so selecting -1 is confirmed once the index is
      // gone.
      isShown: ({ materials }) => (materials.get(slot)?.calibrationIndex ?? -1) === index,
    };
  },

  'filament:material.calibration.delete'(printer, action, sequence) {
    const { profile: index } = parametersOf<FilamentParameters<'delete'>>(action);
    const row = printer.table.rows.find((one) => one.index === index);
    // Unlike selecting, deleting needs an existing row for every index, because the message takes
    // its filament id from there.
    if (!row) return needs(`The printer has no profile ${index}.`);
    const { filamentId } = row;
    const { nozzleDiameter } = printer;
    return {
      message: bambuProfileDeletion(sequence, { index, filamentId, nozzleDiameter }),
      isShown: hasNewTable,
    };
  },
};

/**
 * `& {}` takes `undefined` out of the optional field's type, so this can be called and assigned as
 * a plain function.
 */
const hasNewTable: Plan['isShown'] & {} = ({ calibrationVersion }, { tableVersion }) =>
  calibrationVersion !== tableVersion;

/** Fans have sixteen steps. */
const FAN_TOLERANCE = 1 / 15;

/**
 * Has to stay a function declaration: `planners` calls it while the module loads, before this
 * point is reached. `FAN_TOLERANCE` is read only when a status is checked, by which time it is
 * set.
 */
function fan(number: number, field: 'partFan' | 'auxiliaryFan' | 'chamberFan'): Planner {
  return (_printer, action, sequence) => {
    const { ratio } = parametersOf<{ readonly ratio: number }>(action);
    // The ratio from 0 to 1 becomes 0 to 255: half speed on fan 1 is 127.5, rounded to `M106 P1
    // S128`.
    return {
      message: bambuGcodeLine(sequence, `M106 P${number} S${Math.round(ratio * 255)}`),
      // Half speed comes back as 7/15 or 8/15, both about 0.03 away and so within one step. A fan
      // that isn't reported doesn't count as set.
      isShown: ({ [field]: now }) => now !== undefined && Math.abs(now - ratio) <= FAN_TOLERANCE,
    };
  };
}

/** A change of filament takes minutes; that it has begun is its effect. */
function changing(printer: BambuPrinter, operationId: string, slot: number | undefined) {
  return {
    activityId: activityIdOf(operationId),
    // The status is ignored. `applyAction` records `sawActivity` as false, and the effect shows
    // once the entry has been marked.
    isShown: (_status: BambuPrinterStatus, { sawActivity }: BambuLedgerEntry) => sawActivity,
    // Noted before publishing, so that `beginChange` can give the change this operation's id and
    // slot. A slot of `undefined` asks for unloading.
    remember: () => printer.changeRequested(operationId, slot),
    forget: () => printer.changeRefused(),
  };
}

/**
 * The part of a plan that the printer's own calibration and the filament measurements share. As
 * with a change of filament, having begun is the effect, and a refusal takes back what `remember`
 * began.
 */
function calibration(
  printer: BambuPrinter,
  method: Parameters<BambuPrinter['beginCalibration']>[0],
  operationId: string,
) {
  return {
    activityId: activityIdOf(operationId),
    isShown: (_status: BambuPrinterStatus, { sawActivity }: BambuLedgerEntry) => sawActivity,
    remember: () => printer.beginCalibration(method, operationId),
    forget: () => printer.calibrationRefused(),
  };
}
