/*
 * Types source text key by key into the editor of the running application and compares what is in
 * the file afterwards. Each case opens one file, waits until its editor has a language and the
 * focus, and sends the keys through the browser's debugging protocol, so that they meet the
 * editor's real key bindings, completions and indentation.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { debugPage } from '../../../src/main/fixtures/driven-app.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

/**
 * What is typed, with "⌄" where somebody looks at the words that are offered, "⇥" for Tab, "⇤" for Shift+Tab and "⎋" for
 * Escape; and what the file has then.
 */
const sources = {
  'wing.py': [
    '"""A "flat" wing."""\nimport os⌄\nimport re⌄\nimport numpy as np⌄\nspan = 60\nbore = sp⌄⇥\nribs = [\n0,\nspan⌄,\n]\nrise = span⌄⇥# mm',
    '"""A "flat" wing."""\nimport os\nimport re\nimport numpy as np\nspan = 60\nbore = span\nribs = [\n    0,\n    span,\n]\nrise = span # mm',
  ],
  'lamp.ts': [
    'let i\nlet side = i⌄\nmain(() => {\nif (i) {\nrun([\ni,\n]);\n}\n});\nfor⌄⇥i⇥9⇥run(i);',
    'let i\nlet side = i\nmain(() => {\n  if (i) {\n    run([\n      i,\n    ]);\n  }\n});\nfor (let i = 0; i < 9; i++) {\n  run(i);\n}',
  ],
  'lamp.scad': [
    'module lamp(\nh⌄\n) {\ndifference() {\ncube(h);\nsphere(1);\n}\n}\nla⌄⎋⇥⎋⇥⇤= 5;',
    'module lamp(\n  h\n) {\n  difference() {\n    cube(h);\n    sphere(1);\n  }\n}\nla  = 5;',
  ],
  'notes.md': [
    '- one\n- two\n\n1. a\n2. b\n\n<details>Text</details>',
    '- one\n- two\n\n1. a\n2. b\n\n<details>Text</details>',
  ],
} as const;

/**
 * The files are empty at first, so what they contain at the end comes from the typing alone.
 */
const openProject = shareProject({
  prepare(folder) {
    for (const name of Object.keys(sources)) writeFileSync(join(folder, name), '');
  },
});

/**
 * The library marks a list as disabled while it still shows old words and waits for new ones.
 */
const openList = '.cm-tooltip-autocomplete:not(.cm-tooltip-autocomplete-disabled)';
const keyCodes: Readonly<Record<string, number>> = { Enter: 13, Escape: 27, Tab: 9 };

test.each(Object.entries(sources))('%s has what was typed', async (name, [typed, expected]) => {
  const { app, folder } = await openProject();
  const debug = await debugPage(join(dirname(folder), 'data', 'browser', 'DevToolsActivePort'));
  const press = async (key: string, text?: string, modifiers = 0) => {
    const event = { key, windowsVirtualKeyCode: keyCodes[key], modifiers, ...(text && { text }) };
    await debug('Input.dispatchKeyEvent', { type: 'keyDown', ...event });
    await debug('Input.dispatchKeyEvent', { type: 'keyUp', key });
  };
  await app.click(`#files [title="${name}"]`);
  // Focus is tried again on each poll, until the editor with this file's name has it.
  await app.until(`{
    const text = document.querySelector('.cm-content[aria-label="${name}"]');
    text?.focus();
    text?.dataset.language !== undefined && document.activeElement === text;
  }`);
  for (const letter of typed) {
    // This sign types nothing; it makes sure that the list is open when the next key comes. Thus
    // `import os⌄` and a line break checks that Enter doesn't take a word, and `sp⌄⇥` that Tab
    // completes `span`.
    if (letter === '⌄') {
      await app.until(`document.querySelector('${openList}') !== null`);
      await wait(100); // a list that has just opened takes no keys yet
    } else if (letter === '\n') await press('Enter', '\r');
    else if (letter === '⇥') await press('Tab');
    else if (letter === '⇤') await press('Tab', undefined, 8); // with Shift
    else if (letter === '⎋') await press('Escape');
    else await press(letter, letter);
  }
  // No key asks for saving, so this waits for the editor to do it by itself.
  await eventually(() => expect(readFileSync(join(folder, name), 'utf8')).toBe(expected));
});
