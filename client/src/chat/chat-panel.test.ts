/*
 * Drives the real application through one long conversation, with a local model server that
 * answers by rules instead of a model. Each rule looks at the person's last wish and the results
 * so far, and returns the next calls or the closing words. The steps build on each other: the
 * plate is made thicker, exported, and finally replaced by a lid, so their order can't be changed
 * freely. At the end a second start with the same home folder shows that the chat was kept.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { resultOf, startModelServer, thickerPlate, wishOf, type Rule } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

/**
 * Gives undefined while the chat has no messages on the page, so that a wait can go on instead of
 * failing.
 */
const said = `document.querySelector('#chat .messages')?.innerText`;

/**
 * Answers every request that reaches it, unlike the two rules below, which return undefined for
 * other wishes. That is why it stands last in the test's list.
 */
const exportsPlate: Rule = (request) => {
  if (resultOf(request, 'export_model')) return { text: 'Here it is.' };
  // 'Give me a print program' leads to G-code with ABS on a Cool Plate, a pair chosen to bring up
  // the notice that the test waits for.
  const wanted = wishOf(request).endsWith('program')
    ? { to: 'gcode', options: { material: 'ABS', plate: 'Cool Plate' } }
    : { to: 'stl' };
  const input = { targetFile: 'plate.jscad.js', ...wanted };
  return { calls: [{ name: 'export_model', input }] };
};

/** Asks to leave the project, and then a question, whatever the person says to the first. */
const asksTwice: Rule = (request) => {
  if (wishOf(request) !== 'Find a screw') return undefined;
  // The latest step is looked for first: the refused command may still be among the results once
  // the question is answered, and would make the rule ask again.
  const answer = resultOf(request, 'ask_questions');
  if (answer) return { text: `Then an ${JSON.stringify(answer['answers'])}.`, pause: 20 };
  if (resultOf(request, 'shell')?.['status'] === 'not-started') {
    const input = { questions: [{ question: 'Which one do you have?', options: ['M3'] }] };
    return { calls: [{ name: 'ask_questions', input }] };
  }
  // The domain makes the command ask for approval. The test denies it, so the command comes back
  // as 'not-started' and the question follows.
  const input = { command: 'curl example.com', domains: ['example.com'], reason: 'To look.' };
  return { thinking: 'I look in the shop.', calls: [{ name: 'shell', input }] };
};

const replacesPlate: Rule = (request) => {
  if (wishOf(request) !== 'Make a lid instead') return undefined;
  if (resultOf(request, 'delete_file')) return { text: 'There it is.' };
  const content = `import { primitives } from '@jscad/modeling';
    export const main = () => Object.assign(primitives.cuboid({ size: [9, 9, 1] }), { name: 'Lid' });`;
  // Both calls come in one answer, so for a moment the project has lost the model that is on
  // display.
  return {
    calls: [
      { name: 'delete_file', input: { targetFile: 'plate.jscad.js' } },
      { name: 'create_file', input: { targetFile: 'lid.jscad.js', content } },
    ],
  };
};

