/*
 * Gathers everything that stands against running a job into one list and sums it up as blocked or
 * ready. The program is first read from where the machine starts for the chosen zero. The checks
 * on the controller, the program, the zeros and the bit then each add entries, and one blocked
 * entry is enough to block the job. The helpers return an empty array or leave out a name when
 * there is nothing to tell, so their results can be spread or looked up without special cases.
 */
import { fileNameOf } from '@zorlen/core';
import type { JobInput, JobPreparation, MachineCheck } from '@zorlen/runtime/machines';
import {
  overlookedZero,
  raiseBit,
  workOffsets,
  type Position,
} from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { grblProgramChecks } from '../program/checks.ts';
import { readGrblProgram, type GrblProgram } from '../program/read-program.ts';
import { grblChecks } from '../report.ts';
import { bitInTheWay, originOf, shifted, startOf } from './bit-in-the-way.ts';
import { fittedBitChecks } from './fitted-bit.ts';
import { readProgram, submissionOf } from './start.ts';

/** Reads a program and tells what stands against running it now. */
export async function prepareJob(
  controller: GrblController,
  { artifact, configuration, signal }: JobInput,
): Promise<JobPreparation> {
  const { workOffset, toolChange } = submissionOf(configuration);
  const text = await readProgram(controller, artifact, signal);
  const origin = originOf(controller, workOffset);
  const { isTrusted } = controller;
  const program = readGrblProgram(text, fileNameOf(artifact.path), startOf(controller, workOffset));
  // The zeros are given only while the position is trusted. Otherwise undefined goes in, not an
  // empty map, so that the check can tell "not known" from "none set".
  const programChecks = grblProgramChecks({
    program,
    toolChange,
    workOffset,
    zeros: isTrusted ? zerosOf(controller) : undefined,
    canHome: controller.isHomingEnabled,
    travel: controller.travel,
  });
  // Whoever has yet to set the zero lowers the bit for that, so its height isn't judged from there.
  const isZeroWrong = programChecks.some(({ id, state }) => id === 'travel' && state === 'blocked');
  // The order counts, since a reader who takes the first entry with a remedy acts on that one
  // first.
  const checks = [
    ...grblChecks(controller),
    ...programChecks,
    ...overlookedZero({
      chosen: workOffset,
      used: controller.usedOffset,
      ofProgram: program.workOffsets.map(({ name }) => name),
    }),
    ...bitCheck(controller, program, isZeroWrong), // before anybody is asked to move the bit above another stock
    ...fittedBitChecks(controller, program),
    idleCheck(controller),
  ];
  // Entries of "attention" or "unknown" leave the job ready, as when another bit than the
  // program's first was fitted last.
  return {
    status: checks.some(({ state }) => state === 'blocked') ? 'blocked' : 'ready',
    program: program.summary,
    checks,
    setup: {
      workOffset,
      origin: origin ? { ...origin } : null,
      revision: `r${controller.offsetRevision}`,
      tool: controller.tool ?? null,
    },
    parser: { id: 'grbl.gcode', version: '1' },
    providerData: { lines: program.summary.facts['lines']! },
    observedAt: controller.now(),
  };
}

/**
 * A zero without an origin is missing from the map, and doesn't stand in it as 0, 0, 0. The
 * origins here are shifted, while the setup in prepareJob gives the chosen one as it is.
 */
function zerosOf(controller: GrblController): ReadonlyMap<string, Position> {
  const zeros = new Map<string, Position>();
  for (const name of workOffsets) {
    const origin = originOf(controller, name);
    if (origin) zeros.set(name, shifted(controller, origin));
  }
  return zeros;
}

/**
 * There is no passed form of this check: a bit that is clear adds no entry at all.
 */
function bitCheck(
  controller: GrblController,
  program: GrblProgram,
  isZeroWrong: boolean,
): MachineCheck[] {
  const detail = bitInTheWay(controller, program, isZeroWrong);
  if (detail === undefined) return [];
  return [
    {
      id: 'bit',
      label: 'The bit is clear of the stock',
      source: 'observed',
      state: 'blocked',
      detail,
      remedy: raiseBit,
    },
  ];
}

/**
 * The timed router comes first because it needs words of its own. Without any run, isLive is
 * undefined, and the check passes.
 */
function idleCheck({ run, isRouterTimed }: GrblController): MachineCheck {
  const check = { id: 'idle', label: 'No other job is running', source: 'observed' } as const;
  if (isRouterTimed) {
    const detail = 'The router is on a timed run. Switch it off first.';
    return { ...check, state: 'blocked', detail };
  }
  return { ...check, state: run?.isLive ? 'blocked' : 'passed' };
}
