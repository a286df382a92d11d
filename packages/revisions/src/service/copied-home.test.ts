import os from 'node:os';
import { expect, test, vi } from 'vitest';
import { openWorkedProject } from '../fixtures/worked-project.ts';

vi.mock('node:os', { spy: true });

test('undoes a change that was made before the home folder went to an account with another name', async () => {
  const old = await openWorkedProject(undefined, { 'notes.md': 'one' });
  old.write('notes.md', 'two');
  await old.save();
  await old.close();

  vi.mocked(os.userInfo).mockReturnValue({ ...os.userInfo(), username: 'wberg' });
  const project = await openWorkedProject(old.folder);
  expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  expect(project.read('notes.md')).toBe('one');
});
