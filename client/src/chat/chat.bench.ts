// Prints how soon the first letters of an answer stand in the page after the model has begun to send them.

import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startModelServer } from '@zorlen/model-server';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

/**
 * An odd count gives the median a middle value: Math.floor(15 / 2) is 7, the eighth of 15 sorted
 * times.
 */
const ROUNDS = 15;

/**
 * Set by the model's side and read by the loop, so each round must be over before the next one
 * sets it again.
 */
let sentAt = 0;
const server = await startModelServer([
  () => {
    sentAt = Date.now();
    return { text: 'Done. '.repeat(50) };
  },
]);
const home = createHomeFolder();
mkdirSync(join(home, 'data'));
const models = [{ modelId: 'played', providerKind: 'anthropic', contextWindow: 100_000 }];
writeFileSync(join(home, 'data/models.json'), JSON.stringify(models));
const folder = join(home, 'project');
mkdirSync(folder);
writeFileSync(
  join(folder, 'box.jscad.js'),
  `exports.main = () => require('@jscad/modeling').primitives.cube();`,
);
const app = await startApp(home, {
  folder,
  env: { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'any' },
});
await app.openModel('box.jscad.js');
await app.inPage(`Array.from(document.querySelectorAll('.menu button'))
  .find(({ textContent }) => textContent === 'Chat').click()`);
await app.until(`document.querySelector('#chat select')`);

const times: number[] = [];
for (let round = 1; round <= ROUNDS; round += 1) {
  // The page watches before it sends, so the new answer can't slip in unseen. Earlier answers stay
  // on the page: round 3 resolves once a third .markdown element stands there.
  const seenAt = await app.inPage(`new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      const answers = document.querySelectorAll('#chat .markdown');
      if (answers.length < ${round}) return;
      observer.disconnect();
      resolve(Date.now());
    });
    observer.observe(document.querySelector('#chat'), { childList: true, subtree: true });
    document.querySelector('#chat textarea').focus();
    document.execCommand('insertText', false, 'Go on');
    setTimeout(() => document.querySelector('#chat [type=submit]').click());
  })`);
  // Both times come from Date.now(), one in the page and one in this process, so they can be
  // subtracted.
  times.push((seenAt as number) - sentAt);
  // Words said to a running agent would steer it and begin no answer of their own, so the next
  // round waits.
  await app.until(`!document.querySelector('#chat .doing')`);
}
const median = times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)];
console.log(
  `first letters in the page after the model has begun: ${median} ms (${times.join(', ')})`,
);

await app.quit();
await server.close();
rmSync(home, { recursive: true, maxRetries: 5 });
process.exit();
