/*
 * Builds the tools of an agent for one folder and hands them out behind a thin wrapper. A call
 * enters through `invoke`, which rewrites whole paths in its input, and goes on to the registry,
 * whose dispatcher holds the file, model, parameter, test and package clients. Two roots are kept
 * apart: `folder` is what the agent works on, while `workspaceRoot` holds what the tools store.
 * The machine tools are opened before the registry and call back into it later, so the two depend
 * on each other. Whoever opens the tools must also call `dispose`.
 */
import {
  applyClientTextMutation,
  createChatToolRegistry,
  createRpcDispatcher,
  discoverSkills,
  normalizeToolInput,
  toRpcError,
  type ChatToolRegistryOptions,
  type ShippedSkills,
  type SkillMetadata,
  type ToolRegistry,
} from '@zorlen/chat';
import { composeView, createProviderRpcFileSystem, qivPathPolicy } from '@zorlen/filesystem';
import { realPathOf } from '@zorlen/filesystem/location';
import { engineFacts, testTolerances } from '@zorlen/metrova-runs';
import { createRuntimeAgentClients } from '@zorlen/model-clients';
import type { MainMessagePort } from '@zorlen/rpc';
import type { RuntimeClient } from '@zorlen/runtime/client';
import { createFolderTests } from '../geometry/folder-tests.ts';
import type { OpenMachineTools } from '../machines/agent-tools.ts';
import type { AgentProject } from '../parts.ts';
import { historyOnBranch } from './history-on-branch.ts';
import { isModel } from './is-model.ts';
import { createParametersClient } from './parameters-client.ts';
import { withArtifactsOf } from './shared-artifacts.ts';
import { tellValuesLeft } from './values-left.ts';

export interface FolderToolsOptions {
  readonly workspaceRoot: string;
  /**
   * Opened for both `folder` and `workspaceRoot`, so it has to be able to open each of them.
   */
  readonly fileSystem: Pick<AgentProject['fileSystem'], 'open'>;
  /** Where the tools work: the workspace root, or the checkout of a run. */
  readonly folder: string;
  /**
   * Goes to the machine tools alone. It is undefined while the host has not asked which project
   * the folder holds.
   */
  readonly projectId: string | undefined;
  /** Builds the models of a folder. Without it, the agent can only read and write them. */
  readonly runtimeClientFor?: (folder: string) => Promise<RuntimeClient>;
  /** Connects with the process that runs geometric tests. Without it, there are none. */
  readonly requestGeometryPort?: (folder: string) => Promise<MainMessagePort>;
  /**
   * Used just where `runtimeClientFor` is given, as the parameters client is not built without it.
   */
  readonly parameters: AgentProject['parameters'];
  readonly packages?: AgentProject['packages'];
  readonly history?: AgentProject['history'];
  /** The branch on which the run works that has the folder for itself. */
  readonly ownBranch?: () => string | undefined;
  readonly openMachineTools?: OpenMachineTools | undefined;
  /** The skills that come with the application. */
  readonly shippedSkills?: ShippedSkills;
  readonly shell?: ChatToolRegistryOptions['shell'];
  readonly web?: ChatToolRegistryOptions['web'];
}

export interface FolderTools extends ToolRegistry {
  /** Returns the skills that the agent can read here. */
  skills(): Promise<readonly SkillMetadata[]>;
  /**
   * Ends the machine tools, and does nothing where none were opened.
   */
  dispose(): void;
}