test('a person asks, sees what the agent does, and the model follows', async () => {
  const server = await startModelServer([asksTwice, replacesPlate, thickerPlate, exportsPlate]);
  onTestFinished(server.close);
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  mkdirSync(join(home, 'data'));
  const path = join(folder, 'plate.jscad.js');
  // The part's name is made from the thickness, so that waiting for '4 mm' and later '9 mm' proves
  // that the model was built anew.
  writeFileSync(
    path,
    `import { primitives } from '@jscad/modeling';
    const thickness = 4;
    export const main = () =>
      Object.assign(primitives.cuboid({ size: [9, 9, thickness] }), { name: thickness + ' mm' });`,
  );
  const models = [{ modelId: 'played', providerKind: 'anthropic', contextWindow: 100_000 }];
  writeFileSync(join(home, 'data/models.json'), JSON.stringify(models));
  const env = { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'any' };
  // Used twice with the same home folder, so that the second start finds what the first has
  // stored.
  const start = async () => {
    const app = await startApp(home, { folder, env });
    onTestFinished(app.quit);
    return app;
  };

  const app = await start();
  await app.openModel('plate.jscad.js');
  await app.until(`${partsShown}?.endsWith('4 mm')`);
  const openChat = `Array.from(document.querySelectorAll('.menu button'))
    .find(({ textContent }) => textContent === 'Chat')
    .click()`;
  await app.inPage(openChat);
  await app.until(`document.querySelector('#chat select')?.value === 'played'`);
  // A script can't use the file dialog, so the list of files comes from a DataTransfer. Setting it
  // fires no event, hence the change event by hand.
  await app.inPage(`{
    const given = new DataTransfer();
    given.items.add(new File(['%PDF-1.7'], 'plate.pdf'));
    const chooser = document.querySelector('#chat input[type=file]');
    chooser.files = given.files;
    chooser.dispatchEvent(new Event('change'));
  }`);
  await app.until(`document.querySelector('#chat .composer .file') !== null`);
  const endOf = (place: string) =>
    `document.querySelector('${place}').getBoundingClientRect().bottom`;
  const isWithin = `${endOf('#chat [type=submit]')} < ${endOf('#chat .composer')}`;
  expect(await app.inPage(isWithin)).toBe(true); // else it may lie below the window
  // Inserts the words as typing would, so that the composer gets its input event. They stand
  // within single quotes in the script and so mustn't hold an apostrophe.
  const say = async (words: string) => {
    await app.inPage(`document.querySelector('#chat textarea').focus()`);
    await app.inPage(`document.execCommand('insertText', false, '${words}')`);
    await app.click('#chat .composer [type=submit]:enabled');
  };
  await say('Make the plate 5 mm thicker');
  await app.until(`${partsShown}.endsWith('9 mm')`);
  await app.until(`${said}.includes('The plate is 9 mm thick now')`);
  expect(readFileSync(path, 'utf8')).toContain('thickness = 9;');
  // The attached PDF has to reach the model with the very first request, and not just appear in
  // the chat.
  expect(server.requests[0]!.messages).toContainEqual(expect.objectContaining({ files: 1 }));
  await app.until(`document.querySelector('#chat .words .file').innerText === 'plate.pdf'`);

  // Opens the call that counts inserted lines, whose diff must show the old thickness as deleted.
  await app.click('#chat .call:has(ins) summary');
  await app.until(`document.querySelector('#chat .cm-deletedChunk')?.innerText.includes('= 4;')`);

  await say('Give me an STL');
  await app.press('#chat .call', 'Save as');
  await app.until(`document.body.innerText.includes('Saved plate.stl ')`);
  expect(existsSync(join(folder, 'plate.stl'))).toBe(true);
  await app.until(`${said}.includes('Here it is')`);
  const notice = `document.querySelector('#notice').innerText`;
  expect(await app.inPage(notice)).not.toContain('may have changed since');
  const asExported = readFileSync(path, 'utf8');
  // Changes the plate behind the chat's back. Saving the earlier export again must now warn, while
  // the first save above had to stay without that warning.
  writeFileSync(path, asExported.replace('[9, 9,', '[12, 9,'));
  await app.press('#chat .call', 'Save as STL');
  await app.until(`${notice}.includes('may have changed since')`);
  // Put back, so that the steps that follow work with the plate as it was exported.
  writeFileSync(path, asExported);

  await say('Give me a print program');
  await app.press('#chat .call', 'Save as G-code');
  await app.until(`${notice}.includes('ABS isn\\'t made for')`);
  // Counts the answers, as the one to the STL wish is still on the page and would satisfy a plain
  // search.
  await app.until(`${said}.match(/Here it is/g).length === 2`);

  // Records each text that the place for screen readers gets. It must be listening before the next
  // wish is sent, or the first texts would be missed.
  await app.inPage(`{
    window.heard = [];
    const place = document.querySelector('#chat > .spoken');
    const hear = () => heard.push(place.lastElementChild.textContent);
    new MutationObserver(hear).observe(place, { subtree: true, childList: true, characterData: true });
  }`);
  await say('Find a screw');
  const refusal = `document.querySelector('#chat .approval footer button')`;
  await app.until(refusal);
  expect(await app.inPage(said)).toContain('I look in the shop.');
  // The focus is put on a button that goes away with its card, so the test can see where it lands
  // afterwards.
  await app.inPage(`${refusal}.focus()`);
  await app.press('#chat .ask', 'Don’t allow');
  await app.until(`document.querySelector('#chat .ask legend')`);
  await app.until(`document.activeElement.matches('#chat textarea')`); // and not before all calls
  // The question is answered from the composer with words that aren't among its options.
  await say('M5 from the shop');
  await app.until(`/Then an .*M5 from the shop/.test(heard.at(-1))`);
  const heard = (await app.inPage(`heard`)) as readonly string[];
  const begun = heard.filter((text) => text.startsWith('Then'));
  // The same text may be heard more than once, but an answer spoken while it still grows would add
  // shorter versions and make the set larger.
  expect(new Set(begun).size).toBe(1); // none of its beginnings

  await say('Make a lid instead');
  await app.until(`${partsShown}?.endsWith('Lid')`); // in place of what was left of the plate
  expect(await app.inPage(`document.querySelector('#chat .messages') !== null`)).toBe(true);
  // The first run has to end before the second one opens the same home folder.
  await app.quit();

  const again = await start();
  await again.until(partsShown);
  await again.inPage(openChat);
  await again.until(`${said}?.includes('The plate is 9 mm thick now')`);
  const title = `document.querySelector('#chat .title').textContent`;
  // The chat is still named after its first message, not after a later one.
  expect(await again.inPage(title)).toBe('Make the plate 5 mm thicker');
});
