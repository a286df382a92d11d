/*
 * Plays through merges that leave a conflict, and checks what is in the branches once it is
 * decided. The first test takes random steps from a seed and then decides whatever still waits.
 * The others follow one conflict each: one handed to an agent's branch, and one where a side is
 * chosen per file. Much of the status changes after a request has returned, so the tests poll it
 * before they go on.
 */
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import { serializeParameterRecord } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import { openWorkedProject } from '../fixtures/worked-project.ts';

const names = ['main', 'side', 'other'] as const;

/** Merges branches into each other, and decides what waits, as somebody who does a bit of everything. */
test.each(trialSeeds(2, 3))(
  'decisions that wait on several branches can all be made, in the order of seed %i',
  async (seed) => {
    // The choices come from the seed, so a failing order can be run again.
    const random = createRandom(seed);
    // An empty list would give undefined in spite of the assertion, which is why the callers pass
    // lists that have something in them.
    const oneOf = <Item>(items: readonly Item[]) => items[random(items.length)]!;
    const files = { 'a.md': '1\n', 'b.md': '1\n', 'c.md': '1\n' };
    const project = await openWorkedProject(undefined, files, { warn: () => undefined });
    const { revisions, ask, git, write } = project;
    await project.save();
    // The first name is left out because main is there from the start.
    for (const name of names.slice(1)) await project.verb('createBranch', name);
    const done: string[] = [];
    // Read anew on each call, since the status changes while a test waits.
    const conflicts = () => revisions.status.conflicts;

    /** Whoever doesn't take the one that came up first hears that it has to be decided before. */
    const decide = async (revisionId: string) => {
      const conflict = () => conflicts().find((one) => one.revisionId === revisionId);
      const { into } = conflict()!;
      done.push(`decide ${revisionId.slice(0, 6)} of ${into}`);
      // A conflict can be decided once nothing is under way and its labels have come.
      const atRest = { busy: false, labels: expect.anything() };
      await eventually(() => expect(conflict()?.resolution).toMatchObject(atRest));
      for (const { path } of conflict()!.resolution!.paths) {
        await ask({ type: 'chooseSide', revisionId, path, side: oneOf(['ours', 'theirs']) });
      }
      await eventually(() =>
        expect(conflict()?.resolution).toMatchObject({ ready: true, ...atRest }),
      );
      await ask({ type: 'finishConflict', revisionId });
      // This also passes when the conflict is gone, because undefined is not true. What is left to
      // tell apart is a decision that was turned away and one that is still disappearing from the
      // list.
      await eventually(() => expect(conflict()?.resolution?.busy).not.toBe(true));
      if (conflict()?.resolution?.reason?.includes('Decide that one first')) return;
      await eventually(() => expect(conflict(), done.join('\n')).toBeUndefined());
    };
    const merge = async (branch: string, into: string) => {
      await ask({ type: 'mergeBranch', requestId: branch, branch });
      const verb = () => revisions.status.branchVerb;
      await eventually(() => expect(verb().busy).toBe(false));
      // Only a merge that reports conflicts has to show up in the list. Without this wait, the
      // next step could run before the conflict is there to be picked.
      if (verb().conflicts) {
        await eventually(() =>
          expect(conflicts()).toContainEqual(expect.objectContaining({ into })),
        );
      }
    };

    for (let step = 0; step < 24; step += 1) {
      const here = revisions.status.line!.name;
      // The current branch is left out, so that no step switches to it or merges it into itself.
      const branch = oneOf(names.filter((name) => name !== here));
      const action = oneOf(['switch', 'write', 'merge', 'decide'] as const);
      if (action === 'decide') {
        if (conflicts().length > 0) await decide(oneOf(conflicts()).revisionId);
        continue;
      }
      done.push(`${action} ${branch} in ${here}`);
      if (action === 'switch') await project.verb('switch', branch);
      else if (action === 'merge') await merge(branch, here);
      else {
        // No two steps write the same text, so branches that changed the same file really
        // disagree. Step 1 is the one that repeats the text the files began with.
        write(oneOf(Object.keys(files)), `${step}\n`);
        await project.save();
      }
    }
    // A decision that is turned away leaves its conflict in the list, so the loop ends only when
    // all have been made.
    while (conflicts().length > 0) await decide(conflicts().at(-1)!.revisionId);
    for (const name of names) {
      // Git prints a line such as "main:a.md:1" for each file that matches, so three lines mean
      // that no file got lost on this branch.
      expect(git('grep', '--count', '', name, '--', '*.md').split('\n')).toHaveLength(3);
      // Finding nothing makes git grep exit with 1, and the helper throws on that. The throw is
      // therefore the good outcome.
      expect(() => git('grep', '<<<<<<<', name)).toThrow();
    }
  },
);

