import { spawn } from 'node:child_process';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { codeOf } from '@zorlen/core';
import type { Writable } from '../exchange/items.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import { _withFiles, _writeFile } from '../values/files.ts';
import { type PageMeshOptions, htmlPage } from './viewer-page.ts';

export interface ShowOptions extends PageMeshOptions {
  openBrowser?: boolean;
  /** Where the page is written. Without it, it is a new temporary file. */
  path?: string | null;
}
declareOptions<ShowOptions>('show', Infinity, [
  'title',
  'openBrowser',
  'tolerance',
  'angle',
  'edges',
  'path',
]);

/** Shows shapes in the browser, and returns where their page lies. */
export function show(...shapesAndOptions: (Writable | ShowOptions)[]): string {
  const [shapes, options] = _withOptions<Writable, ShowOptions>(shapesAndOptions);
  _opts('show', options);
  const { openBrowser = true, path: given = null, ...pageOptions } = options;
  const page = htmlPage(...shapes, pageOptions);
  const path = given ?? createTemporaryPage();
  _writeFile(path, page, 'show');
  if (openBrowser) _openInBrowser(pathToFileURL(resolve(path)).href);
  return path;
}

/** An empty file that only this person can read. */
function createTemporaryPage(): string {
  return _withFiles('show', (fs) => {
    while (true) {
      const letters = Array.from(crypto.getRandomValues(new Uint8Array(8)), (one) =>
        (one % 36).toString(36),
      );
      const path = join(tmpdir(), `kestrelio-${letters.join('')}.html`);
      try {
        fs.closeSync(fs.openSync(path, 'wx', 0o600));
        return path;
      } catch (error) {
        if (codeOf(error) !== 'EEXIST') throw error;
      }
    }
  });
}

/** Doesn't wait for the browser. Where none opens, the page is there all the same. */
export function _openInBrowser(url: string, system = process.platform): void {
  const [program, words] = _openerOf(url, system);
  try {
    const started = spawn(program, words, {
      detached: true,
      stdio: 'ignore',
      windowsHide: true,
      windowsVerbatimArguments: true,
    });
    started.on('error', () => {});
    started.unref();
  } catch {
    // It couldn't even be tried, such as where a model may start no programs.
  }
}

export function _openerOf(
  url: string,
  system: NodeJS.Platform,
): readonly [program: string, words: string[]] {
  if (system === 'darwin') return ['open', [url]];
  if (system === 'win32') return ['cmd', ['/s', '/c', 'start', '""', '/b', `"${url}"`]];
  return ['xdg-open', [url]];
}
