/*
 * Drives the app through merges that need a person's decision, in a Git folder that
 * `writeBranches` fills. `openDecisions` starts the merge of one branch into main and opens the
 * panel; the tests then press its buttons, wait for the page to show the outcome, and look at the
 * files or branches with Git. What is asked of the page is written as strings, since it is
 * evaluated there and not in the test.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitIn } from '../../../packages/revisions/src/fixtures/git-folder.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject({ prepare: writeBranches });

test(
  'a file that one branch has deleted can be read, and stays where a person keeps it',
  { timeout: 900_000 },
  async () => {
    const { app, folder } = await openDecisions('Without-notes');
    // Only main's `notes.md` has the line `two`, so finding it shows that the text of the side
    // that still has the file can be read.
    const [hasText, buttons] = [
      `document.querySelector('#decisions .merge')?.textContent.includes('two')`,
      `[...document.querySelectorAll('#decisions .choices button')].map((one) => one.textContent)`,
    ];
    await app.until(hasText);
    expect(await app.inPage(buttons)).toEqual([
      'Delete it, as in Without-notes',
      'Keep it, as in main',
    ]);
    await app.click('#files [title="bracket.gcode"]'); // lies between the model and the decisions
    await app.click('[role=tab][aria-label="Decisions"]');
    const words = `document.querySelector('#decisions .paths .side').textContent`;
    await app.press('#decisions', 'Delete it, as in Without-notes');
    await app.until(`${words} === 'as in Without-notes'`);
    // Changes the file after its deletion was chosen. Saving must then ask again instead of
    // deleting a line that nobody had seen when deciding.
    writeFileSync(join(folder, 'notes.md'), 'one\ntwo\nthree\n');
    await app.press('#decisions', 'Save these decisions');
    const isAskedAgain = (place: string) =>
      `document.querySelector('${place}')?.textContent.includes('Decide it again') === true`;
    await app.until(isAskedAgain('#decisions'));
    await app.press('#decisions', 'Keep it, as in main');
    await app.until(`${words} === 'as in main'`);
    await app.press('#decisions', 'Save these decisions');
    // Lists the branches whose last commit main contains, so the name turns up only once the merge
    // is really committed.
    const merged = () => gitIn(folder)('branch', '--merged', 'main');
    await expect.poll(merged, { interval: 500 }).toContain('Without-notes');
    expect(readFileSync(join(folder, 'notes.md'), 'utf8')).toBe('one\ntwo\nthree\n');
    await app.until(`document.querySelector('[role=tab][aria-label="Decisions"]') === null`);
    await app.until(`!(${isAskedAgain('#notice')})`);
    await app.until(`document.querySelector('.viewer').checkVisibility()`);
    await app.press('[role=menu]', 'Branches');
    // The heading has to be there as well, or the check would pass before the list is drawn.
    await app.until(
      `document.querySelector('#branches .heading') && !document.querySelector('#branches .waiting')`,
    );
  },
);

test(
  'saved values are decided in words, and what somebody writes of a text stays until it is chosen',
  { timeout: 900_000 },
  async () => {
    const { app } = await openDecisions('Wider-foot');
    // The second editor of the merge, which begins with main's text: `narrow`, where the branch
    // has `wide`.
    const text = `document.querySelectorAll('#decisions .merge .cm-content')[1]?.textContent`;
    await app.press('#decisions .paths', 'a.md');
    await app.until(`${text} === 'narrow'`);
    // Types at the very start of the editor: the caret is put there first, because `insertText`
    // writes at the selection. The words land inside single quotes in the script, so they must not
    // contain one.
    const write = (words: string) =>
      app.inPage(`(() => {
        const place = document.querySelectorAll('#decisions .merge .cm-content')[1];
        place.focus();
        getSelection().collapse(place, 0);
        document.execCommand('insertText', false, '${words}');
      })()`);
    await write('less ');
    await app.until(`${text} === 'less narrow'`);
    // Both sides moved away from the first height of 50, the branch to 90 and main to 75, so the
    // value has to be decided and each side gets a shape of its own.
    await app.press('#decisions .paths', 'bracket.scad: height 90 or 75');
    await app.until(`document.querySelectorAll('#decisions .shape canvas').length === 2`);
    expect(await app.inPage(`document.querySelector('#decisions .merge') === null`)).toBe(true);
    expect(await app.inPage(`document.querySelector('#branch-name').textContent`)).toBe('main');
    await app.press('#decisions .paths', 'a.md');
    // Looking at another decision in between must not lose what was typed.
    await app.until(`${text} === 'less narrow'`);
    await app.press('#decisions', 'Keep the text on the right');
    const state = `document.querySelector('#decisions .paths [aria-current] .side').textContent`;
    await app.until(`${state} === 'as you wrote it'`);
    await write('much ');
    // Typing after the choice takes the choice back, since it was made for `less narrow` and the
    // text is now `much less narrow`.
    await app.until(`${state} === 'undecided'`);
    // The mark vanishes with the old page. Without it, the next steps could still meet the page
    // that is about to go.
    await app.inPage('globalThis.isOldPage = true; location.reload()');
    await app.until(`!globalThis.isOldPage`);
    await app.press('[role=menu]', 'Decisions');
    await app.press('#decisions .paths', 'a.md');
    await app.until(`${text} === 'much less narrow'`);
    expect(await app.inPage(state)).toBe('undecided');
  },
);

test(
  'once what an agent has decided is merged, the model is in sight again',
  { timeout: 900_000 },
  async () => {
    const { app, folder } = await openDecisions('Wider-foot');
    await app.press('#decisions', 'Let the agent decide');
    const git = gitIn(folder);
    const branchOfAgent = () => git('branch', '--list', 'decide/*', '--format=%(refname:short)');
    await expect.poll(branchOfAgent, { interval: 500 }).not.toBe('');
    const branch = branchOfAgent().trim();
    // Makes the commit that the decision would end in, without touching the files in the folder:
    // its parent is the tip of the agent's branch, its content that of main. The branch points to
    // it only after `update-ref`.
    const decided = git('commit-tree', '-p', branch, '-m', 'Decided', 'main^{tree}').trim();
    git('update-ref', `refs/heads/${branch}`, decided);
    await app.press('[role=menu]', 'Branches');
    await app.press('#branches', branch);
    await app.press('.offers', 'Merge into main');
    await app.until(`document.querySelector('[role=tab][aria-label="Decisions"]') === null`);
  },
);

/** Two branches that differ from "main", each in other files. */
function writeBranches(folder: string): void {
  const git = gitIn(folder);
  const save = () => {
    git('add', '.');
    git('commit', '--quiet', '--message=By hand');
  };
  // Gives both text files the same words and stores the height as a saved value of the model, so
  // one call changes everything that `Wider-foot` and main disagree on.
  const write = (text: string, height: number) => {
    for (const name of ['a.md', 'b.md']) writeFileSync(join(folder, name), text);
    const record = { activeGroup: 'default', groups: { default: { values: { height } } } };
    writeFileSync(join(folder, '.qiv/parameters/bracket.scad.json'), JSON.stringify(record));
  };
  git('init', '--quiet', '--initial-branch=main');
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  writeFileSync(join(folder, 'bracket.scad'), 'height = 20; // [10:100]\ncube([9, 9, height]);\n');
  writeFileSync(join(folder, 'bracket.gcode'), 'G1 X9 E1\n');
  writeFileSync(join(folder, 'notes.md'), 'one\n');
  // This first commit is what both branches start from. A file needs a decision only because each
  // side changes it from here in its own way.
  write('one', 50);
  save();
  git('switch', '--quiet', '--create', 'Without-notes');
  git('rm', '--quiet', 'notes.md');
  save();
  // Starts from main and not from `Without-notes`, so `notes.md` is still there and this branch
  // differs only in texts and height.
  git('switch', '--quiet', '--create', 'Wider-foot', 'main');
  write('wide', 90);
  save();
  git('switch', '--quiet', 'main');
  // Main moves on after both branches have left it. The added line clashes with the deletion of
  // the file, and `narrow` and 75 clash with `wide` and 90.
  writeFileSync(join(folder, 'notes.md'), 'one\ntwo\n');
  write('narrow', 75);
  save();
}

/** Merges the branch in the window, up to what a person has to decide. */
async function openDecisions(branch: string) {
  const project = await openProject();
  const { app } = project;
  // The merge begins only once the app reports the project as saved.
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  await app.press('[role=menu]', 'Branches');
  await app.press('#branches', branch);
  await app.press('.offers', 'Merge into main');
  await app.press('#branches', branch); // folds its offers, or the next test would find these
  await app.press('#branches .waiting', 'Decide');
  return project;
}
