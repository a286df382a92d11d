/*
 * Drives the application through one long story against played services of the maker: work without
 * an account, a sign-in as ada, a restart, a sign-out and a sign-in as bob. The steps build on
 * each other, since the home folder, the model file and the counters of the services last through
 * both starts. The browser helper stands between the application and the sign-in page: it catches
 * the address that is opened, and hands the page's link to the registered program.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { eventually } from '@zorlen/core/testing';
import { resultOf, wishOf } from '@zorlen/model-server';
import type { Rule } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { say, send, untilInChat } from '../fixtures/chat-in-app.ts';
import { createHomeFolder, partsShown, startApp } from '../fixtures/driven-app.ts';
import { startMakerServices } from '../fixtures/maker-services.ts';

const unfinished = 'Let me think';

/**
 * "Look for nuts" takes two requests, hence the two charges expected below: the first has no
 * search result and gets a call of `web_search`, the second carries the result and gets text.
 * "Think" stalls, so its call stays open.
 */
const searching: Rule = (request) => {
  if (wishOf(request) === 'Think') {
    return { text: `${unfinished} about it`, fault: { after: 5, type: 'stall' } };
  }
  const found = resultOf(request, 'web_search');
  return found
    ? { text: `The web says: ${JSON.stringify(found)}` }
    : { calls: [{ name: 'web_search', input: { query: 'nuts' } }] };
};

const patient = { timeout: 900_000 }; // it starts the application twice, and each of the services

test('who signs in gets all of the maker’s services, until they sign out', patient, async () => {
  const services = await startMakerServices([searching]);
  onTestFinished(services.close);
  const { engine, models } = services;
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const browser = playBrowser(home);
  const folder = join(home, 'project');
  for (const path of [folder, join(home, 'data')]) mkdirSync(path);
  const model = { modelId: 'paid', providerKind: 'anthropic', contextWindow: 100_000 };
  writeFileSync(join(home, 'data', 'models.json'), JSON.stringify([model]));
  const write = (name: string) =>
    writeFileSync(
      join(folder, 'post.kcl'),
      `${name} = startSketchOn(XY) |> circle(center = [0, 0], radius = 5) |> extrude(length = 9)`,
    );
  write('post');
  const choices = {
    folder,
    env: {
      PATH: `${browser.programs}:${process.env['PATH']}`,
      QIV_API_ORIGIN: services.origin,
      QIV_ENGINE_PROXY: engine.url,
    },
  };
  let app = await startApp(home, choices);
  // Reads `app` when the test ends, so it quits whichever start came last.
  onTestFinished(() => app.quit());
  const shows = (name: string) => app.until(`${partsShown}?.includes('${name}')`);
  const signedInAs = (person: string) =>
    app.until(`[...document.querySelectorAll('[role=menu] button')]
      .some(({ textContent }) => textContent === 'Sign out ${person}@example.org')`);
  const backupSays = (text: string) =>
    app.until(`document.querySelector('#backup-state')?.textContent === ${JSON.stringify(text)}`);

  await app.openModel('post.kcl');
  await shows('post');
  expect(engine.seen.commands).toBe(0);
  await app.press('[role=menu]', 'Sign in');
  const link = await browser.signIn('ada');
  // Replaces everything from `state=` on. Such a link must sign nobody in, and must leave the
  // sign-in under way intact, since the true link has to work right after it.
  await browser.openLink(link.replace(/state=.*/, 'state=made-up-by-somebody'));
  expect(services.signedIn()).toEqual([]);
  await browser.openLink(link);
  await signedInAs('ada');
  // A link that has been used brings no second sign-in.
  await browser.openLink(link);
  expect(services.signedIn()).toEqual(['ada']);

  await eventually(() => expect(engine.seen.mints).toBe(1));
  write('pillar');
  await shows('pillar');
  expect(engine.seen.commands).toBeGreaterThan(0);
  await say(app, 'Look for nuts', 'About nuts');
  expect(models.charges.size).toBe(2);
  await app.press('[role=menu]', 'Backup');
  await app.press('#backup', 'Qiv’s cloud');
  await backupSays('Backed up');
  await send(app, 'Think'); // this call is never finished
  // The answer has to have begun before the application quits, or there would be nothing
  // unfinished to resume later.
  await untilInChat(app, `document.querySelector('#chat').innerText.includes('${unfinished}')`);

  await app.quit();
  app = await startApp(home, choices);
  await signedInAs('ada');
  await app.press('[role=menu]', 'Sign out');
  await eventually(() => expect(services.signedIn()).toEqual([]));
  // Taken after the sign-out, so one more command would show that the engine is still used.
  const { commands } = engine.seen;
  write('column');
  await shows('column');
  expect(engine.seen.commands).toBe(commands);
  await backupSays('Not backed up');
  await untilInChat(app, `document.querySelector('.setup .sign-in-button') !== null`);

  await app.click('.setup .sign-in-button');
  await browser.openLink(await browser.signIn('bob'));
  await signedInAs('bob');
  await backupSays('Backed up');
  await untilInChat(app, `document.querySelector('.setup') === null`);
  await app.press('#chat', 'Resume');
  // The unfinished call was begun as ada, so bob can't carry it on by resuming.
  await app.until(`document.querySelector('#chat').innerText.includes('Another account funded')`);
});

/** Plays the person's own browser, and the system that opens links by what is registered for them. */
function playBrowser(home: string) {
  const programs = join(home, 'programs');
  const opened = join(home, 'opened');
  mkdirSync(programs);
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" > '${opened}'\n`, {
    mode: 0o700,
  });
  return {
    /** The folder that has to be the first one where programs are looked for. */
    programs,
    /** Signs in at the page that the application has opened. Returns the link that leads back. */
    async signIn(person: string): Promise<string> {
      // Reading throws while the file isn't there yet, and that too is tried again.
      const address = await eventually(() => {
        const text = readFileSync(opened, 'utf8');
        expect(text).toMatch(/\n$/); // the shell makes the file before it writes
        return text.trim();
      });
      // Otherwise the next sign-in would read this old address at once.
      rmSync(opened);
      const page = await (await fetch(`${address}&as=${person}`)).text();
      // Changes the first `&amp;` only, which does for a link with two parameters.
      return /href="([^"]*)"/.exec(page)![1]!.replace('&amp;', '&');
    },
    async openLink(link: string): Promise<void> {
      const entry = join(home, '.local/share/applications/qiv-links.desktop');
      const [, command = ''] = /^Exec=(.*)$/m.exec(readFileSync(entry, 'utf8'))!;
      // Splits at each space, so no path in the entry may contain one. `%u` becomes the link only
      // as a whole word.
      const [program, ...args] = command.split(' ').map((part) => (part === '%u' ? link : part));
      await promisify(execFile)(program!, args, { env: { HOME: home, PATH: process.env['PATH'] } });
    },
  };
}
