/*
 * Gives nameScripts a small made-up bundle and reads the addresses back from the document that it
 * returns. The entry imports the view, which imports the shared script, while the chat is imported
 * only dynamically and must not appear.
 */
import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { nameScripts } from './page-document.ts';

test('the document names all scripts that its first one needs, and none that wait', () => {
  const output = (
    entryPoint: string | undefined,
    ...imports: [string, 'dynamic-import' | 'import-statement'][]
  ) => ({
    ...(entryPoint && { entryPoint }),
    imports: imports.map(([path, kind]) => ({ path, kind })),
    exports: [],
    inputs: {},
    bytes: 0,
  });
  const document = nameScripts(
    '<title>Qiv</title><script type="module" src="/index.js"></script>',
    {
      entry: resolve('/program/client/src/index.tsx'),
      outputs: {
        'built/scripts/shared-1.js': output(undefined),
        'built/scripts/view-2.js': output(undefined, [
          'built/scripts/shared-1.js',
          'import-statement',
        ]),
        'built/scripts/chat-3.js': output('client/src/chat/panel.tsx'),
        'built/scripts/index-4.js': output(
          'client/src/index.tsx',
          ['built/scripts/view-2.js', 'import-statement'],
          ['built/scripts/chat-3.js', 'dynamic-import'],
        ),
      },
      folder: '/program',
      root: '/program/built',
    },
  );
  // The links come first, because they go in behind the title, in the order in which the imports
  // are found: index-4, view-2, shared-1. The last address is that of the script tag, where
  // "/index.js" was replaced.
  const addresses = document.matchAll(/(?:href|src)="([^"]*)"/g).map(([, address]) => address);
  expect([...addresses]).toEqual([
    '/scripts/index-4.js',
    '/scripts/view-2.js',
    '/scripts/shared-1.js',
    '/scripts/index-4.js',
  ]);
});
