import { fileNameOf, messageOf, type JsonValue } from '@zorlen/core';
import type { JobStart, MachineArtifactReference, MachineReceipt } from '@zorlen/runtime/machines';
import { programLines, type WorkOffset } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { grblErrorSentence } from '../protocol/codes.ts';
import { pollInterval } from '../protocol/realtime.ts';
import { knownModes } from '../state/hearing.ts';
import { isStopping } from '../state/state.ts';
import { readGrblProgram } from '../program/read-program.ts';
import { bitInTheWay, startOf } from './bit-in-the-way.ts';
import { feed } from './feed.ts';
import { fittedBitChecks } from './fitted-bit.ts';
import { GrblRun } from '../controller/run.ts';

/** What a person chooses when they start a job. */
export interface GrblSubmission {
  /** The program runs from this zero. */
  readonly workOffset: WorkOffset;
  readonly toolChange: 'pause' | 'refuse';
}

const MAX_PROGRAM_BYTES = 64 * 1024 * 1024; // some two million lines: days of cutting

/** Loads a program, which begins when somebody presses Play on the controller. */
export async function startJob(
  controller: GrblController,
  { operationId, artifact, submission, signal }: JobStart,
): Promise<MachineReceipt> {
  const refusal = refusalNow(controller);
  if (refusal) return refusal;
  const text = await readProgram(controller, artifact, signal);
  const name = fileNameOf(artifact.path);
  const chosen = submissionOf(submission);
  const program = readGrblProgram(text, name, startOf(controller, chosen.workOffset));
  const inTheWay =
    bitInTheWay(controller, program) ??
    fittedBitChecks(controller, program).find(({ state }) => state === 'blocked')?.detail;
  // Meanwhile another job may have been started, or an axis jogged.
  return (
    refusalNow(controller) ??
    (inTheWay === undefined
      ? undefined
      : controller.rejected('MACHINE_ACTION_PRECONDITION_FAILED', inTheWay)) ??
    startGrblRun(controller, {
      runId: `run-${operationId}`,
      name,
      text,
      submission: chosen,
    })
  );
}

function refusalNow(controller: GrblController): MachineReceipt | undefined {
  if (controller.run?.isLive) {
    return controller.rejected('MACHINE_ACTION_RUN_ACTIVE', 'Another job is running.');
  }
  if (controller.isRouterTimed) {
    return controller.rejected(
      'MACHINE_ACTION_BUSY',
      'The router is on a timed run. Switch it off first.',
    );
  }
  const isIdle = controller.status?.state === 'Idle' && !isStopping(controller.state.condition);
  if (!isIdle || controller.activity?.isBusy) {
    return controller.rejected(
      'MACHINE_ACTION_PRECONDITION_FAILED',
      'The machine must be idle to load a job.',
    );
  }
  return undefined;
}

/** What nobody chose is as the form has it at first. */
export const submissionOf = (values: JsonValue): GrblSubmission => ({
  workOffset: 'G54',
  toolChange: 'pause',
  ...(values as Partial<GrblSubmission>),
});

/** Grbl itself knows no bit changes, so programs for it tell them to people: FreeCAD as "( M6 T2 )", others as "M0 ;T2" or "M00 (T2)". */
const changeForPeople = /\( M6 (T\d+) \)|^M00?[ \t]*[;(][ \t]*(T\d+)[ \t]*\)?$/gm;

export async function readProgram(
  { options }: GrblController,
  artifact: MachineArtifactReference,
  signal: AbortSignal,
): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  const request = { artifact, maximumBytes: MAX_PROGRAM_BYTES, signal };
  for await (const chunk of options.runtime.readArtifact(request)) {
    text += decoder.decode(chunk, { stream: true });
  }
  return (text + decoder.decode()).replaceAll(changeForPeople, 'M6$1$2');
}

interface NewRun {
  readonly runId: string;
  readonly name: string;
  readonly text: string;
  readonly submission: GrblSubmission;
}

export async function startGrblRun(
  controller: GrblController,
  { runId, name, text, submission }: NewRun,
): Promise<MachineReceipt> {
  const lines = programLines(text);
  const run = new GrblRun({ runId, name, total: lines.length, now: () => controller.now() });
  controller.run = run;
  controller.notify();

  // On hold, the controller would answer these only after Play, so they go first.
  for (const line of [submission.workOffset, knownModes]) {
    const reply = await controller.send(line);
    if (reply.type === 'ok') continue;
    const why = reply.type === 'error' ? grblErrorSentence(reply.code) : 'The controller reset.';
    run.end('failed', why);
    controller.notify();
    return refused(controller, 'The controller refused the work offset.');
  }
  controller.tell({ type: 'offsetSelected', workOffset: submission.workOffset });
  controller.realtime('feedHold');
  const isHeld = await controller.waitFor(
    () => controller.status?.state === 'Hold' || !run.isLive,
    10 * pollInterval,
  );
  if (!isHeld || !run.isLive) {
    // Without its hold, the first line would move the machine with nobody there.
    run.end('failed', 'The controller did not hold.');
    controller.notify();
    return refused(controller, 'The controller did not wait for Play, so nothing was sent.');
  }
  void feedOrFail(controller, run, lines);
  return controller.accepted({ runId });
}

const refused = (controller: GrblController, message: string) =>
  controller.rejected('MACHINE_ACTION_PROVIDER_REJECTED', message);

async function feedOrFail(
  controller: GrblController,
  run: GrblRun,
  lines: Parameters<typeof feed>[2],
): Promise<void> {
  try {
    await feed(controller, run, lines);
  } catch (error) {
    run.end('failed', messageOf(error));
    await controller.halt(); // on hold alone, the router would go on turning
  }
}
