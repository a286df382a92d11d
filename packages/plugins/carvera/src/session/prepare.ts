/*
 * Turns a program file into a report on whether the mill can run it now. The program is read and
 * summarized first, then the mill is asked for its work offsets, and only then are the checks
 * made, so that they see fresh facts. An unreadable or empty program is refused, while a blocked
 * check still yields the full report.
 */
import { fileNameOf } from '@zorlen/core';
import type { JobInput, JobPreparation, MachineArtifactReference } from '@zorlen/runtime/machines';
import { programFolder } from '../device-values.ts';
import { checksFor } from '../program/checks.ts';
import { summarizeCarveraProgram, type CarveraProgram } from '../program/summary.ts';
import type { CarveraMill } from './mill.ts';
import { readProgram, workOffsetIn } from './program.ts';

const OFFSETS_MILLISECONDS = 2000;

/** Reads a program and tells what stands against running it now. */
export async function prepareJob(
  mill: CarveraMill,
  { artifact, configuration, signal }: JobInput,
): Promise<JobPreparation> {
  const refused = (message: string): JobPreparation => ({
    status: 'refused',
    code: 'MACHINE_JOB_UNSUPPORTED',
    message,
    observedAt: mill.now(),
  });
  const workOffset = workOffsetIn(configuration);
  let program: CarveraProgram;
  try {
    const bytes = await readProgram(mill, artifact, signal);
    // The mill tells its work position from the zero that is active, so the position only fits
    // when that is the job's own.
    program = await summarizeCarveraProgram(new TextDecoder().decode(bytes), {
      system: workOffset,
      // Programs that set a zero, or move by ways, begin where the tool stands.
      ...(mill.status && mill.facts.workOffset === workOffset && { place: mill.status.work }),
    });
  } catch {
    return refused('The program could not be read.');
  }
  if (program.lines === 0) return refused('The program is empty.');
  await learnOffsets(mill, signal);

  const { lines, extents, tools, spindleSpeed, maximumFeed, workOffsets, uses } = program;
  const checks = checksFor(mill, program, workOffset);
  const origin = mill.facts.offsets.get(workOffset);
  // Tool 0 and below are passed over: tools 0, 3, 1 give 3.
  const firstTool = tools.find((tool) => tool >= 1);
  const bounds = boundsOf(program);
  return {
    status: checks.some(({ state }) => state === 'blocked') ? 'blocked' : 'ready',
    program: {
      name: fileNameOf(artifact.path),
      estimatedDuration: program.estimatedDuration,
      facts: {
        process: 'milling',
        lines,
        extents: { ...extents },
        tools: tools.map((number) => ({ number })),
        ...(spindleSpeed !== undefined && { spindleSpeed }),
        ...(maximumFeed !== undefined && { maximumFeed }),
        workOffsets,
        uses,
      },
    },
    checks,
    setup: { workOffset, origin: origin ? { ...origin } : null },
    remoteName: remoteNameOf(artifact),
    parser: { id: 'carvera.gcode', version: '1' },
    providerData: {
      lines,
      turned: [...program.turned],
      ...(program.sidewaysFrom !== undefined && { sidewaysFrom: program.sidewaysFrom }),
      ...(bounds && { bounds }),
      ...(firstTool !== undefined && { firstTool }),
    },
    observedAt: mill.now(),
  };
}

/** Somebody may have set a zero at the mill. */
async function learnOffsets(mill: CarveraMill, signal: AbortSignal): Promise<void> {
  // The wait begins before the question, so that a quick answer isn't missed. G59 is the highest
  // offset that the facts take, and they store a line before it is passed on here. After a
  // timeout, the offsets known so far stand.
  const told = mill.waitForText(/^\[G59:/, { signal, timeout: OFFSETS_MILLISECONDS });
  try {
    await mill.askForOffsets();
    await told;
  } catch {
    // Without a link there is nothing to learn, and the checks say so.
  }
}

function boundsOf({ extents: { x, y } }: CarveraProgram) {
  // Without a range in both axes there is no rectangle, and the provider data goes without bounds.
  if (!x || !y) return undefined;
  const round = (value: number) => Math.round(value * 1000) / 1000;
  return { xmin: round(x.min), ymin: round(y.min), xmax: round(x.max), ymax: round(y.max) };
}

const LONGEST_NAME = 48;

/**
 * Names the program with a part of its digest, so that no other program of the same name on the mill is overwritten.
 */
function remoteNameOf(artifact: MachineArtifactReference): string {
  // The ending starts at the last dot: "part.v2.nc" gives "part.v2" and ".nc".
  const [, stem = '', ending = ''] = /^(.*?)(\.[^.]*)?$/.exec(fileNameOf(artifact.path)) ?? [];
  const plain = (text: string) => text.replaceAll(/[^\w .-]/g, '_');
  const digest = artifact.digest.replace('sha256:', '').slice(0, 8);
  // Only the stem is shortened, so the digest and the ending always survive. Trimming comes after
  // the cut, which may leave a space at the end.
  return `${programFolder}/${plain(stem).slice(0, LONGEST_NAME).trim()}-${digest}${plain(ending)}`;
}
