import { readFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';

// Each file comes after those that it uses while it loads.
const FILES = [
  '../wire/run-handler.ts',
  '../wire/values.ts',
  '../wire/frames.ts',
  '../wire/links.ts',
  '../wire/fetch-part.ts',
  '../wire/web-socket-link.ts',
  './old-link.ts',
  '../page/page-port.ts',
  '../page/bridge.ts',
  '../page/answer-main.ts',
  '../page/modal.ts',
  '../page/message-box.ts',
  '../page/path-chooser.ts',
  '../page/outside-links.ts',
  '../page/hold-window.ts',
  '../page/offer-files.ts',
  '../page/lost-page.ts',
  '../page/report-place.ts',
  '../page/carry-storage.ts',
  '../page/splash.ts',
  '../page/start.ts',
];

/**
 * The page's side of the shell as one classic script, because only such a script runs before
 * everything else in a page. The files share one scope, so their names must differ.
 */
export function buildPageScript(): string {
  return joinScripts(FILES);
}

/** Gives one classic script, which runs `last` in the end. The files stand beside this one's folder. */
export function joinScripts(files: readonly string[], last = ''): string {
  return withoutWarnings(() => {
    const sources = files.map((file) => {
      const source = readFileSync(new URL(file, import.meta.url), 'utf8');
      return stripTypeScriptTypes(source)
        .replaceAll(/^import [^;]*;/gm, '')
        .replaceAll(/^export /gm, '');
    });
    return `(() => {\n'use strict';\n${sources.join('\n')}\n${last}\n})();\n`;
  });
}

// Node.js strips the types of every file of this program in silence, but warns when it is asked to.
function withoutWarnings<Result>(action: () => Result): Result {
  const { emitWarning } = process;
  process.emitWarning = () => {};
  try {
    return action();
  } finally {
    process.emitWarning = emitWarning;
  }
}
