import type { ToolFileSystem } from '@zorlen/filesystem';
import type { ToolEffect } from '../contract/agent-tool.ts';
import { agentTools, type ProcedureInput, type ToolProcedure } from '../contract/agent-tools.ts';
import type { AgentToolRpc, InstallAnswer, InstallRequest, RpcAnswer } from '../contract/index.ts';
import { refusal } from '../contract/refusals.ts';
import type { SystemSkill } from '../skills/system-skill.ts';
import { toRpcError } from './errors.ts';
import { askingFirst } from './handlers/asking-first.ts';
import type { FileHandler } from './handlers/file-handler.ts';
import { handleAppendFile, type AppendFileInput } from './handlers/handle-append-file.ts';
import { handleArrangeWorkbench } from './handlers/handle-arrange-workbench.ts';
import { handleAskQuestions } from './handlers/handle-ask-questions.ts';
import { handleCaptureImages } from './handlers/handle-capture-images.ts';
import { handleCreateFile } from './handlers/handle-create-file.ts';
import { handleDeleteFile } from './handlers/handle-delete-file.ts';
import { handleEditFile } from './handlers/handle-edit-file.ts';
import { handleEvaluateModel } from './handlers/handle-evaluate-model.ts';
import { handleExportModel } from './handlers/handle-export-model.ts';
import { handleGlobSearch } from './handlers/handle-glob-search.ts';
import { handleGrep } from './handlers/handle-grep.ts';
import { handleListDirectory } from './handlers/handle-list-directory.ts';
import {
  handleApplyParameterOperation,
  handleGetParameters,
  type ParametersClient,
} from './handlers/handle-parameters.ts';
import { handleReadFile } from './handlers/handle-read-file.ts';
import { handleReadRevisions, type HistoryClient } from './handlers/handle-read-revisions.ts';
import { handleRunMetrovaTests, type TestsClient } from './handlers/handle-run-metrova-tests.ts';
import { handleUseSkill } from './handlers/handle-use-skill.ts';
import type { ModelClients, RpcContext } from './model-clients.ts';

/** What the procedures work with. Those whose client is missing refuse their calls. */
export interface RpcClients extends ModelClients {
  /** The project's files for one call, which ends with the signal. The person has agreed to a change of the given path. */
  readonly fileSystemFor: (signal: AbortSignal, agreed?: string) => ToolFileSystem;
  /** The files where the application keeps its own records, and what the tools have made. */
  readonly recordFilesFor: (signal: AbortSignal) => ToolFileSystem;
  readonly parameters?: ParametersClient | undefined;
  readonly history?: HistoryClient | undefined;
  /** The skills that come with the application. */
  readonly systemSkills?: readonly SystemSkill[] | undefined;
  readonly packages?: PackagesClient | undefined;
  readonly metrova?: TestsClient | undefined;
  /** Whether a file is a model by its name and text. The first one becomes the project's main model. */
  readonly isModel?: ((path: string, text: string) => boolean) | undefined;
}

/** Installs packages into the folder that the tools work in. */
export interface PackagesClient {
  install(request: InstallRequest, context: RpcContext): Promise<InstallAnswer>;
}

export interface RpcDispatcher {
  /** Does what a call asks for. Expected failures are refusals, never thrown. */
  dispatch(rpc: AgentToolRpc, context: RpcContext): Promise<RpcAnswer>;
}

export type Procedure<Input = AgentToolRpc['args']> = (
  args: Input,
  clients: RpcClients,
  context: RpcContext,
) => Promise<RpcAnswer>;

type Procedures = { readonly [Name in ToolProcedure]: Procedure<ProcedureInput<Name>> } & {
  readonly appendFile: Procedure<AppendFileInput>;
};

const procedures: Procedures = {
  readFile: onFiles(handleReadFile),
  createFile: askingFirst('Write', (args, { fileSystemFor, isModel }, context) =>
    handleCreateFile(args, fileSystemFor(context.signal), context, isModel),
  ),
  appendFile: askingFirst('Write', onFiles(handleAppendFile)),
  editFile: askingFirst('Change', onFiles(handleEditFile)),
  deleteFile: askingFirst('Delete', (args, { fileSystemFor }, context) =>
    handleDeleteFile(args, fileSystemFor(context.signal), context),
  ),
  listDirectory: onFiles(handleListDirectory),
  globSearch: onFiles(handleGlobSearch),
  grep: onFiles(handleGrep),
  evaluateModel: handleEvaluateModel,
  runMetrovaTests: (args, { metrova }, context) => handleRunMetrovaTests(args, metrova, context),
  async captureImages(args, { images, fileSystemFor }, context) {
    const fileSystem = fileSystemFor(context.signal);
    return handleCaptureImages(args, { images, fileSystem }, context);
  },
  async exportModel(args, { graphics, recordFilesFor }, context) {
    const recordFiles = recordFilesFor(context.signal);
    return handleExportModel(args, { graphics, recordFiles }, context);
  },
  getParameters: (args, { parameters }, context) => handleGetParameters(args, parameters, context),
  applyParameterOperation: (args, { parameters }, context) =>
    handleApplyParameterOperation(args, parameters, context),
  arrangeWorkbench: (args, { fileSystemFor, recordFilesFor }, { signal }) =>
    handleArrangeWorkbench(args, {
      files: fileSystemFor(signal),
      recordFiles: recordFilesFor(signal),
    }),
  askQuestions: (args, { recordFilesFor }, context) =>
    handleAskQuestions(
      args,
      // A question that is called off is still marked so.
      recordFilesFor(new AbortController().signal),
      context,
    ),
  /** People see the list in the call itself. */
  async updateTodos({ todos }) {
    const open = todos.filter(({ state }) => state !== 'done');
    return { success: true, open: open.length };
  },
  readRevisions: (args, { history }) => handleReadRevisions(args, history),
  useSkill: (args, { systemSkills = [], fileSystemFor }, { signal }) =>
    handleUseSkill(args, fileSystemFor(signal), systemSkills),
  async installPackages(args, { packages }, context) {
    if (!packages) return refusal('unknown', 'Packages cannot be installed here.');
    return (await packages.install(args, context)) as unknown as RpcAnswer;
  },
};

export type RpcName = keyof Procedures;

const savedEffects: readonly ToolEffect[] = ['file', 'design', 'views'];

/**
 * Procedures that change the project: whoever has called one waits for its answer, to know whether the change landed.
 */
export const mutatingRpcNames: ReadonlySet<string> = new Set([
  'appendFile',
  ...agentTools.flatMap(({ effect, procedure }) =>
    procedure && savedEffects.includes(effect) ? procedure : [],
  ),
]);

export function createRpcDispatcher(clients: RpcClients): RpcDispatcher {
  return {
    async dispatch({ rpcName, args }, context) {
      if (!Object.hasOwn(procedures, rpcName)) {
        return refusal('unknown', `Nothing here offers "${rpcName}".`);
      }
      try {
        const procedure = procedures[rpcName as RpcName] as Procedure; // its tool has checked the arguments
        return await procedure(args, clients, context);
      } catch (error) {
        if (context.signal.aborted) throw error;
        return toRpcError(error);
      }
    },
  };
}

/** Hands the project's files to a handler. */
function onFiles<Input>(handler: FileHandler<Input>): Procedure<Input> {
  return (args, { fileSystemFor }, { signal }) => handler(args, fileSystemFor(signal));
}
