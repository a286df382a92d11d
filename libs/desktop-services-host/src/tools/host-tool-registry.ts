import {
  toolNames,
  type SkillMetadata,
  type ToolInvocation,
  type ToolRegistry,
  type ToolResult,
} from '@zorlen/chat';
import type { AgentProject } from '../parts.ts';
import { openFolderTools, type FolderToolsOptions } from './folder-tools.ts';
import { invokePrepareKernel, type PrepareKernel } from './prepare-kernel.ts';

export interface HostToolRegistryOptions extends Omit<
  FolderToolsOptions,
  'folder' | 'projectId' | 'ownBranch'
> {
  readonly projectId: string;
  /** The folders of runs that don't work in the project folder itself. */
  readonly checkouts: AgentProject['checkouts'];
  readonly prepareKernel?: PrepareKernel;
  /** The id of the project that lies in a folder, if one does. Without it, all folders are the same project's. */
  readonly projectIdOf?: (folder: string) => Promise<string | undefined>;
}

interface RootedRegistry {
  readonly tools: ReturnType<typeof openFolderTools>;
  readonly projectId: string | undefined;
}

/** The tools of a project's agents. Each call works in the folder of its run. */
export function createHostToolRegistry(options: HostToolRegistryOptions): ToolRegistry & {
  /** Returns the skills that the agent can read where a run works. */
  skillsFor(runId: string): Promise<readonly SkillMetadata[]>;
  dispose(): void;
} {
  const registry = new HostToolRegistry(options);
  return {
    invoke: (invocation) => registry.invoke(invocation),
    skillsFor: (runId) => registry.skillsFor(runId),
    dispose: () => registry.dispose(),
  };
}

class HostToolRegistry {
  readonly #options: HostToolRegistryOptions;
  /** The tools by the folder that they work in. */
  readonly #rooted = new Map<string, RootedRegistry>();

  constructor(options: HostToolRegistryOptions) {
    this.#options = options;
  }

  async invoke(invocation: ToolInvocation): Promise<ToolResult> {
    const { workspaceRoot, projectId, checkouts, prepareKernel, projectIdOf } = this.#options;
    const { toolName, runId = '' } = invocation;
    if (prepareKernel && toolName === toolNames.prepareKernel) {
      return invokePrepareKernel(prepareKernel, invocation);
    }
    const folder = checkouts.get(runId)?.cwd ?? workspaceRoot;
    if (!projectIdOf) return this.#rootedRegistry(folder, projectId).invoke(invocation);
    // A job on a machine bears its project's id.
    if (toolName !== toolNames.requestJob) {
      const tools = this.#rooted.get(folder)?.tools ?? this.#rootedRegistry(folder, undefined);
      return tools.invoke(invocation);
    }
    const named = await projectIdOf(folder);
    if (named !== undefined) return this.#rootedRegistry(folder, named).invoke(invocation);
    const message = `${folder} holds no qiv.json, so nothing in it can run on a machine. Request jobs from a Qiv project folder.`;
    return { content: { errorCode: 'PROJECT_NOT_NAMED', message }, isError: true };
  }

  skillsFor(runId: string): Promise<readonly SkillMetadata[]> {
    const { workspaceRoot, projectId, checkouts, projectIdOf } = this.#options;
    const folder = checkouts.get(runId)?.cwd ?? workspaceRoot;
    const named = projectIdOf ? undefined : projectId;
    return (this.#rooted.get(folder)?.tools ?? this.#rootedRegistry(folder, named)).skills();
  }

  dispose(): void {
    for (const folder of this.#rooted.keys()) this.#drop(folder);
  }

  #rootedRegistry(folder: string, projectId: string | undefined): RootedRegistry['tools'] {
    const known = this.#rooted.get(folder);
    if (known && known.projectId === projectId) return known.tools;
    this.#dropUnused(folder);
    const { workspaceRoot, checkouts } = this.#options;
    const ownBranch = () =>
      folder === workspaceRoot
        ? undefined
        : checkouts.values().find(({ cwd }) => cwd === folder)?.branch;
    const tools = openFolderTools({ ...this.#options, folder, projectId, ownBranch });
    this.#rooted.set(folder, { tools, projectId });
    return tools;
  }

  /** Drops what works in folders that no run has any more, and in the one that gets another registry. */
  #dropUnused(replaced: string): void {
    const { workspaceRoot, checkouts } = this.#options;
    const live = new Set([workspaceRoot, ...checkouts.values().map(({ cwd }) => cwd)]);
    for (const folder of this.#rooted.keys()) {
      if (folder === replaced || !live.has(folder)) this.#drop(folder);
    }
  }

  #drop(folder: string): void {
    this.#rooted.get(folder)?.tools.dispose();
    this.#rooted.delete(folder);
  }
}
