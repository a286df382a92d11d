// Programs on their way to the printer: what they need, whether they fit, storing and starting them.

import { isPlainRecord, messageOf, type JsonObject, type JsonValue } from '@zorlen/core';
import { bambuPlates, matchesPrinterModel } from '@zorlen/bambu-studio-plugin/choices';
import type {
  JobInput,
  JobPreparation,
  JobStart,
  MachineAlert,
  MachineArtifactReference,
  MachineCheck,
  MachineReceipt,
} from '@zorlen/runtime/machines';
import { bambuProgramStart } from '../commands.ts';
import { readEstimates, type PreparedBambuArtifact, type SlicedFilament } from '../job-facts.ts';
import { developerModeRemedy } from '../messages/alerts.ts';
import { BambuProtocolError } from '../messages/error.ts';
import { diameter } from '../messages/quantity.ts';
import {
  developerModeCode,
  externalSlot,
  plateWords,
  sliceNames,
  type BambuModel,
} from '../models/device-values.ts';
import { manifestFacts } from '../models/facts.ts';
import { bambuSubmissionSchema, type BambuSubmission } from '../models/manifest.ts';
import { bambuSlotLabel } from '../models/material-units.ts';
import { bambuWireId } from './ledger.ts';
import { developerModeMessage, type BambuPrinter } from './printer.ts';
import { isFilamentBusy, isLive, isStopped, runIdOf, type BambuPrinterStatus } from './status.ts';
import { isSameMaterial, nearestTrays, sameDiameter } from './trays.ts';

const programSuffix = '.gcode.3mf';
const remoteNamePattern = /^qiv-[a-z0-9-]{1,80}\.gcode\.3mf$/;

async function readProgram(
  { options }: BambuPrinter,
  artifact: MachineArtifactReference,
  signal: AbortSignal,
): Promise<PreparedBambuArtifact> {
  try {
    return await options.readArtifact(artifact, signal);
  } catch (error) {
    throw new BambuProtocolError(
      'MACHINE_JOB_ARTIFACT_INVALID',
      'The artifact failed bounded verification.',
      { cause: error },
    );
  }
}

/** Adds what follows from the program. What callers say to expect of it is left out. */
export async function completeConfiguration(
  printer: BambuPrinter,
  { artifact, configuration, signal }: JobInput,
): Promise<JsonObject> {
  signal.throwIfAborted();
  const given = isPlainRecord(configuration) ? (configuration as JsonObject) : {};
  const { slice } = await readProgram(printer, artifact, signal);
  const { filaments, printerModel, nozzleDiameter, bedType } = slice;
  const trays = printer.status?.materials.values().toArray() ?? [];
  const chosen = given['amsMapping'];
  // A list without entries is what a form gives when nobody has chosen.
  const isChosen = Array.isArray(chosen) && (chosen.length > 0 || filaments.length === 0);
  const amsMapping = isChosen
    ? chosen.map((slot: JsonValue) => (typeof slot === 'number' ? slot : -1))
    : nearestTrays(filaments, trays);
  const { model } = printer.options;
  const filamentDiameter = filaments.find(({ used }) => used)?.diameter;
  const plate = plateIdOf(bedType);
  return {
    bedLeveling: true,
    flowCalibration: true,
    timelapse: false,
    ...Object.fromEntries(Object.entries(given).filter(([name]) => !name.startsWith('expected'))),
    amsMapping,
    ...(isForModel(printerModel, model) && { expectedModel: model }),
    ...(nozzleDiameter !== undefined && { expectedNozzleDiameter: nozzleDiameter }),
    ...(filamentDiameter !== undefined && { expectedFilamentDiameter: filamentDiameter }),
    ...(plate !== undefined && { expectedBedType: plate }),
    expectedMaterials: filaments.flatMap(({ type: materialId, used }, place) => {
      const slot = amsMapping[place] ?? -1;
      return used && slot >= 0 ? [{ slot, materialId }] : [];
    }),
  };
}

