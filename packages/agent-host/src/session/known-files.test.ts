/*
 * Runs an agent with a scripted model on a real project folder, and checks when writing or
 * deleting a whole file goes through and when it is refused for text that the model hasn't seen.
 * Each answer takes the next step from a list, and the run ends after the list is empty. The
 * verdict is read from the file on disk and, for refusals, from the last message sent to the
 * model.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import { expect, test } from 'vitest';
import { openProject } from '../../../../libs/chat/src/fixtures/project.ts';
import { openAgent } from './fixtures/open-agent.ts';

const targetFile = 'plate.scad';
/**
 * Lines a0 to a5. The edits touch only a1, so a0 shows whether the old text is still there.
 */
const lines = Array.from({ length: 6 }, (_, index) => `a${index};\n`).join('');

const read = (part: object = {}) => ({ name: 'read_file', input: { targetFile, ...part } });
const edit = (oldString: string, newString: string) => ({
  name: 'edit_file',
  input: { targetFile, oldString, newString },
});
const replace = { name: 'create_file', input: { targetFile, content: 'cube(7);\n' } };
const remove = { name: 'delete_file', input: { targetFile } };

/** The person types a line into the file, between two answers of the agent. */
const typing = 'typing';
type Calls = readonly { readonly name: string; readonly input: object }[];
type Step = typeof typing | Calls;

test('a file that begins with a byte order mark is known like others', async () => {
  const { root, registry } = await openProject({ [targetFile]: `\uFEFF${lines}` });
  const left = [[read()], [edit('a1', 'b1')], [replace]];
  const agent = await openAgent({
    rules: [() => ({ calls: left.shift() ?? [], text: 'Done.' })],
    tools: registry,
  });
  await agent.say('run', 'Write it anew');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  expect(await readFile(join(root, targetFile), 'utf8')).toContain('cube(7);');
});

// isKept says whether the old text must survive. A read in the same answer as the write doesn't
// count yet, while the agent's own write counts at once, which lets it replace twice in one
// answer. A deletion asks only for the latest version told, so one line read is enough.
test.each<[what: string, steps: readonly Step[], isKept: boolean]>([
  ['after it has read the file', [[read()], [replace]], false],
  ['over a line that was typed since', [[read()], typing, [replace]], true],
  ['over a file that it has never read', [[replace]], true],
  ['beside its first look', [[read(), replace]], true],
  ['after it has read the line', [[read()], typing, [read()], [replace]], false],
  ['after an edit of its own', [[read()], [edit('a1', 'b1')], [replace]], false],
  ['twice', [[read()], [replace, replace], [replace]], false],
  [
    'after an edit of a text with a line that it doesn’t know',
    [[read()], typing, [edit('a1', 'b1')], [replace]],
    true,
  ],
  [
    'after a look at other lines',
    [[read()], typing, [read({ offset: 2, limit: 2 })], [replace]],
    true,
  ],
  ['after it has read all parts', [[read({ limit: 3 })], [read({ offset: 4 })], [replace]], false],
  ['by a deletion', [[read()], typing, [remove]], true],
  ['by a deletion after a short look', [[read({ limit: 1 })], [remove]], false],
])('the agent writes the whole file %s', async (_what, steps, isKept) => {
  const { root, registry } = await openProject({ [targetFile]: lines });
  const path = join(root, targetFile);
  const left = [...steps];
  const agent = await openAgent({
    rules: [
      async () => {
        // A typing step changes the file and hands out the step after it, so that the typing falls
        // between two answers. In the table it must therefore be followed by calls, not by another
        // typing or the end.
        const step = left.shift();
        if (step !== typing) return step ? { calls: step } : { text: 'Done.' };
        await writeFile(path, `${await readFile(path, 'utf8')}mine;\n`);
        return { calls: left.shift() as Calls };
      },
    ],
    tools: registry,
    definitions: getProviderFacingToolInputSchemas(),
  });
  await agent.say('run', 'Make it 7 mm thick');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  // A deleted file reads as no text, and so counts as not kept.
  const text = await readFile(path, 'utf8').catch(() => '');
  expect(text.includes('a0;')).toBe(isKept);
  if (steps.includes(typing)) expect(text.includes('mine;')).toBe(isKept);
  const last = agent.server.requests.at(-1)!.messages.at(-1)!;
  if (isKept) expect(last.text).toMatch(/Read it (?:again|first)\./);
});
