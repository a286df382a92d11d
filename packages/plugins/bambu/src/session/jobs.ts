// Programs on their way to the printer: what they need, whether they fit, storing and starting them.

import { codeOf, isPlainRecord, messageOf, type JsonObject, type JsonValue } from '@zorlen/core';
import { bambuPlates } from '@zorlen/bambu-studio-plugin/choices';
import type {
  JobInput,
  JobPreparation,
  JobStart,
  MachineArtifactReference,
  MachineReceipt,
} from '@zorlen/runtime/machines';
import { bambuProgramStart } from '../commands.ts';
import {
  isFromBuiltInSlicer,
  readEstimates,
  type PreparedBambuArtifact,
  type SlicedFilament,
} from '../job-facts.ts';
import { BambuProtocolError } from '../messages/error.ts';
import { plateWords } from '../models/device-values.ts';
import { bambuSubmissionSchema, type BambuSubmission } from '../models/manifest.ts';
import { bambuSlotLabel } from '../models/material-units.ts';
import { bambuWireId } from './ledger.ts';
import type { BambuPrinter } from './printer.ts';
import { isForModel, programChecks, startChecks } from './program-checks.ts';
import { isLive, runIdOf } from './status.ts';
import { nearestTrays } from './trays.ts';

const programSuffix = '.gcode.3mf';
/**
 * Checked before a program is stored, before it is started, and before a transferId counts as a
 * run's name. Names from remoteNameOf stay within the 80 characters: at most 48 for the words, one
 * hyphen and 8 from the digest make 57.
 */
const remoteNamePattern = /^qiv-[a-z0-9-]{1,80}\.gcode\.3mf$/;

/**
 * Turns whatever readArtifact throws into one error with one code, and keeps the original as its
 * cause. Callers don't catch it, so a program that can't be read ends preparing, storing or
 * starting with an exception, not with a receipt.
 */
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
  // Comes before the read so that a job that is already aborted ends with the signal's own reason.
  // Inside readProgram it could come out as an invalid artifact.
  signal.throwIfAborted();
  const given = isPlainRecord(configuration) ? (configuration as JsonObject) : {};
  const program = await readProgram(printer, artifact, signal);
  const { filaments, printerModel, nozzleDiameter, bedType } = program.slice;
  const { materials, currentMaterialSlot } = printer.status ?? {};
  const trays = materials?.values().toArray() ?? [];
  const isBuiltIn = isFromBuiltInSlicer(program);
  const chosen = given['amsMapping'];
  // A list without entries is what a form gives when nobody has chosen.
  const isChosen = Array.isArray(chosen) && (chosen.length > 0 || filaments.length === 0);
  // The place in the list is the filament's place in the program, so an entry that isn't a number
  // becomes -1 and isn't dropped: ["x", 2] gives [-1, 2]. Dropping it would move every later
  // filament to another tray.
  const amsMapping = isChosen
    ? chosen.map((slot: JsonValue) => (typeof slot === 'number' ? slot : -1))
    : nearestTrays(filaments, trays, isBuiltIn ? currentMaterialSlot : undefined);
  const { model } = printer.options;
  // The first filament in use speaks for the whole program.
  const filamentDiameter = filaments.find(({ used }) => used)?.diameter;
  const plate = plateIdOf(bedType);
  // Later spreads win, so the order matters: defaults, then what was chosen, then what the program
  // dictates. A chosen bedLeveling of true still ends as false for the built-in slicer. Names with
  // "expected" are filtered out because the derived ones are only set where the program tells
  // them, and a caller's value would otherwise survive in the gaps.
  return {
    bedLeveling: true,
    flowCalibration: true,
    timelapse: false,
    ...Object.fromEntries(Object.entries(given).filter(([name]) => !name.startsWith('expected'))),
    ...(isBuiltIn && leftOut),
    amsMapping,
    ...(isForModel(printerModel, model) && { expectedModel: model }),
    ...(nozzleDiameter !== undefined && { expectedNozzleDiameter: nozzleDiameter }),
    ...(filamentDiameter !== undefined && { expectedFilamentDiameter: filamentDiameter }),
    ...(plate !== undefined && { expectedBedType: plate }),
    expectedMaterials: filaments.flatMap(({ type: materialId, used }, place) => {
      // Expects a material only where a filament is used and has a tray. With PLA and PETG both
      // used and an amsMapping of [2, -1], only slot 2 is listed, with PLA. A mapping that is too
      // short counts as -1 for the rest.
      const slot = amsMapping[place] ?? -1;
      return used && slot >= 0 ? [{ slot, materialId }] : [];
    }),
  };
}