/** Slicers name a plate in their settings, and the built-in one by its id. */
function plateIdOf(bedType: string | undefined): string | undefined {
  const wanted = bedType?.toLowerCase();
  return bambuPlates.find(({ id, name }) => id === wanted || name.toLowerCase() === wanted)?.id;
}

export async function prepareJob(printer: BambuPrinter, job: JobInput): Promise<JobPreparation> {
  const program = await readProgram(printer, job.artifact, job.signal);
  const { data } = bambuSubmissionSchema.safeParse(await completeConfiguration(printer, job));
  if (!data) {
    return {
      status: 'refused',
      code: 'MACHINE_PREPARATION_FAILED',
      message: 'Some values of the job are not valid.',
      observedAt: printer.now(),
    };
  }
  const checks = [
    ...printerChecks(printer),
    modelCheck(printer, program),
    nozzleCheck(printer, program.slice.nozzleDiameter),
    ...filamentChecks(printer, program, data),
    ...plateChecks(data),
  ];
  const { slice, producer, plate, memberMd5, parser } = program;
  const { seconds, layers } = readEstimates(plate);
  const name = job.artifact.path.split('/').at(-1)!;
  return {
    status: checks.some(({ state }) => state === 'blocked') ? 'blocked' : 'ready',
    program: {
      name,
      facts: {
        process: 'fff',
        ...(slice.printerModel && { printerModel: slice.printerModel }),
        ...(slice.nozzleDiameter !== undefined && { nozzleDiameter: slice.nozzleDiameter }),
        ...(slice.bedType && { bedType: slice.bedType }),
        ...(layers !== undefined && { layers }),
        ...(producer && { slicer: producer.name }),
        filaments: wordsOfFilaments(slice.filaments, data.amsMapping),
      },
      ...(seconds !== undefined && { estimatedDuration: seconds * 1000 }),
    },
    checks,
    setup: setupOf(printer, data),
    remoteName: remoteNameOf(name, program.digest),
    parser,
    providerData: { memberMd5 },
    observedAt: printer.now(),
  };
}

/** "PLA from A2, PETG from A3": what a person compares with the spools. */
const wordsOfFilaments = (filaments: readonly SlicedFilament[], amsMapping: readonly number[]) =>
  filaments
    .flatMap(({ type, used }, place) => {
      const slot = amsMapping[place] ?? -1;
      return used ? [slot < 0 ? type : `${type} from ${bambuSlotLabel(slot)}`] : [];
    })
    .join(', ');

/** What has to be the same when the program starts. */
function setupOf({ status, version }: BambuPrinter, { amsMapping }: BambuSubmission): JsonObject {
  const slots = [...new Set(amsMapping)].filter((slot) => slot >= 0);
  return {
    firmware: version?.firmware ?? null,
    nozzleDiameter: status?.nozzleDiameter ?? null,
    filaments: slots.map((slot) => {
      const { materialId = null, color = null } = status?.materials.get(slot) ?? {};
      return { slot, materialId, color };
    }),
  };
}

/** "Cable clip v2.gcode.3mf" as "qiv-cable-clip-v2-1a2b3c4d.gcode.3mf": the printer shows it to people. */
function remoteNameOf(name: string, digest: string): string {
  const words = name
    .slice(0, name.toLowerCase().endsWith(programSuffix) ? -programSuffix.length : undefined)
    .normalize('NFKD')
    .toLowerCase()
    .replaceAll(/\p{M}/gu, '')
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '')
    .slice(0, 48);
  return `qiv-${words || 'print'}-${digest.slice(-8)}${programSuffix}`;
}

type CheckState = Pick<MachineCheck, 'state' | 'detail' | 'remedy'>;
const check = (id: string, label: string, state: CheckState): MachineCheck => ({
  id,
  label,
  source: 'observed',
  ...state,
});
const passed = { state: 'passed' } as const;
const blocked = (detail: string): CheckState => ({ state: 'blocked', detail });

