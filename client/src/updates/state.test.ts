/*
 * Checks which update news brings up a notice. The stubbed `qivPage` keeps the handler that
 * `followUpdates` registers, and `play` feeds it news one by one, so the tests run the real state
 * and read the shared `notice`. Only the notice is reset between tests: the last news of one is
 * still what the next one's first news is compared with.
 */
import type { UpdateNews } from '@zorlen/page-channels';
import { afterEach, expect, test, vi } from 'vitest';
import { closeNotice, notice } from '../notice/state.ts';
import { followUpdates } from './state.ts';

let tell: (news: UpdateNews) => void;
vi.stubGlobal('qivPage', {
  onUpdateNews(handler: typeof tell) {
    tell = handler;
  },
  controlUpdates: () => Promise.reject(new Error('not there yet')),
});
followUpdates();
afterEach(closeNotice);

let revision = 0;
const play = (...steps: readonly Partial<UpdateNews>[]) => {
  for (const step of steps) {
    // Grows across all tests, since news with a lower revision than the last would not be kept.
    revision += 1;
    // The phase doubles as the message, which is why a failure is expected to say "error".
    const message = step.phase ?? '';
    tell({ revision, phase: 'checking', message, installsWhenReady: false, ...step });
  }
};

test.each([
  ['its release is awaited', { phase: 'downloading', installsWhenReady: true }],
  ['it is prepared', { phase: 'ready' }],
  ['work is saved', { phase: 'saving' }],
] as const)('a person who wants to restart is told when an update fails while %s', (_, before) => {
  play(before, { phase: 'error' });
  expect(notice.value?.message).toBe('error');
});

test('checks and downloads that nobody waits for fail in silence', () => {
  play({ phase: 'checking' }, { phase: 'error' }, { phase: 'downloading' }, { phase: 'error' });
  expect(notice.value).toBe(undefined);
});

test('a person is told once that another version lies in the place of the running one', () => {
  const outdated = 'Qiv’s files have changed. Quit it and start it again.';
  play({ phase: 'disabled' }, { phase: 'disabled', outdated });
  expect(notice.value?.message).toBe(outdated);
  closeNotice();
  // The same text as in the news before, so it isn't shown again.
  play({ phase: 'disabled', outdated });
  expect(notice.value).toBe(undefined);
});
