/*
 * Checks what snapshotOf tells an agent, with a hand-made workspace that has one open file, a
 * selection in it and no viewer, so no model is ever part of the result.
 */
import { signal } from '@preact/signals';
import { expect, test } from 'vitest';
import type { Workspace } from '../workspace/workspace.ts';
import { snapshotOf } from './snapshot.ts';

test('an agent is told what is selected, but no key that the person keeps out of the history', async () => {
  const selection = { fromLine: 1, toLine: 1, text: 'sk-secret' };
  const lookAt = (path: string) =>
    snapshotOf({
      viewer: signal(undefined),
      shownFile: signal(path),
      dock: { layout: signal({ tabs: [{ kind: 'file', path }], active: 0 }) },
      texts: new Map([[path, { readSelection: () => selection }]]),
      history: {
        status: signal({ line: { name: 'main' } }),
        // Has three answers: true for .env, undefined for late.key and false for the rest. Only a
        // plain false lets the selection through.
        isLeftOut: async (asked: string) => (asked === 'late.key' ? undefined : asked === '.env'),
      },
    } as unknown as Workspace);
  expect(await lookAt('a.scad')).toEqual({ branch: 'main', openFile: 'a.scad', selection });
  expect(await lookAt('.env')).toEqual({ branch: 'main', openFile: '.env' });
  expect(await lookAt('late.key')).toEqual({ branch: 'main', openFile: 'late.key' }); // it may be one
});