function printerChecks(printer: BambuPrinter): MachineCheck[] {
  const { status, isDeveloperModeOff } = printer;
  return [
    check('idle', 'The printer is free', idleState(status)),
    check(
      'developer-mode',
      'The printer takes commands from Qiv',
      isDeveloperModeOff
        ? { ...blocked(developerModeMessage), remedy: developerModeRemedy }
        : passed,
    ),
    ...alertChecks(status?.alerts ?? []),
  ];
}

function idleState(status: BambuPrinterStatus | undefined): CheckState {
  if (!status) return blocked('The printer has not reported yet.');
  if (isStopped(status)) return passed;
  const isBusy = isLive(status) || isFilamentBusy(status);
  return blocked(
    isBusy ? 'Wait until it has finished.' : 'It doesn’t say what it does. Look at its screen.',
  );
}

/** Some alerts stay until somebody refills a slot that the program doesn't need, so only the gravest forbid a start. */
const alertChecks = (alerts: readonly MachineAlert[]) =>
  alerts
    .filter(({ code, blocks }) => blocks !== 'nothing' && code !== developerModeCode)
    .map(({ code, blocks, message }) =>
      check(`alert-${code}`, 'The printer reports a problem', {
        state: blocks === 'everything' ? 'blocked' : 'attention',
        detail: message,
      }),
    );

/** Bambu Studio names the printer in full, and the built-in slicer as the printer is shown. */
function isForModel(printerModel: string | undefined, model: BambuModel): boolean {
  return printerModel !== undefined && matchesPrinterModel(printerModel, sliceNames[model]);
}

/** A program for a larger printer would drive the nozzle against the frame. */
function modelCheck({ options }: BambuPrinter, { slice }: PreparedBambuArtifact): MachineCheck {
  const { identity, travel } = manifestFacts[options.model];
  const label = `The program is for the ${identity.displayName}`;
  const { printerModel, reach = 0 } = slice;
  if (printerModel === undefined && reach > travel) {
    return check('model', label, blocked('It prints beyond the plate. Slice it for this printer.'));
  }
  if (printerModel === undefined) {
    const detail = 'The program doesn’t say which printer it is for.';
    return check('model', label, { state: 'attention', detail });
  }
  const isRight = isForModel(printerModel, options.model);
  return check(
    'model',
    label,
    isRight ? passed : blocked(`It is for the ${printerModel}. Slice it again for this printer.`),
  );
}

function nozzleCheck({ status }: BambuPrinter, wanted: number | undefined): MachineCheck {
  const installed = status?.nozzleDiameter;
  const label = wanted === undefined ? 'The nozzle fits' : `A nozzle of ${wanted} mm`;
  if (wanted === undefined || installed === undefined) {
    const detail =
      wanted === undefined
        ? 'The program doesn’t say which nozzle it is for.'
        : 'The printer doesn’t say which nozzle it has.';
    return check('nozzle', label, { state: 'attention', detail });
  }
  return check(
    'nozzle',
    label,
    sameDiameter(diameter(installed), wanted)
      ? passed
      : blocked(`The printer has one of ${installed} mm.`),
  );
}

function filamentChecks(
  { status }: BambuPrinter,
  { slice: { filaments } }: PreparedBambuArtifact,
  { amsMapping }: BambuSubmission,
): MachineCheck[] {
  const used = filaments.flatMap((filament, place) =>
    filament.used ? [{ ...filament, place, slot: amsMapping[place] ?? -1 }] : [],
  );
  return used.map(({ type, color, place, slot }) => {
    const label = `Filament ${place + 1}: ${type}`;
    const of = (state: CheckState) => check(`filament-${place + 1}`, label, state);
    if (slot < 0) return of(blocked(`No slot has ${type}. Load it, or choose another slot.`));
    const usesAms = amsMapping.some((one) => one >= 0 && one !== externalSlot);
    if (slot === externalSlot && (used.length > 1 || usesAms)) {
      return of(blocked('The external spool prints alone. Choose a slot of the AMS.'));
    }
    const state = trayState(status, slot, type);
    const other = used.find((one) => one.slot === slot && one.color !== color);
    if (!other || state.state !== 'passed') return of(state);
    const detail = `It comes from ${bambuSlotLabel(slot)}, like filament ${other.place + 1}, so both get one colour.`;
    return of({ state: 'attention', detail });
  });
}

