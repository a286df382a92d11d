import { joinRootedPath } from '@zorlen/core';
import type {
  MachineAcceptedContainer,
  MachineArtifactReference,
  MachineDirectoryEntry,
} from '@zorlen/runtime/machines';
import type { Project } from '../project/project.ts';
import { keepProjectId } from '../project/project-id.ts';

/** A file of the project that a machine can run. */
export interface Program {
  readonly path: string;
  readonly length: number;
  readonly container: MachineAcceptedContainer;
}

const MAX_FOLDERS = 500;
const MAX_PROGRAMS = 50;

/** The programs for a machine in the project, the latest first. */
export async function findPrograms(
  project: Project,
  { descriptor }: MachineDirectoryEntry,
): Promise<readonly Program[]> {
  const { jobs } = descriptor.capabilities;
  if (jobs.type !== 'supported') return [];
  const files = await project.files;
  const found: (Program & { readonly changedAt: number })[] = [];
  const folders = [''];
  for (const folder of folders) {
    for (const { name, type, size, mtimeMs } of await files.readdirWithStats(folder)) {
      const path = joinRootedPath(folder, name);
      const isOwn = !name.startsWith('.') && name !== 'node_modules';
      if (type === 'dir' && isOwn && folders.length < MAX_FOLDERS) folders.push(path);
      const container = type === 'file' ? containerOf(name, jobs.accepts) : undefined;
      if (container) found.push({ path, length: size, container, changedAt: mtimeMs });
    }
  }
  return found.toSorted((a, b) => b.changedAt - a.changedAt).slice(0, MAX_PROGRAMS);
}

/** Programs that simulated machines bring along, by their providers. */
const programsToTry: Readonly<Record<string, () => Promise<string>>> = {
  async 'grbl.simulator'() {
    const { grblDemoProgram } = await import('@zorlen/grbl-plugin/demo-program');
    return grblDemoProgram();
  },
};

export const hasProgramToTry = ({ providerId }: MachineDirectoryEntry): boolean =>
  providerId in programsToTry;

/** Saves the program that the machine brings along in the project, unless there is a file of its name. */
export async function addProgramToTry(
  project: Project,
  { providerId }: MachineDirectoryEntry,
): Promise<void> {
  const files = await project.files;
  const name = 'sign.nc';
  if (await files.exists(name)) return;
  await files.writeFile(name, await programsToTry[providerId]!());
}

/** Returns the format whose ending says most: "part.gcode.3mf" is no plain ".3mf". */
function containerOf(
  name: string,
  accepts: readonly MachineAcceptedContainer[],
): MachineAcceptedContainer | undefined {
  let best: { container: MachineAcceptedContainer; length: number } | undefined;
  for (const container of accepts) {
    for (const ending of container.extensions ?? []) {
      if (!name.toLowerCase().endsWith(ending) || ending.length <= (best?.length ?? 0)) continue;
      best = { container, length: ending.length };
    }
  }
  return best?.container;
}

/** Names exactly this content: once the file has changed, the job is refused. */
export async function referTo(
  project: Project,
  { path, container }: Program,
): Promise<MachineArtifactReference> {
  const [projectId, content] = await Promise.all([
    keepProjectId(project),
    contentOf(project, path),
  ]);
  return {
    projectId,
    path,
    ...content,
    mediaType: container.mediaType,
    contract: container.contract,
    selectedMember:
      container.payloadSelection === 'plate' ? (container.requiredMembers[0] ?? path) : path,
  };
}

/** What a program's file holds now. */
export async function contentOf(
  project: Project,
  path: string,
): Promise<Pick<MachineArtifactReference, 'digest' | 'length'>> {
  const files = await project.files;
  const [{ [path]: hash }, { size }] = await Promise.all([
    files.hashFiles([path]),
    files.stat(path),
  ]);
  return { digest: `sha256:${hash!}`, length: size };
}