/** What programs of the built-in slicer don't have the printer do, whatever was chosen. */
const leftOut = { bedLeveling: false, flowCalibration: false };

/** Slicers name a plate in their settings, and the built-in one by its id. */
function plateIdOf(bedType: string | undefined): string | undefined {
  // Names are compared in lower case on both sides, ids as they stand in the list. A missing or
  // unknown plate gives undefined, and then no expectedBedType is set.
  const wanted = bedType?.toLowerCase();
  return bambuPlates.find(({ id, name }) => id === wanted || name.toLowerCase() === wanted)?.id;
}

/**
 * Completes the configuration, parses it and runs the checks on the result. Only values that the
 * schema turns down give "refused". A blocked check still gives the whole preparation, so that
 * people see the program's facts beside what is in the way.
 */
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
  const checks = programChecks(printer, program, data);
  const { slice, producer, plate, memberMd5, parser } = program;
  const { seconds, layers } = readEstimates(plate);
  // Splitting a text gives at least one part, so the last one exists.
  const name = job.artifact.path.split('/').at(-1)!;
  const isBuiltIn = isFromBuiltInSlicer(program);
  // Facts that the program doesn't tell are left out, not set to undefined, and a weight of 0 is
  // left out as well. The estimate goes from seconds to milliseconds: 90 becomes 90000. startJob
  // reads memberMd5 and loadsFilament back out of providerData, so their names have to agree in
  // both places.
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
        ...(slice.weight && { filamentWeight: wordsOfWeight(slice.weight) }),
        ...(producer && { slicer: producer.name }),
        ...(isBuiltIn && leftOut),
        filaments: wordsOfFilaments(slice.filaments, data.amsMapping),
        materials: materialsOf(slice.filaments, data.amsMapping),
      },
      ...(seconds !== undefined && { estimatedDuration: seconds * 1000 }),
    },
    checks,
    setup: setupOf(printer, data),
    remoteName: remoteNameOf(name, program.digest),
    parser,
    providerData: { memberMd5, loadsFilament: !isBuiltIn },
    observedAt: printer.now(),
  };
}

/** "3.2 g" or "25 g" */
const wordsOfWeight = (grams: number) => `${Number(grams.toFixed(grams < 10 ? 1 : 0))} g`;

/** "PLA from A2, PETG from A3": what a person compares with the spools. */
const wordsOfFilaments = (filaments: readonly SlicedFilament[], amsMapping: readonly number[]) =>
  filaments
    .flatMap(({ type, used }, place) => {
      // A used filament without a tray is named by its type alone; an unused one isn't named.
      const slot = amsMapping[place] ?? -1;
      return used ? [slot < 0 ? type : `${type} from ${bambuSlotLabel(slot)}`] : [];
    })
    .join(', ');

/** The same for programs, in the order of `amsMapping`. */
const materialsOf = (filaments: readonly SlicedFilament[], amsMapping: readonly number[]) =>
  filaments.map(({ type, color = null, used }, place) => {
    // Unused filaments stay in this list, unlike in the words above, because a place here has to
    // mean the same filament as in `amsMapping`.
    return { type, color, used, slot: amsMapping[place] ?? -1 };
  });