function trayState(status: BambuPrinterStatus | undefined, slot: number, type: string): CheckState {
  const tray = status?.materials.get(slot);
  const where = bambuSlotLabel(slot);
  if (!tray || tray.state === 'empty') return blocked(`Nothing is in ${where}.`);
  if (tray.materialId === undefined) {
    return { state: 'attention', detail: `Nobody has said what is in ${where}.` };
  }
  return isSameMaterial(tray.materialId, type)
    ? { state: 'passed', detail: `From ${where}.` }
    : blocked(`There is ${tray.materialId} in ${where}.`);
}

/** The printer doesn't tell which plate lies on its bed. */
function plateChecks({ expectedBedType, operatorConfirmedBedType }: BambuSubmission) {
  const plate = bambuPlates.find(({ id }) => id === expectedBedType);
  if (!plate) return [];
  const label = `${plate.name} on the bed`;
  if (operatorConfirmedBedType === undefined) {
    const detail = 'The printer can’t tell. Look at the bed.';
    return [check('plate', label, { state: 'attention', detail })];
  }
  const seen = bambuPlates.find(({ id }) => id === operatorConfirmedBedType)!;
  return [
    check('plate', label, seen === plate ? passed : blocked(`The ${seen.name} is on the bed.`)),
  ];
}

/** What a person can do about it, where the failure is only a code. */
const uploadProblems: Readonly<Record<string, string>> = {
  MACHINE_UPLOAD_REFUSED: 'it refuses the file. Check its microSD card.',
  MACHINE_UPLOAD_TRANSFER_MISMATCH: 'only a part of it arrived. Check its microSD card.',
  MACHINE_TLS_PIN_MISMATCH: 'it shows another certificate than when it was added.',
  MACHINE_CONNECT_FAILED: 'it refuses the connection.',
  MACHINE_CONNECT_TIMEOUT: 'it doesn’t answer.',
};

interface Transfer {
  readonly operationId: string;
  readonly artifact: MachineArtifactReference;
  readonly remoteName: string;
  readonly signal: AbortSignal;
}

/** Stores the program in the printer. Nothing moves yet. */
export async function transferJob(
  printer: BambuPrinter,
  { operationId, artifact, remoteName, signal }: Transfer,
): Promise<MachineReceipt> {
  const { ledger, options } = printer;
  const known = ledger.get(operationId);
  if (known) return known.receipt ?? printer.unknown('still-being-sent');
  if (!remoteNamePattern.test(remoteName)) {
    const message = 'The program’s name is not one that Qiv gives.';
    return printer.rejected({ code: 'MACHINE_JOB_ARTIFACT_INVALID', message });
  }
  const { bytes } = await readProgram(printer, artifact, signal);
  const entry = ledger.record(operationId, {
    kind: 'transfer',
    key: 'transfer',
    sequence: '',
    command: 'upload',
    sawActivity: false,
  });
  try {
    await options.link.upload({ remoteName, bytes, signal });
    entry.receipt = { ...printer.accepted(), transferId: remoteName };
  } catch (error) {
    // Half a program in the printer starts nothing, so the job has failed for certain.
    const reason = uploadProblems[messageOf(error)] ?? messageOf(error);
    const message = `The program couldn’t be stored in the printer: ${reason}`;
    entry.receipt = printer.rejected({
      code: 'MACHINE_ACTION_PROVIDER_REJECTED',
      message: message.slice(0, 1024),
    });
  }
  return entry.receipt;
}

