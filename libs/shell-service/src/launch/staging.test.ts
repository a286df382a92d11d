/*
 * Runs the staged line in a real shell, with program and argument handed over by the environment.
 */
import { execFileSync } from 'node:child_process';
import { expect, onTestFinished, test, vi } from 'vitest';
import { containedCommand, wrapperEnvironment } from './staging.ts';

test('starts a terminal’s shell on macOS by what every Mac has', () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  onTestFinished(() => void vi.restoreAllMocks());
  const stdio = { kind: 'terminal', size: { columns: 80, rows: 24 } } as const;
  // The two spaces show that no shell splits the argument.
  const launch = { executablePath: '/bin/echo', arguments: ['two  words'], environment: {}, stdio };
  const line = containedCommand(launch, { command: 'printf "begun "' });
  // Off macOS the line would call `setsid`, which this search path can't find; here builtins and
  // an absolute path suffice.
  const env = { ...wrapperEnvironment(launch), PATH: '/nowhere' };
  expect(execFileSync('/bin/sh', ['-c', line], { env, encoding: 'utf8' })).toBe(
    'begun two  words\n',
  );
});
