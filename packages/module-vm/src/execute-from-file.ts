import { open, readdir, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { codeOf } from '@zorlen/core';
import { importModule, type ExecutedModule } from './execute-code.ts';

const executeFilePrefix = 'qiv-model-';
let executions = 0;

export async function executeCodeFromFile(code: string): Promise<ExecutedModule> {
  const folder = await realpath(tmpdir()); // stack frames carry the folder's real name
  if (executions === 0) removeAbandonedFiles(folder).catch(() => undefined); // the next process tries again
  executions += 1;
  const random = Math.random().toString(36).slice(2, 10);
  const name = `${executeFilePrefix}${process.pid}-${executions}-${random}.mjs`;
  const path = join(folder, name);
  const entryUrl = pathToFileURL(path).href;

  // Others may write to the folder too: nothing that is there already is used, and nobody else reads it.
  const file = await open(path, 'wx', 0o600);
  try {
    await file.writeFile(code).finally(() => file.close());
    return await importModule(entryUrl);
  } finally {
    await removeIfAllowed(path); // the model has run all the same
  }
}

/** A process that is ended while its model runs, such as for an endless loop, leaves the model's file behind. */
async function removeAbandonedFiles(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const [, pid] = name.startsWith(executeFilePrefix) ? name.split(/\D+/) : [];
    if (pid && !isRunning(Number(pid))) await removeIfAllowed(join(folder, name));
  }
}

function removeIfAllowed(path: string): Promise<void> {
  return rm(path, { force: true }).catch(() => undefined);
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return codeOf(error) !== 'ESRCH'; // it may be another person's
  }
}
