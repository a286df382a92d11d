import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { CodedError } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import { existsAt } from '../git/files.ts';
import { findProgram } from '../git/program.ts';

/** Fails where something is missing that may come back, before anything is written. A folder on a drive that is away would be made anew. */
export async function assertReady(workspaceRoot: string): Promise<void> {
  if (!(await existsAt(workspaceRoot))) {
    const message = 'The project’s folder isn’t there. Is its drive connected?';
    throw new CodedError('FOLDER_MISSING', message);
  }
  try {
    const git = await findProgram('git');
    // A Mac has a program of that name from the start, which only offers to install the real one.
    const isStandIn = process.platform === 'darwin' && git === '/usr/bin/git';
    if (isStandIn) await promisify(execFile)('/usr/bin/xcode-select', ['--print-path']);
  } catch (cause) {
    throw new RevisionPortError('ENGINE_UNAVAILABLE', withoutGit, { cause });
  }
}

const withoutGit =
  'Install Git to keep a history. It is free: git-scm.com/downloads, or “git” among the packages of your Linux.';
