/*
 * Tests what ProgramState keeps and what it resets when its file is read again. Each test opens
 * one state on a made-up project, then writes one text after another and looks at the signals
 * after each reading.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { Project } from '../project/project.ts';
import { Scope } from '../scope.ts';
import { ProgramState } from './state.ts';

/**
 * Each layer rises by 0.2 mm and then prints one line. M83 makes E relative; without it, each E1
 * after the first would feed nothing. The E words also make the text count as a print.
 */
const printOf = (layers: number) =>
  [
    'M104 S200\nM83\nG92 X0 Y0 Z0',
    ...Array.from({ length: layers }, (_, at) => `G1 Z${(at + 1) / 5}\nG1 X${at + 1} E1`),
  ].join('\n');

/** Shows a program whose file is written by the test. */
function openProgram(path: string) {
  let text: string | undefined;
  const files = {
    async readFile() {
      if (text === undefined) throw new Error('There is no such file.');
      return new TextEncoder().encode(text);
    },
  };
  // Following never calls back here, so afterWriting has to call read itself and can wait for it.
  const project = { files: Promise.resolve(files), follow: () => () => undefined };
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const state = new ProgramState(project as unknown as Project, path, scope);
  const afterWriting = async (next: string | undefined) => {
    text = next;
    await state.read();
    return state.step.value;
  };
  return { state, afterWriting };
}

test('a print that is sliced again stays at the layer that the person looks at, or at its end', async () => {
  const { state, afterWriting } = openProgram('lid.gcode');
  expect(await afterWriting(printOf(4))).toBe(3);
  expect(await afterWriting(printOf(9))).toBe(8);
  // Layer 5 of 0 to 8 isn't the end, so it stays with 12 layers; with 3, it is cut to the last, 2.
  state.step.value = 5;
  expect(await afterWriting(printOf(12))).toBe(5);
  expect(await afterWriting(printOf(3))).toBe(2);
  expect(state.showsWays.value).toBe(false);
});

test('the ways of a mill are shown until the person hides them, and a file that can’t be read tells why', async () => {
  const { state, afterWriting } = openProgram('lid.nc');
  await afterWriting('G0 X10\nG1 Z-1 F100\nG1 X20');
  expect(state.showsWays.value).toBe(true);
  state.showsWays.value = false;
  await afterWriting('G0 X10\nG1 Z-2 F100\nG1 X20');
  // The choice is only set anew when the kind of program changes, and this is a mill's again.
  expect(state.showsWays.value).toBe(false);

  await afterWriting(undefined);
  expect([state.program.value, state.problem.value]).toEqual([
    undefined,
    'The program can’t be shown. There is no such file.',
  ]);
  // Known by its first four bytes, although the name ends in .nc.
  await afterWriting('GCDE');
  expect(state.problem.value).toMatch(/Use binary G-code/);
  await afterWriting('G1 X20 F100');
  expect([state.program.value?.kind, state.problem.value]).toEqual(['milling', '']);
});
