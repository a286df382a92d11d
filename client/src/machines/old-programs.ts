import { joinRootedPath } from '@zorlen/core';
import type { MachineJob } from '@zorlen/runtime/machines';
import type { Project } from '../project/project.ts';
import { isOver } from './words.ts';

const KEPT_MILLISECONDS = 24 * 60 * 60 * 1000;
const folderOfPrograms = '.qiv/artifacts';

/** What a program is sliced under here. The agent's exports lie in the same folder, and go by other names. */
export const newCallId = (id: string) => `print-${id}`;

const uuid = String.raw`[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}`;
/** Of one print there may be two folders: it is sliced again once its filaments are known. */
const callPattern = new RegExp(`^(print-)?(${uuid})(?:-filaments)?__`);

/**
 * The folders with programs that were sliced for jobs which ended more than a day ago. Earlier versions gave them names that
 * an agent's export may have as well, so of these there has to be a job that the person asked for.
 */
export function oldPrograms(
  folders: readonly { readonly name: string; readonly mtimeMs: number }[],
  jobs: readonly MachineJob[],
  now: number,
): readonly string[] {
  const isOld = (time: number) => now - time > KEPT_MILLISECONDS;
  const callOf = (folder: string) => callPattern.exec(folder)?.[2];
  const jobsByCall = Map.groupBy(
    jobs.filter(({ artifact }) => artifact.path.startsWith(`${folderOfPrograms}/`)),
    ({ artifact }) => callOf(artifact.path.slice(folderOfPrograms.length + 1)),
  );
  return folders.flatMap(({ name, mtimeMs }) => {
    const [, isOurs, call] = callPattern.exec(name) ?? [];
    if (call === undefined || !isOld(mtimeMs)) return [];
    const own = jobsByCall.get(call) ?? [];
    const isDone = own.every((job) => isOver(job) && isOld(Date.parse(job.updatedAt)));
    const isKnown =
      isOurs !== undefined || own.some(({ requestedBy }) => requestedBy.kind === 'user');
    return isDone && isKnown ? [name] : [];
  });
}

export async function removeOldPrograms(
  project: Project,
  jobs: readonly MachineJob[],
): Promise<void> {
  const files = await project.files;
  const folders = await files.readdirWithStats(folderOfPrograms);
  for (const name of oldPrograms(folders, jobs, Date.now())) {
    const folder = joinRootedPath(folderOfPrograms, name);
    for (const file of await files.readdir(folder))
      await files.unlink(joinRootedPath(folder, file));
    await files.rmdir(folder);
  }
}
