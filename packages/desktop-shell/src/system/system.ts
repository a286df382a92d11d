/*
 * Puts the `System` together from the platform's commands and the help of the pages. Lists of
 * commands go to `runFirst`, which rejects when none works, while `printers` reads what its
 * command prints.
 */
import type { System } from '../contract.ts';
import { outputOf, runFirst } from './commands.ts';
import { keepAwake } from './keep-awake.ts';
import { platform } from './platform.ts';
import { previewFile } from './preview-file.ts';
import { relaunch } from './relaunch.ts';

/** What the system needs the pages or their browser for. */
export interface PageHelp extends Pick<System, 'copyText' | 'workAreas'> {
  warn(message: string): void;
  /**
   * Only the built-in `relaunch` uses it; one that is passed in gets just the arguments.
   */
  readonly restartEnvironment?: Readonly<Record<string, string>> | undefined;
  relaunch?: System['relaunch'] | undefined;
}

export function createSystem({
  copyText,
  workAreas,
  warn,
  restartEnvironment = {},
  relaunch: ownRelaunch = (args) => relaunch(args, restartEnvironment),
}: PageHelp): System {
  return {
    // The commands are the fallback for when the page can't copy.
    copyText: (text) => copyText(text).catch(() => runFirst(platform.copyText, text)),
    openExternal,
    revealFile: (path) => runFirst(platform.revealFile(path)),
    previewFile: (path) => previewFile(path, warn),
    printers,
    print: (pdf, printer) => runFirst([platform.print(printer)], pdf),
    keepAwake: () => keepAwake(warn),
    workAreas,
    residentBytes: platform.residentBytes,
    relaunch: ownRelaunch,
  };
}

async function printers(): Promise<string[]> {
  const list = await outputOf(platform.printers);
  // A failed command counts as no printers. The filter drops the empty text after the last line
  // break.
  return list?.succeeded ? list.text.split(/\r?\n/).filter(Boolean) : [];
}

async function openExternal(url: string): Promise<void> {
  // Throws for text without a scheme, and lowercases the protocol, so `HTTPS:` passes.
  const { protocol } = new URL(url);
  // Other addresses can start programs.
  if (!['http:', 'https:', 'mailto:'].includes(protocol)) {
    throw new Error(`Qiv opens web and mail addresses outside, but no "${protocol}" ones.`);
  }
  await runFirst(platform.openUrl(url));
}
