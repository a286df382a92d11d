import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { CodedError, contentDigestOf } from '@zorlen/core';
import {
  createProjectIdentityActor,
  parseProjectIdentityBytes,
  projectIdentityMaxBytes,
  projectIdentityPath,
} from '@zorlen/project';
import type { MachineArtifactReference } from '@zorlen/runtime/machines';
import type { HostServices } from '../parts.ts';

type Files = Pick<ReturnType<HostServices['providerForAgentRoot']>, 'readFile' | 'stat'>;

/** Finds the program of a job, wherever its project lies now. */
export class ProjectArtifacts {
  readonly #services: Pick<HostServices, 'trustedRoots' | 'providerForAgentRoot'>;
  /** The folders of each project, as they were found last. */
  #projectRoots: ReadonlyMap<string, readonly string[]> = new Map();

  constructor(services: Pick<HostServices, 'trustedRoots' | 'providerForAgentRoot'>) {
    this.#services = services;
  }

  async read(artifact: MachineArtifactReference, signal: AbortSignal): Promise<Uint8Array> {
    const { projectId } = artifact;
    const known = this.#projectRoots.get(projectId);
    const bytes = known && (await this.#readIn(known, artifact));
    if (bytes) return bytes;
    signal.throwIfAborted();
    this.#projectRoots = await this.#scan(); // it may have moved
    const found = await this.#readIn(this.#projectRoots.get(projectId) ?? [], artifact);
    if (found) return found;
    // The project may have another id by now. The digest tells its program from those of others.
    for (const [present, roots] of this.#projectRoots) {
      signal.throwIfAborted();
      const renamed = await this.#readIn(roots, { ...artifact, projectId: present });
      if (renamed) return renamed;
    }
    throw new CodedError('MACHINE_ARTIFACT_NOT_FOUND', 'MACHINE_ARTIFACT_NOT_FOUND');
  }

  async #scan(): Promise<Map<string, string[]>> {
    const roots = this.#services.trustedRoots();
    // A project is trusted by itself, or lies in a folder that is.
    const folders = await Promise.all(
      roots.map(async (root) => [root, ...(await childFolders(root))]),
    );
    const found = new Map<string, string[]>();
    const identified = await Promise.all(
      folders
        .flat()
        .map(async (folder) => ({ folder, projectId: await this.#projectIdOf(folder) })),
    );
    for (const { folder, projectId } of identified) {
      if (projectId !== undefined) found.getOrInsertComputed(projectId, () => []).push(folder);
    }
    return found;
  }

  async #projectIdOf(folder: string): Promise<string | undefined> {
    try {
      return await readProjectId(this.#services.providerForAgentRoot(folder));
    } catch {
      return undefined; // it isn't served, or can't be read
    }
  }

  /** Runs work in folders of their own beside the project, and may have made the program there. */
  async #readIn(
    roots: readonly string[],
    { projectId, path, digest }: MachineArtifactReference,
  ): Promise<Uint8Array | undefined> {
    const checkouts = await Promise.all(
      roots.map((root) => childFolders(join(dirname(root), '.qiv', 'checkouts', projectId))),
    );
    for (const folder of [...roots, ...checkouts.flat()]) {
      try {
        const bytes = await this.#services.providerForAgentRoot(folder).readFile(path);
        if (contentDigestOf(bytes) === digest) return bytes;
      } catch {
        // The next one may have it.
      }
    }
    return undefined;
  }
}

async function childFolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
}

/** The id of the project in a folder, if there is one. Nothing is written. */
export async function readProjectId(files: Files): Promise<string | undefined> {
  const refuse = (what: string) => async (): Promise<never> => {
    throw new Error(`Read-only identity lookup cannot ${what} identity.`);
  };
  const { settled } = createProjectIdentityActor(
    { locationKey: 'mounted-project', mode: 'read' },
    {
      async readIdentity(_location, signal) {
        const { size } = await files.stat(projectIdentityPath);
        if (size > projectIdentityMaxBytes) {
          throw new Error('Project identity record exceeds 1024 bytes.');
        }
        signal.throwIfAborted();
        return parseProjectIdentityBytes(await files.readFile(projectIdentityPath));
      },
      mintIdentity: refuse('generate'),
      initializeIdentity: refuse('persist'),
    },
  );
  const result = await settled;
  return result.status === 'resolved' ? result.projectId : undefined;
}
