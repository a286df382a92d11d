import { expect, test } from 'vitest';
import { z } from 'zod';
import { arrangeValidationMessage } from './arrange-validation-message.ts';
import { revisionMismatches } from './revision-mismatches.ts';
import { shellHostDescription } from './shell-host-description.ts';

/**
 * A tuple reports a wrong length with a bound of 3, which is what brings up the wording for
 * vectors.
 */
const vector = z.tuple([z.number(), z.number(), z.number()]);
const arrangement = z.object({ views: z.array(z.object({ direction: vector })).max(1) });

test.for<[input: any, message: string]>([
  [{ views: [{ direction: [1, 2] }] }, 'views[0].direction: expected 3 numbers, received 2'],
  [{ views: [{ direction: [1, 2, 3, 4] }] }, 'views[0].direction: expected 3 numbers, received 4'],
  [{}, 'views: Invalid input: expected array, received undefined'],
  [7, 'input: Invalid input: expected object, received number'],
])('%o is no arrangement', ([input, message]) => {
  const { error } = arrangement.safeParse(input);
  expect(arrangeValidationMessage(error!, input)).toBe(`${message}. Nothing was written.`);
});

test('tells in which shell commands run', () => {
  // Of the version, only the major and minor numbers are told: 7.4.2 becomes 7.4.
  expect(
    shellHostDescription({ kind: 'powershell', shellVersion: '7.4.2', platform: 'win32' }),
  ).toBe(
    'On this Windows host the shell is PowerShell 7.4, run as `-NoLogo -NoProfile -NonInteractive -Command`. Write PowerShell syntax.',
  );
  expect(shellHostDescription({ kind: 'posix', shellVersion: '', platform: 'freebsd' })).toBe(
    'On this Linux host the shell is Bash, run as `bash --noprofile --norc -c`, so no profile or rc file is read. Write Bash syntax.',
  );
});

test('tells which sources have changed since a result', async () => {
  const digest = 'sha256:ca978112ca1bbdcafac231b39a23dc4da786eff8147c4e72b9807785afee48bb'; // of "a"
  // Each readable file holds "a", so a recorded digest either fits all of them or none.
  const files = {
    async readBinaryFile(path: string) {
      // The code ENOENT makes a file "missing"; any other failure makes it "unavailable".
      if (path === 'gone') throw Object.assign(new Error(), { code: 'ENOENT' });
      if (path === 'locked') throw new Error('EACCES');
      return new TextEncoder().encode('a');
    },
  };
  // Sources are gathered from the result itself and from the nested lineage, both from modules and
  // from loads. The empty load has no evidence and must be passed over.
  const result = {
    sourceRevision: { entry: 'same', files: { same: digest, gone: digest } },
    lineage: [
      {
        lineage: {
          modules: [{ entry: 'm', files: { locked: digest } }],
          loads: [{}, { evidence: { sourcePath: 'part', artifacts: [{ sha256: '0' }] } }],
        },
      },
    ],
  };
  // "expected" is the state of the file now and "actual" what the result was made from. The file
  // "same" fits and is not listed, and the bare "0" gets the prefix "sha256:" before it is
  // compared.
  expect(await revisionMismatches(result, files)).toEqual([
    { expected: { path: 'gone', digest: 'missing' }, actual: { path: 'gone', digest } },
    { expected: { path: 'locked', digest: 'unavailable' }, actual: { path: 'locked', digest } },
    { expected: { path: 'part', digest }, actual: { path: 'part', digest: 'sha256:0' } },
  ]);
  expect(await revisionMismatches({ success: true }, files)).toEqual([]);
});
