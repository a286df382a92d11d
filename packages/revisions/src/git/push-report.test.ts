/*
 * Gives `parsePushPorcelain` printed output, without running Git, and checks the reason for a
 * rejected ref. "failed to update ref" occurs in both tests: what stderr says decides whether the
 * folder can't be written or the branch has moved.
 */
import { expect, test } from 'vitest';
import { parsePushPorcelain } from './push-report.ts';

const main = { name: 'refs/heads/main', head: 'a' };

test.each([
  [
    'unpacker error',
    'error: remote unpack failed: unable to create temporary object directory\nerror: failed to push some refs',
  ],
  [
    'unable to migrate objects to permanent storage',
    'error: unable to write file ./objects/23/c2: Permission denied\nerror: failed to push some refs',
  ],
  [
    'failed to update ref',
    "remote: error: cannot lock ref 'refs/heads/main': Unable to create '/nas/a.git/./refs/heads/main.lock': Permission denied        \nerror: failed to push some refs",
  ],
])('a folder that can’t be written is told as such, and not as “%s”', (said, stderr) => {
  // Tabs part flag, refs and summary. The lines "To" and "Done" have none and are passed over.
  const stdout = `To /nas/a.git\n!\ta:refs/heads/main\t[remote rejected] (${said})\nDone\n`;
  const reason = expect.stringMatching(/^Nothing can be written to <remote>\./);
  expect(parsePushPorcelain(stdout, stderr, [main])).toMatchObject([{ reason }]);
});

test('a branch that another device has just moved is tried again', () => {
  // Without "Permission denied" in stderr, this summary counts as a branch moved meanwhile.
  const stdout = '!\ta:refs/heads/main\t[remote rejected] (failed to update ref)\n';
  const stderr =
    "remote: error: cannot lock ref 'refs/heads/main': is at b but expected c\nerror: failed to push some refs";
  expect(parsePushPorcelain(stdout, stderr, [main])).toMatchObject([{ reason: 'leaseLost' }]);
});
