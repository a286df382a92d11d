import type { NumberedLine, WorkOffset } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { toolChange } from '../procedures/tool-change.ts';
import {
  changesBit,
  movesAxes,
  movesToWork,
  switchesOn,
  toolOf,
  withoutBitChange,
  withoutTool,
  workOffsetOf,
} from '../program/clean.ts';
import { grblErrorSentence } from '../protocol/codes.ts';
import type { GrblReply } from '../protocol/lines.ts';
import type { GrblRun } from '../controller/run.ts';

const LONGEST_WAIT_FOR_PLAY = 168 * 60 * 60 * 1000; // a week

/** Feeds a program to the controller until its end, or until the run is over for another reason. */
export async function feed(
  controller: GrblController,
  run: GrblRun,
  lines: readonly NumberedLine[],
): Promise<void> {
  const { feeding } = run;
  const changesBits = lines.some(({ text }) => changesBit(text));
  let hasMoved = false;
  let tool = controller.tool;
  let motion: string | undefined;
  let isArcInterrupted = false;
  let lastReply: Promise<unknown> | undefined;

  for (const { number, text, message } of lines) {
    let line = text;
    await run.throughGate();
    if (!feeding.aborted && run.state === 'starting' && switchesOn(line)) {
      // The router must not start before somebody at the machine has pressed Play.
      await controller.waitFor(() => run.state !== 'starting', LONGEST_WAIT_FOR_PLAY);
      if (run.state === 'starting') await controller.halt();
    }
    if (feeding.aborted) return;
    tool = toolOf(line) ?? tool; // often a line before the change itself
    if (changesBit(line)) {
      if (hasMoved) {
        await lastReply;
        if (!(await changeBit(controller, run, tool ?? 0))) return;
        isArcInterrupted = motion === 'G2' || motion === 'G3';
      } else {
        void takeBit(controller, run, tool);
      }
      line = withoutBitChange(line);
    } else if (!changesBits && !hasMoved && toolOf(line) !== undefined) {
      void takeBit(controller, run, tool); // the program only names the bit that it is for
    }
    if (withoutTool(line) === '') {
      run.acknowledged += 1;
      continue;
    }
    const own = motionWord(line);
    if (isArcInterrupted && !own && /[IJKR]/.test(line)) line = `${motion}${line}`;
    if (own || movesAxes(line)) isArcInterrupted = false;
    motion = own ?? motion;
    hasMoved ||= movesToWork(line);
    const { sent, reply } = controller.transmit(line);
    if (message !== undefined) tellMessage(run, message, { before: lastReply, reply });
    const workOffset = workOffsetOf(line);
    if (workOffset) void takeOffset(controller, workOffset, reply);
    lastReply = programReply(controller, run, { line: number, reply });
    await sent;
    if (feeding.aborted) return;
  }

  await lastReply;
  await drained(controller, run);
  await run.throughGate(); // the last line may have been refused
  // Not every program switches off what it has switched on, and nobody expects the router to turn after the job.
  if (!feeding.aborted) await controller.send('M5M9');
  if (feeding.aborted) return;
  run.end('completed');
  // The program's end has changed modes, such as the work coordinate system.
  await controller.refresh();
  controller.notify();
}

/** Whoever calls the program off before Play, since another bit is fitted, has to be told of that again. */
async function takeBit(
  controller: GrblController,
  run: GrblRun,
  tool: number | undefined,
): Promise<void> {
  await controller.waitFor(() => run.state !== 'starting', LONGEST_WAIT_FOR_PLAY);
  if (run.startedAt !== undefined) controller.tell({ type: 'bitTaken', tool });
}

/** The controller's reports count from the zero of the last line that it took. */
async function takeOffset(
  controller: GrblController,
  workOffset: WorkOffset,
  reply: Promise<GrblReply>,
): Promise<void> {
  if ((await reply).type === 'ok') controller.tell({ type: 'offsetTaken', workOffset });
}

/** Lines are sent long before their turn: that of an M0 comes with the answer to the line before it. */
function tellMessage(
  run: GrblRun,
  message: string,
  {
    before,
    reply,
  }: { readonly before: Promise<unknown> | undefined; readonly reply: Promise<unknown> },
): void {
  const tell = async () => {
    await before;
    run.message = message;
    await reply;
    if (run.message === message) run.message = undefined;
  };
  void tell();
}

/** The motion that a line chooses for itself and those after it, written as "G2". */
function motionWord(line: string): string | undefined {
  const number = /G(?:0?([0-3])(?![\d.])|(38\.\d|80))/.exec(line);
  return number ? `G${number[1] ?? number[2]}` : undefined;
}

/** Takes the answer to a line of the program. The first refused one pauses the run. */
export async function programReply(
  controller: GrblController,
  run: GrblRun,
  sent: { readonly line: number; readonly reply: Promise<GrblReply> },
): Promise<GrblReply> {
  const { line } = sent;
  const reply = await sent.reply;
  if (reply.type === 'ok') {
    run.acknowledged += 1;
  } else if (reply.type === 'error' && run.isLive && !run.streamError) {
    const { code } = reply;
    run.acknowledged += 1;
    controller.realtime('feedHold');
    run.pause({ by: 'machine', reason: `Line ${line}: ${grblErrorSentence(code)}` });
    run.streamError = { code, line };
  } else if (reply.type === 'reset' && run.isLive && !run.feeding.aborted) {
    // The controller goes on, but nobody knows whether it took this line.
    run.acknowledged += 1;
    controller.realtime('feedHold');
    run.pause({ by: 'machine', reason: `The answer to a line near ${line} was lost` });
  }
  controller.notify();
  return reply;
}

async function changeBit(controller: GrblController, run: GrblRun, tool: number) {
  await drained(controller, run);
  await run.throughGate();
  if (run.feeding.aborted) return false;
  run.pause({ by: 'program', reason: `Tool change: fit bit T${tool}` });
  const isChanged = await toolChange(controller, tool, { runId: run.runId }).done;
  if (!isChanged || run.feeding.aborted) {
    if (!run.feeding.aborted) await controller.halt();
    return false;
  }
  run.goOn();
  controller.notify();
  return true;
}

/** Waits until all that was sent is done and the machine has come to rest. */
async function drained(controller: GrblController, run: GrblRun): Promise<void> {
  if (!run.feeding.aborted) await controller.comeToRest();
}
