/*
 * Checks that a value typed in the window gets its own commit while an outside agent's turn is
 * open, apart from what that turn brings. The repository starts with one parameter record, a turn
 * is admitted, the record and a model file change on disk, and completing the turn saves it all.
 * Git then serves as the witness: the person's commit must lie directly under the one titled with
 * the request.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { serializeParameterRecord } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import { createRepository } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';

const path = '.qiv/parameters/box.scad.json';

test.each(['of the same model', 'of none'])(
  'values that the person changes beside another maker’s agent stay theirs, while it changes some %s',
  async (kind) => {
    const { folder, git } = createRepository();
    const write = (values: Record<string, number>) => {
      const groups = { default: { values } };
      const text = Buffer.from(serializeParameterRecord({ activeGroup: 'default', groups }));
      writeFileSync(join(folder, path), text);
      return text.toString();
    };
    for (const name of ['chats/c', 'parameters']) {
      mkdirSync(join(folder, '.qiv', name), { recursive: true });
    }
    writeFileSync(join(folder, '.qiv/chats/c/events.jsonl'), '');
    writeFileSync(join(folder, '.gitignore'), '/.qiv/chats\n');
    write({ corner: 4 });
    git('add', '.');
    git('commit', '--quiet', '--message=Start');
    const revisions = await openHistory(folder, 1_000_000);
    const port = revisions.turns.placement({ open: () => undefined, leave: () => undefined });
    const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
    await port.admit({ requestId: 'a', key, request: 'Make it higher', isOutside: true });

    // Height stands for a change that nobody reports as typed, so it has to end up with the turn.
    const values = kind === 'of none' ? { corner: 4 } : { corner: 4, height: 30 };
    const before = write(values);
    // The record without the wall must be on disk first, since both texts come from writing it:
    // before has corner 4 and height 30, after adds wall 2.
    revisions.noteTyped({ path, before, after: write({ ...values, wall: 2 }) });
    writeFileSync(join(folder, 'stand.scad'), 'cube(5);');
    await port.complete({ requestId: 'c', key, cut: true });
    await port.acknowledge({ requestId: 'd', key });
    await revisions.close();

    const valuesAt = (revision: string) =>
      JSON.parse(git('show', `${revision}:${path}`)).groups.default.values;
    expect(git('log', '-1', '--format=%s')).toBe('Make it higher');
    // Height 30 is missing here although it was on disk before the wall was typed.
    expect(valuesAt('HEAD~1')).toEqual({ corner: 4, wall: 2 });
    expect(valuesAt('HEAD')).toEqual({ ...values, wall: 2 });
  },
);