/** What has to be the same when the program starts. */
function setupOf({ status, version }: BambuPrinter, { amsMapping }: BambuSubmission): JsonObject {
  // Two filaments may share a tray, and -1 is no tray: [2, -1, 2, 0] gives [2, 0].
  const slots = [...new Set(amsMapping)].filter((slot) => slot >= 0);
  return {
    firmware: version?.firmware ?? null,
    nozzleDiameter: status?.nozzleDiameter ?? null,
    filaments: slots.map((slot) => {
      // What the printer hasn't reported becomes null, so that each slot has the same three keys
      // and the result stays plain JSON.
      const { materialId = null, color = null } = status?.materials.get(slot) ?? {};
      return { slot, materialId, color };
    }),
  };
}

/** "Cable clip v2.gcode.3mf" as "qiv-cable-clip-v2-1a2b3c4d.gcode.3mf": the printer shows it to people. */
function remoteNameOf(name: string, digest: string): string {
  // NFKD parts a letter from its accent, so that the accent can go and the letter stays: "Étui
  // (v2)" becomes "etui-v2-" and then "etui-v2". Runs of other characters are one hyphen by then,
  // so trimming one at each end is enough. A name without any Latin letter or digit falls back to
  // "print", and the end of the digest tells programs of the same name apart.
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

/**
 * Ends the sentence that transferJob begins, as the texts below do.
 */
const brokenOff = 'the connection broke off. Print it again.';

/** What a person can do about it, where the failure is only a code. */
const uploadProblems: Readonly<Record<string, string>> = {
  MACHINE_UPLOAD_REFUSED: 'it refuses the file. Check its microSD card.',
  MACHINE_UPLOAD_TRANSFER_MISMATCH: 'only a part of it arrived. Check its microSD card.',
  MACHINE_TLS_PIN_MISMATCH: 'it shows another certificate than when it was added.',
  MACHINE_CONNECT_FAILED: 'it refuses the connection.',
  MACHINE_CONNECT_TIMEOUT: 'it doesn’t answer.',
  MACHINE_UPLOAD_INTERRUPTED: brokenOff,
  ECONNRESET: brokenOff,
  EPIPE: brokenOff,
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
  // A repeated call gets the first one's receipt. An entry without a receipt is an upload still
  // under way. Refusals before the entry is recorded leave nothing behind, so the same operation
  // can be tried again.
  const known = ledger.get(operationId);
  if (known) return known.receipt ?? printer.unknown('still-being-sent');
  if (!remoteNamePattern.test(remoteName)) {
    const message = 'The program’s name is not one that Qiv gives.';
    return printer.rejected({ code: 'MACHINE_JOB_ARTIFACT_INVALID', message });
  }
  // Read before anything is recorded: if this throws, no open entry stays behind to answer
  // "still-being-sent" from then on.
  const { bytes } = await readProgram(printer, artifact, signal);
  const entry = ledger.record(operationId, {
    kind: 'transfer',
    key: 'transfer',
    sequence: '',
    command: 'upload',
    sawActivity: false,
  });
  // Both ways out set a receipt. The ledger only lets go of entries that have one, so an open
  // entry would stay there for good.
  try {
    await options.link.upload({ remoteName, bytes, signal });
    entry.receipt = { ...printer.accepted(), transferId: remoteName };
  } catch (error) {
    // Half a program in the printer starts nothing, so the job has failed for certain.
    const reason = uploadProblems[codeOf(error) ?? ''] ?? messageOf(error);
    // An error without a known code brings its own message, which may be long, hence the cut
    // below.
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
  // The cast checks nothing. It relies on the providerData that prepareJob wrote.
  const { memberMd5, loadsFilament } = providerData as {
    readonly memberMd5: string;
    readonly loadsFilament: boolean;
  };
  const { data } = bambuSubmissionSchema.safeParse(submission);
  if (!data || !remoteNamePattern.test(stored)) {
    const message = 'The job’s values are not those that were prepared.';
    return printer.rejected({ code: 'MACHINE_PREPARATION_FAILED', message });
  }
  // Checked at the start itself, since the printer may have changed after the preparation. Only
  // the first blocked check is told.
  const refusal = startChecks(printer, data, loadsFilament).find(
    ({ state }) => state === 'blocked',
  );
  if (refusal) {
    const message = refusal.detail ?? refusal.label;
    return printer.rejected({ code: 'MACHINE_ACTION_PRECONDITION_FAILED', message });
  }
  // The last point where an abort prevents the start. Later it only ends the waiting, because the
  // command is already on its way.
  signal.throwIfAborted();
  const runName = runNameOf(stored);
  // Also clears an old reply under this number, which untilStarted would otherwise take for the
  // answer to this start.
  const sequence = ledger.sequenceFor(operationId);
  printer.runNamed(operationId, runName);
  // Recorded before publishing, so that a repeated call during the wait finds it and doesn't send
  // the program twice. While it has no receipt, no other command gets its number.
  const entry = ledger.record(operationId, {
    kind: 'start',
    key: 'start',
    sequence,
    command: 'project_file',
    sawActivity: false,
  });
  // The jobId is worked out from the operation alone, so startedRunId can recognise the run
  // without anything being remembered. A plate that plateWords doesn't have is sent as "auto".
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
    // A publish that failed may still have arrived, so this isn't a rejection. The ledger's
    // hasUnseenStart goes on counting the start, which it wouldn't for a rejected one.
    return (entry.receipt = printer.unknown('publish-result-unknown'));
  }
  return (entry.receipt = await untilStarted(printer, { operationId, sequence, signal }));
}

/**
 * Waits twice, each time for at most the ledger's ten seconds: first for the reply or the run,
 * then for the run alone. A yes after one second and a run after six give an accepted receipt with
 * the run's id. A refusal ends it at once.
 */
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
  // Looks at the printer's status anew each time, as the ledger asks again with every report.
  const isSettled = () => runId() !== undefined;
  const reply = await ledger.waitForReply({ sequence, signal, isSettled });
  if (reply?.unauthorized) return printer.unauthorizedReceipt();
  if (reply?.result === 'fail') {
    const message = reply.reason ?? 'The printer refused the program.';
    return printer.rejected({ code: 'MACHINE_ACTION_PROVIDER_REJECTED', message });
  }
  // Without a sequence no reply can end this wait. It returns at once if the run already shows.
  await ledger.waitForReply({ signal, isSettled }); // until the printer shows the run
  const started = runId();
  if (started !== undefined) return printer.accepted({ runId: started });
  // Saying yes isn't starting: the host goes on to look for the run, and tells people when none comes.
  return printer.unknown(reply ? 'no-run-shown' : 'no-reply');
}

/**
 * Only the first match is replaced, which is enough: names that fit the pattern have dots nowhere
 * but in the suffix.
 */
const runNameOf = (remoteName: string) => remoteName.replace(programSuffix, '');

/** The run that a start has begun, as far as the printer shows it. */
export function startedRunId(
  printer: BambuPrinter,
  operationId: string,
  transferId?: string,
): string | undefined {
  const { status } = printer;
  if (!status) return undefined;
  const stored = transferId !== undefined && remoteNamePattern.test(transferId);
  // The transferId helps where the printer object has no name for this operation.
  const runName = printer.runNameOf(operationId) ?? (stored ? runNameOf(transferId) : undefined);
  // The job id belongs to one operation, so it counts even when the run is over. The name comes
  // from the program and is the same each time it is printed, so it only counts for a live run;
  // otherwise an earlier print would pass for this one.
  const isItsRun =
    status.providerRunId === bambuWireId(operationId) ||
    (runName !== undefined && isLive(status) && status.runName === runName);
  return isItsRun ? runIdOf(status) : undefined;
}