/** The tools of an agent that works in one folder. */
export function openFolderTools(options: FolderToolsOptions): FolderTools {
  const { workspaceRoot, folder, projectId, fileSystem, shippedSkills, shell, web } = options;
  const { runtimeClientFor, requestGeometryPort, parameters } = options;
  const { packages, openMachineTools, ownBranch = () => undefined } = options;
  // The branch is passed on as a function and asked for at each call, so a run that gets its
  // branch after the tools were opened still reads the right history.
  const history = options.history && historyOnBranch(options.history, ownBranch);
  const base = fileSystem.open(folder);
  const agentViewWith = (agreed?: string) =>
    composeView({
      base,
      consumer: 'agent',
      policy: qivPathPolicy,
      masked: true,
      agreed,
      overlays: shippedSkills ? [shippedSkills.overlay] : [],
    });
  // Calls that bring no `agreed` share this view. The value is fixed when a view is composed, so a
  // call that brings one gets a new view over the same `base`.
  const agentView = agentViewWith();
  const agentFilesFor = (signal: AbortSignal, agreed?: string) =>
    createProviderRpcFileSystem(agreed === undefined ? agentView : agentViewWith(agreed), {
      applyEdit: applyClientTextMutation,
      signal,
    });
  // What the tools store outlives the checkout of a run, so it lies in the project itself.
  const project = fileSystem.open(workspaceRoot);
  // Works on the project directly, without the mask and the skills overlay of the agent's view.
  const recordFilesFor = (signal: AbortSignal) =>
    createProviderRpcFileSystem(project, { applyEdit: applyClientTextMutation, signal });

  // In the project itself both roots are the same, so the agent's view is enough. In a checkout,
  // `a.txt` comes from the checkout, while a stored result is found in the project under the same
  // relative path.
  const fileSystemFor = (signal: AbortSignal, agreed?: string) =>
    folder === workspaceRoot
      ? agentFilesFor(signal, agreed)
      : withArtifactsOf(recordFilesFor(signal), agentFilesFor(signal, agreed));
  // `dispatch` is declared further down, so `openMachineTools` must not call `invoke` while it is
  // still opening: that would throw. Later calls are fine.
  const machines = openMachineTools?.({
    folder,
    projectId,
    projectFiles: project,
    readFile: (path, signal) => fileSystemFor(signal).readBinaryFile(path),
    // Bypasses the `invoke` returned below, and with it the rewriting of whole paths there.
    invoke: (invocation) => dispatch(invocation),
  });
  const models =
    runtimeClientFor &&
    createRuntimeAgentClients({
      runtime: () => runtimeClientFor(folder),
      mapRuntimeError: toRpcError,
      admissionLimits: async () => engineFacts().admission,
      testTolerances,
    });
  // The order of the spreads matters: the `kernelClient` wrapped by `tellValuesLeft` must come
  // after `...models`, or the plain one would replace it.
  const { invoke, dispatch } = createChatToolRegistry({
    dispatcher: createRpcDispatcher({
      ...models,
      ...(models &&
        history && { kernelClient: tellValuesLeft(models.kernelClient!, base, history) }),
      ...(runtimeClientFor && {
        parameters: createParametersClient({
          folder,
          filesFor: agentFilesFor,
          runtimeClientFor,
          parameters,
        }),
      }),
      ...(runtimeClientFor &&
        requestGeometryPort && {
          metrova: createFolderTests({
            folder,
            filesFor: agentFilesFor,
            requestGeometryPort,
            runtimeClientFor,
          }),
        }),
      packages: packages && {
        // The folder is fixed here, so a run installs into its own checkout and not into the
        // project.
        install: (request, context) => packages.install(folder, request, context),
      },
      history,
      isModel,
      systemSkills: shippedSkills?.skills,
      recordFilesFor,
      fileSystemFor,
    }),
    recordFilesFor,
    ...(shell && { shell }),
    ...(web && { web }),
    ...(machines && { machines }),
  });
  // Each root is listed as given and with its links resolved, since a command may print either
  // form. A checkout gives four entries; in the project itself the same two appear twice.
  const folders = [folder, workspaceRoot].flatMap((root) => [root, realPathOf(root)]);
  return {
    invoke(invocation) {
      const { toolName, input } = invocation;
      // A whole path below either root ends up in `folder`: a run that names the project's `a.txt`
      // reads the one in its checkout.
      return invoke({ ...invocation, input: normalizeToolInput(toolName, input, folders) });
    },
    // No invocation stands behind this, so the signal is one that nobody aborts.
    skills: () =>
      discoverSkills(agentFilesFor(new AbortController().signal), shippedSkills?.skills ?? []),
    dispose: () => machines?.dispose(),
  };
}
