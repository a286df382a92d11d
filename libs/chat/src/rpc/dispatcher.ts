import type { ToolFileSystem } from '@zorlen/filesystem';
import type { AgentToolRpc, RpcAnswer, ToolProgress } from '../contract/index.ts';
import { refusal } from './errors.ts';
import type { FileHandler } from './handlers/file-handler.ts';
import { handleAppendFile } from './handlers/handle-append-file.ts';
import { handleCreateFile } from './handlers/handle-create-file.ts';
import { handleDeleteFile } from './handlers/handle-delete-file.ts';
import { handleEditFile } from './handlers/handle-edit-file.ts';
import { handleGlobSearch } from './handlers/handle-glob-search.ts';
import { handleGrep } from './handlers/handle-grep.ts';
import { handleListDirectory } from './handlers/handle-list-directory.ts';
import { handleReadFile } from './handlers/handle-read-file.ts';

/** What the procedures work with. Those whose client is missing refuse their calls. */
export interface RpcClients {
  /** The project's files for one call, which ends with the signal. */
  readonly fileSystemFor: (signal: AbortSignal) => ToolFileSystem;
}

export interface RpcContext {
  readonly signal: AbortSignal;
  readonly onProgress?: (progress: ToolProgress) => void;
}

export interface RpcDispatcher {
  /** Expected failures are refusals, never thrown. */
  dispatch(rpc: AgentToolRpc, context: RpcContext): Promise<RpcAnswer>;
}

type Procedure = (
  args: AgentToolRpc['args'],
  clients: RpcClients,
  context: RpcContext,
) => Promise<RpcAnswer>;

const procedures = {
  readFile: onFiles(handleReadFile),
  createFile: onFiles(handleCreateFile),
  appendFile: onFiles(handleAppendFile),
  editFile: onFiles(handleEditFile),
  deleteFile: onFiles(handleDeleteFile),
  listDirectory: onFiles(handleListDirectory),
  globSearch: onFiles(handleGlobSearch),
  grep: onFiles(handleGrep),
} satisfies Record<string, Procedure>;

export type RpcName = keyof typeof procedures;

/** They change the project: whoever has called one waits for its answer, to know whether the change landed. */
export const mutatingRpcNames: ReadonlySet<string> = new Set<RpcName>([
  'createFile',
  'appendFile',
  'editFile',
  'deleteFile',
]);

export function createRpcDispatcher(clients: RpcClients): RpcDispatcher {
  return {
    async dispatch({ rpcName, args }, context) {
      if (!Object.hasOwn(procedures, rpcName)) {
        return refusal('unknown', `Nothing here offers "${rpcName}".`);
      }
      return procedures[rpcName as RpcName](args, clients, context);
    },
  };
}

/** The arguments have passed the schema of the tool that the handler is for. */
function onFiles<Input>(handler: FileHandler<Input>): Procedure {
  return (args, { fileSystemFor }, { signal }) => handler(args as Input, fileSystemFor(signal));
}