export async function startJob(printer: BambuPrinter, start: JobStart): Promise<MachineReceipt> {
  const { operationId, submission, providerData, remoteName, transferId, signal } = start;
  const { ledger, options } = printer;
  const known = ledger.get(operationId);
  if (known) return known.receipt ?? printer.unknown('no-reply');
  const stored = transferId ?? remoteName ?? '';
  const { memberMd5 } = providerData as { readonly memberMd5: string };
  const { data } = bambuSubmissionSchema.safeParse(submission);
  if (!data || !remoteNamePattern.test(stored)) {
    const message = 'The job’s values are not those that were prepared.';
    return printer.rejected({ code: 'MACHINE_PREPARATION_FAILED', message });
  }
  const refusal = startChecks(printer, data).find(({ state }) => state === 'blocked');
  if (refusal) {
    const message = refusal.detail ?? refusal.label;
    return printer.rejected({ code: 'MACHINE_ACTION_PRECONDITION_FAILED', message });
  }
  signal.throwIfAborted();
  const runName = runNameOf(stored);
  const sequence = ledger.sequenceFor(operationId);
  printer.runNames.set(operationId, runName);
  const entry = ledger.record(operationId, {
    kind: 'start',
    key: 'start',
    sequence,
    command: 'project_file',
    sawActivity: false,
  });
  const message = bambuProgramStart(sequence, {
    remoteName: stored,
    runName,
    jobId: bambuWireId(operationId),
    md5: memberMd5,
    bedType: plateWords[data.expectedBedType ?? ''] ?? 'auto',
    bedLeveling: data.bedLeveling,
    flowCalibration: data.flowCalibration,
    timelapse: data.timelapse,
    amsMapping: data.amsMapping,
  });
  try {
    await options.link.publish(message);
  } catch {
    return (entry.receipt = printer.unknown('publish-result-unknown'));
  }
  return (entry.receipt = await untilStarted(printer, { operationId, sequence, signal }));
}

/** Storing a program takes minutes, in which somebody may have changed a spool or the nozzle. */
const startChecks = (
  printer: BambuPrinter,
  { expectedNozzleDiameter, expectedMaterials }: BambuSubmission,
) => [
  ...printerChecks(printer),
  nozzleCheck(printer, expectedNozzleDiameter),
  ...expectedMaterials.map(({ slot, materialId }) =>
    check(`slot-${slot}`, materialId, trayState(printer.status, slot, materialId)),
  ),
];

async function untilStarted(
  printer: BambuPrinter,
  {
    operationId,
    sequence,
    signal,
  }: { readonly operationId: string; readonly sequence: string; readonly signal: AbortSignal },
): Promise<MachineReceipt> {
  const { ledger } = printer;
  const runId = () => startedRunId(printer, operationId);
  const isSettled = () => runId() !== undefined;
  const reply = await ledger.waitForReply({ sequence, signal, isSettled });
  if (reply?.unauthorized) return printer.unauthorizedReceipt();
  if (reply?.result === 'fail') {
    const message = reply.reason ?? 'The printer refused the program.';
    return printer.rejected({ code: 'MACHINE_ACTION_PROVIDER_REJECTED', message });
  }
  await ledger.waitForReply({ signal, isSettled }); // until the printer shows the run
  const started = runId();
  if (started !== undefined) return printer.accepted({ runId: started });
  // Saying yes isn't starting: the host goes on to look for the run, and tells people when none comes.
  return printer.unknown(reply ? 'no-run-shown' : 'no-reply');
}

const runNameOf = (remoteName: string) => remoteName.replace(programSuffix, '');

/** The run that a start has begun, as far as the printer shows it. */
export function startedRunId(
  { status, runNames }: BambuPrinter,
  operationId: string,
  transferId?: string,
): string | undefined {
  if (!status) return undefined;
  const stored = transferId !== undefined && remoteNamePattern.test(transferId);
  const runName = runNames.get(operationId) ?? (stored ? runNameOf(transferId) : undefined);
  const isItsRun =
    status.providerRunId === bambuWireId(operationId) ||
    (runName !== undefined && isLive(status) && status.runName === runName);
  return isItsRun ? runIdOf(status) : undefined;
}
