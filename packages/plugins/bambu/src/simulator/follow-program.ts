import { noSlot, ranOutStage } from '../models/device-values.ts';
import { extrusion, wordsOf } from './program.ts';
import type { BambuSimulator, SimulatedRun } from './simulator.ts';

/** Runs the commands of the printer's program whose time has come. */
export function followProgram(simulator: BambuSimulator, time: number): void {
  const { run } = simulator;
  if (!run) return;
  while (run.pausedAt === undefined && run.next < run.program.steps.length) {
    const step = run.program.steps[run.next]!;
    const at = step.at === undefined ? run.startedAt : beginOf(run) + step.at;
    if (at > time) return;
    if (step.command === extrusion && simulator.loadedTray === noSlot) {
      run.pausedAt = at;
      run.pausedStage = ranOutStage;
      return; // it looks again once somebody lets it go on
    }
    run.next += 1;
    follow(simulator, run, step.command, at);
  }
}

/** When the first plastic comes out. */
export const beginOf = ({ startedAt, pausedFor, preheat }: SimulatedRun) =>
  startedAt + pausedFor + preheat;

function follow(simulator: BambuSimulator, run: SimulatedRun, command: string, at: number): void {
  const [name = ''] = command.split(' ', 1);
  const { J, L, P, R, S } = wordsOf(command);
  // Programs ask what was chosen for the print, and skip the lines up to M623 when it was something else.
  if (name === 'M622') run.isSkipping = run.isChosen !== (J === 1);
  if (name === 'M623') run.isSkipping = false;
  if (run.isSkipping) return;
  switch (name) {
    case 'M1002': {
      const [, flag] = /judge_flag (\w+)/.exec(command) ?? [];
      if (flag !== undefined) run.isChosen = run.flags.has(flag);
      return;
    }
    case 'M73': {
      const { percent, minutesLeft, layer } = run.told;
      run.told = { percent: P ?? percent, minutesLeft: R ?? minutesLeft, layer: L ?? layer };
      return;
    }
    case 'M104':
    case 'M109':
      if (S !== undefined) simulator.nozzle.set(S, at);
      return;
    case 'M140':
    case 'M190':
      if (S !== undefined) simulator.bed.set(S, at);
      return;
    case 'M106':
      simulator.setFan(P ?? 1, S ?? 255);
      return;
    case 'M107':
      simulator.setFan(1, 0);
      return;
    case 'M620':
      if (S !== undefined) takeFilament(simulator, run, S);
  }
}

/** Filaments have the program's own numbers. Its commands to change them count for nothing without an AMS. */
function takeFilament(simulator: BambuSimulator, { slots }: SimulatedRun, filament: number): void {
  if (!slots) return;
  const slot = slots[filament] ?? noSlot;
  const isThere = simulator.trays.get(slot)?.type !== undefined;
  simulator.loadedTray = isThere ? slot : noSlot;
}