test('a branch on which an agent was to decide is merged once no conflict markers are left', async () => {
  const project = await openWorkedProject(undefined, { 'a.md': '1\n' }, { warn: () => undefined });
  const { revisions, ask, write, read, events } = project;
  await project.save();
  await project.verb('createBranch', 'side');
  write('a.md', 'main\n');
  await project.save();
  await project.verb('switch', 'side');
  write('a.md', 'side\n');
  await ask({ type: 'mergeBranch', requestId: 'm', branch: 'main' });
  await eventually(() => expect(revisions.status.conflicts).toHaveLength(1));
  const { revisionId } = revisions.status.conflicts[0]!;
  await ask({ type: 'resolveWithAgent', revisionId });
  // As long as the event hasn't come, reading its branch throws, and the wait tries again.
  const branch = await eventually(() => {
    const asked = events.find(({ type }) => type === 'turnRequested');
    return String(asked!['branch']);
  });
  const message = expect.stringContaining(`conflict markers in a.md of ${branch}`);
  expect(await project.verb('mergeBranch', branch)).toMatchObject({ type: 'toast.error', message });
  expect(read('a.md')).toBe('side\n');
  await project.verb('switch', branch);
  // The branch is refused under its new name as well, so the check doesn't depend on what the
  // branch was called when the agent was asked.
  const renamed = { type: 'renameBranch', requestId: 'r', branch, name: 'mine' } as const;
  await project.do(renamed);
  await project.verb('switch', 'side');
  expect(await project.verb('mergeBranch', 'mine')).toMatchObject({ type: 'toast.error' });

  await project.verb('switch', 'mine');
  // The merge was asked for on side, so its lines come first and those of main second.
  expect(read('a.md')).toContain('<<<<<<< side\nside\n=======\nmain\n>>>>>>> main\n');
  write('a.md', 'both\n');
  // A lone opening marker is ordinary text, and must not hold the merge back as the full set in
  // a.md did.
  write('git.md', '<<<<<<< begins a conflict\n');
  await project.verb('switch', 'side');
  await project.verb('mergeBranch', 'mine');
  expect(read('a.md')).toBe('both\n');
  // Merging the branch settles the conflict it came from, without a separate finishConflict.
  await eventually(() => expect(revisions.status.conflicts).toEqual([]));
});

test('who keeps the lines or values of one side keeps what only the other one changed', async () => {
  // The same merge is tried on lines of text and on values in a JSON record, since both should
  // keep what doesn't clash.
  const record = '.qiv/parameters/hub.scad.json';
  const valuesOf = (values: Readonly<Record<string, number>>) =>
    Buffer.from(
      serializeParameterRecord({ activeGroup: 'a', groups: { a: { values } } }),
    ).toString();
  const linesOf = (hub: number, shaft: number) => `hub = ${hub};\nshaft = ${shaft};\n`;
  const files = { 'hub.scad': linesOf(40, 6), [record]: valuesOf({ radius: 5, pin: 1 }) };
  const project = await openWorkedProject(undefined, files);
  const { revisions, ask, write, read, save } = project;
  await save();
  await project.verb('createBranch', 'side');
  write('hub.scad', linesOf(42, 6));
  write(record, valuesOf({ radius: 6, pin: 1 }));
  await save();
  await project.verb('switch', 'side');
  write('hub.scad', linesOf(44, 7));
  write(record, valuesOf({ radius: 7, pin: 2 }));
  await save();
  await project.verb('switch', 'main');
  await ask({ type: 'mergeBranch', requestId: 'merge', branch: 'side' });
  await eventually(() => expect(revisions.status.conflicts[0]?.resolution?.paths).toHaveLength(2));
  const { revisionId } = revisions.status.conflicts[0]!;
  for (const path of Object.keys(files)) {
    await ask({ type: 'chooseSide', revisionId, path, side: 'ours' });
  }
  await eventually(() => expect(revisions.status.conflicts[0]?.resolution?.ready).toBe(true));
  await ask({ type: 'finishConflict', revisionId });
  // Main turned hub from 40 to 42, while side made it 44 and turned shaft from 6 to 7. Taking ours
  // settles only the clash over hub, so 42 stays and the 7 still comes in.
  await eventually(() => expect(read('hub.scad')).toBe(linesOf(42, 7)));
  // Here radius is 6 from main, and pin is 2 because only side changed it. Both are parsed first,
  // so that layout doesn't matter.
  expect(JSON.parse(read(record))).toEqual(JSON.parse(valuesOf({ radius: 6, pin: 2 })));
});
