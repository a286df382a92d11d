/*
 * Drives the running application through its provider form against two local model servers, from a
 * refused key to a chat that changes and builds a model, and then on to the second server. `fill`
 * sets the form's fields inside the page, and `filesWith` searches the home folder for a key. The
 * steps build on each other: saving the second provider is what removes the first one's key, which
 * the search at the end confirms.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { resultOf, startModelServer, thickerPlate, type Rule } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { say, untilInChat } from './fixtures/chat-in-app.ts';
import { createHomeFolder, startApp, type DrivenApp } from './fixtures/driven-app.ts';

/**
 * The keys differ so that a search of the disk tells whose key was left behind.
 */
const keys = { listing: 'sk-of-the-first-server', silent: 'sk-of-the-other-server' };

// Each wait has its own limit, and a busy machine needs long for all of them.
const options = { timeout: 900_000 };

/** Builds the model, too, before it says that the plate is thicker. */
const buildsPlate: Rule = async (request) => {
  // Passes tool calls on unchanged, as well as an empty answer, which leaves the request to the
  // next rule. A closing text is held back until the request carries a result of `evaluate_model`:
  // the first time the call goes out in its place, and the next request, which has the result,
  // gets the text.
  const answer = await thickerPlate(request);
  const isDone = answer && !('calls' in answer) && !resultOf(request, 'evaluate_model');
  const call = { name: 'evaluate_model', input: { targetFile: 'plate.scad' } };
  return isDone ? { calls: [call] } : answer;
};

test(
  'a person sets up who answers, and changes it, without leaving the window',
  options,
  async () => {
    const greet = (text: string) => () => ({ text });
    const models = [{ id: 'small' }, { id: 'large', context_length: 200_000 }];
    const listing = await startModelServer([buildsPlate, greet('I am the first.')], {
      key: keys.listing,
      models,
      isStrict: true,
    });
    onTestFinished(listing.close);
    // No models are named for this server, and the form later asks for a typed name where it
    // offered a choice before.
    const silent = await startModelServer([greet('I am the other.')], {
      key: keys.silent,
      path: '/api/v3',
    });
    onTestFinished(silent.close);
    const home = createHomeFolder();
    // Vitest runs these hooks in reverse order, so the application has quit before its folder
    // goes. Removal is retried, as files may still be held for a moment.
    onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
    const path = join(home, 'Documents', 'Qiv', 'plate.scad'); // opened at once, so that no example is built
    // Not recursive, so `createHomeFolder` has to have made `Documents` already.
    mkdirSync(dirname(path));
    writeFileSync(path, 'thickness = 5;\ncube([20, 30, thickness]);\n');

    const app = await startApp(home, { args: [path] });
    onTestFinished(app.quit);
    await app.until(`document.body.textContent.includes('View of plate.scad')`);
    await untilInChat(app, 'true');
    await fill(app, 'Kind', 'other');
    // `host` keeps the port but drops the scheme, which the form has to supply.
    await fill(app, 'Address', `${new URL(listing.url).host}/v1`); // as people write it
    await fill(app, 'Key', 'wrong');
    await app.press('.setup', 'Next');
    await app.until(`document.querySelector('.setup').innerText.includes('refuses this key')`);
    await fill(app, 'Key', keys.listing);
    // Focus is put on the button so that the next wait proves that the form itself moves it to the
    // model field.
    await app.inPage(`document.querySelector('.setup [type=submit]').focus()`);
    await app.press('.setup', 'Next');
    await app.until(`document.activeElement.labels?.[0].textContent.startsWith('Model')`);
    await fill(app, 'Model', 'large');
    await app.press('.setup', 'Save');
    await say(app, 'Hello', 'I am the first.');
    expect(listing.requests.at(-1)).toMatchObject({ model: 'large' });
    await say(app, 'Make the plate 5 mm thicker', 'is 10 mm thick now');
    // 5 mm and 5 mm more make 10.
    expect(readFileSync(path, 'utf8')).toContain('thickness = 10;');
    // `buildsPlate` gives its text only after the build, so the last request must hold the result.
    const built = resultOf(listing.requests.at(-1)!, 'evaluate_model');
    expect(built).toMatchObject({ status: 'ready' });

    // Setting `value` from a script fires no event, so `change` is sent by hand. The block's last
    // expression is what `until` waits for.
    await app.until(`{
    const choice = document.querySelector('#chat [aria-label="Who answers"]');
    choice.value = 'set-up:';
    choice.dispatchEvent(new Event('change', { bubbles: true }));
    document.querySelector('.setup [type=text]') !== null;
  }`);
    await fill(app, 'Address', `${silent.url}/api/v3/`);
    await fill(app, 'Key', keys.silent);
    await app.press('.setup', 'Next');
    await fill(app, 'Name of the model', 'typed');
    await app.press('.setup', 'Save');
    await say(app, 'And now?', 'I am the other.');

    // The page may learn that there is a key, but not the key itself.
    const told = await app.inPage(
      'Promise.all([qivPage.readProvider(), qivPage.listModels()]).then(JSON.stringify)',
    );
    expect(told).toContain('"hasKey":true');
    expect(told).not.toContain(keys.silent);
    await app.quit();
    // The second key may lie in the vault's file and nowhere else, such as in a log or in
    // `provider.json`.
    expect(filesWith(home, keys.silent).map((path) => basename(path))).toEqual(['secrets.json']);
    expect(filesWith(home, keys.listing)).toEqual([]); // it went with its server
  },
);

/**
 * Tries again until the field holds the value. A missing field yields `undefined`, and a select
 * without such an option drops the assignment, so both keep it waiting. Labels are matched by
 * their beginning: `Model` doesn't find `Name of the model`.
 */
async function fill(app: DrivenApp, label: string, value: string): Promise<void> {
  await app.until(`{
    const labels = [...document.querySelectorAll('.setup label')];
    const label = labels.find((one) => one.textContent.startsWith(${JSON.stringify(label)}));
    const field = label?.querySelector('input, select');
    if (field) field.value = ${JSON.stringify(value)};
    for (const type of ['input', 'change']) field?.dispatchEvent(new Event(type, { bubbles: true }));
    field?.value === ${JSON.stringify(value)};
  }`);
}

/**
 * Compares bytes without decoding, so binary files are searched as well.
 */
function filesWith(folder: string, text: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => readFileSync(path).includes(text));
}
