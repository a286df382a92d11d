/*
 * Plays twelve random steps per seed on three small files, and checks at each undo that it does
 * what was announced just before. Saves and deletions go through the service, while reverts and
 * empty commits are made with Git and then picked up by a save. The choices come from the seed, so
 * a failing trial can be played again.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { RevisionRow } from '../contract/history.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

const steps = 12;
const patienceMilliseconds = 300_000;

test.each(trialSeeds(10, 8))(
  'an undo takes back what its button names, and refuses where that names nothing (%i)',
  async (seed) => {
    const random = createRandom(seed * 104_729);
    const paths = ['a.scad', 'b.scad', 'c.scad'];
    const texts = Object.fromEntries(paths.map((path) => [path, '1\n2\n3\n4\n5\n']));
    const project = await openWorkedProject(undefined, texts);
    const { folder, git, read, write, save } = project;
    const log: string[] = [];
    const commit = (title: string) =>
      git('commit', '--quiet', '--allow-empty', `--message=${title}`);
    for (let step = 0; step < steps; step += 1) {
      const path = paths[random(paths.length)]!;
      const isThere = git('ls-files', path) !== '';
      const kind = ['save', 'save', 'delete', 'revert', 'empty', 'undo', 'undo'][random(7)];
      log.push(`${kind} ${path}`);
      if (kind === 'save') {
        const lines = isThere ? read(path).split('\n') : ['1', '2', '3', '4', '5', ''];
        // Index 0, 2 or 4 is replaced, so an untouched line lies between any two edits and Git can
        // merge them separately: a draw of 1 gives index 2, the third line.
        lines[random(3) * 2] = `by step ${step}`;
        write(path, lines.join('\n'));
        await save();
      } else if (kind === 'delete' && isThere) {
        rmSync(join(folder, path));
        await save();
      } else if (kind === 'revert' && git('rev-list', '--count', 'HEAD') !== '1') {
        git('revert', '--no-commit', 'HEAD');
        // Reverting an empty commit leaves nothing staged, which Git refuses to commit without the
        // --allow-empty in `commit`.
        commit('Reverted');
        await save(); // finds where the branch is now
      } else if (kind === 'empty') {
        commit('Nothing');
        await save();
      } else if (kind === 'undo') {
        // Asked before the undo, as the answer may be another one afterwards.
        const named = (await project.ask({ type: 'lastChange' })) as RevisionRow | undefined;
        const done = await project.do({ type: 'undo' });
        log.push(`  ${done.type} ${named?.summary}`);
        const expected = named
          ? { type: 'toast.undone', revisionId: named.revisionId }
          : { type: 'toast.error' };
        expect(done, log.join('\n')).toMatchObject(expected);
      }
    }
  },
  patienceMilliseconds,
);
