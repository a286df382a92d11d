/*
 * Takes one Output through a build that fails and one that succeeds, and looks at the shown lines
 * after each step.
 */
import { expect, test } from 'vitest';
import { Output } from './output.ts';

test('what a kernel logs of a build that fails is no output, since it stands among the problems', () => {
  const output = new Output();
  const lines = () => output.lines.value.map(({ text }) => text);
  const log = (message: string, component = 'kernel-worker') =>
    output.add([{ level: 'warn', message, origin: { component } }]);

  // It is held back as a warning, and `beginBuild` then empties what was held.
  log('Errors while looking for parameters'); // before the page hears of the build
  output.beginBuild();
  log('Errors');
  log('printed', 'console');
  expect(lines()).toEqual(['printed']);
  output.endBuild({ hasFailed: true });
  expect(lines()).toEqual(['printed']);

  // “printed” stays until this build ends, when the held warning replaces it.
  output.beginBuild();
  log('This took much memory');
  output.endBuild({ hasFailed: false });
  expect(lines()).toEqual(['This took much memory']);
});
