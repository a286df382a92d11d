import {
  applyClientTextMutation,
  createChatToolRegistry,
  createRpcDispatcher,
  type ChatToolRegistryOptions,
  type ToolRegistry,
} from '@zorlen/chat';
import { composeView, createProviderRpcFileSystem, qivPathPolicy } from '@zorlen/filesystem';
import type { AgentProject } from '../parts.ts';
import { withArtifactsOf } from './shared-artifacts.ts';

export interface FolderToolsOptions {
  readonly workspaceRoot: string;
  readonly fileSystem: Pick<AgentProject['fileSystem'], 'open'>;
  /** Where the tools work: the workspace root, or the checkout of a run. */
  readonly folder: string;
  readonly projectId: string | undefined;
  readonly openMachineTools?: (project: {
    readonly root: string;
    readonly projectId: string | undefined;
  }) => FolderTools;
  readonly shell?: ChatToolRegistryOptions['shell'];
  readonly web?: ChatToolRegistryOptions['web'];
}

export interface FolderTools extends ToolRegistry {
  dispose(): void;
}

/** The tools of an agent that works in one folder. */
export function openFolderTools(options: FolderToolsOptions): FolderTools {
  const { workspaceRoot, folder, projectId, fileSystem, openMachineTools, shell, web } = options;
  const agentView = composeView({
    base: fileSystem.open(folder),
    consumer: 'agent',
    policy: qivPathPolicy,
    masked: true,
  });
  const agentFilesFor = (signal: AbortSignal) =>
    createProviderRpcFileSystem(agentView, { applyEdit: applyClientTextMutation, signal });
  // What the tools store outlives the checkout of a run, so it lies in the project itself.
  const project = fileSystem.open(workspaceRoot);
  const recordFilesFor = (signal: AbortSignal) =>
    createProviderRpcFileSystem(project, { applyEdit: applyClientTextMutation, signal });

  const machines = openMachineTools?.({ root: folder, projectId });
  const { invoke } = createChatToolRegistry({
    dispatcher: createRpcDispatcher({
      fileSystemFor: (signal) =>
        folder === workspaceRoot
          ? agentFilesFor(signal)
          : withArtifactsOf(recordFilesFor(signal), agentFilesFor(signal)),
    }),
    recordFilesFor,
    ...(shell && { shell }),
    ...(web && { web }),
    ...(machines && { machines }),
  });
  return { invoke, dispose: () => machines?.dispose() };
}
