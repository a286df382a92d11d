import { fileNameOf } from '@zorlen/core';
import type { JobInput, JobPreparation, MachineCheck } from '@zorlen/runtime/machines';
import { type Position, positionOf } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { grblProgramChecks } from '../program/checks.ts';
import { readGrblProgram } from '../program/read-program.ts';
import { grblChecks } from '../report.ts';
import { readProgram, submissionOf } from './start.ts';

/** Reads a program and tells what stands against running it now. */
export async function prepareJob(
  controller: GrblController,
  { artifact, configuration, signal }: JobInput,
): Promise<JobPreparation> {
  const { workOffset, toolChange } = submissionOf(configuration);
  const program = readGrblProgram(
    await readProgram(controller, artifact, signal),
    fileNameOf(artifact.path),
  );
  const origin = originOf(controller, workOffset);
  const checks = [
    ...grblChecks(controller),
    ...grblProgramChecks({
      program,
      toolChange,
      workOffset,
      origin: controller.isTrusted && origin ? shifted(controller, origin) : undefined,
      canHome: controller.isHomingEnabled,
      travel: controller.travel,
    }),
    idleCheck(controller),
  ];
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

function originOf({ offsets }: GrblController, workOffset: string): Position | undefined {
  const [x, y, z] = offsets.get(workOffset) ?? [];
  if (x === undefined || y === undefined || z === undefined) return undefined;
  const place = { x, y, z };
  return positionOf((axis) => place[axis]);
}

/** What an earlier program has set with G92 or as a tool length lies upon every work zero. */
function shifted({ offsets }: GrblController, { x, y, z }: Position): Position {
  const [shiftX = 0, shiftY = 0, shiftZ = 0] = offsets.get('G92') ?? [];
  const [toolLength = 0] = offsets.get('TLO') ?? [];
  return { x: x + shiftX, y: y + shiftY, z: z + shiftZ + toolLength };
}

function idleCheck({ run, isRouterTimed }: GrblController): MachineCheck {
  const check = { id: 'idle', label: 'No other job is running', source: 'observed' } as const;
  if (isRouterTimed) {
    const detail = 'The router is on a timed run. Switch it off first.';
    return { ...check, state: 'blocked', detail };
  }
  return { ...check, state: run?.isLive ? 'blocked' : 'passed' };
}
