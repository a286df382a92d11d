import type { ToolFileSystem } from '@zorlen/filesystem';
import type { RpcAnswer, RpcSuccess } from '../../contract/index.ts';
import { toRpcError } from '../errors.ts';

export type FileHandler<Input> = (input: Input, files: ToolFileSystem) => Promise<RpcAnswer>;

/** The work gives the fields of a success, as plain JSON. What it throws becomes a refusal for the model to read. */
export function fileHandler<Input>(
  work: (input: Input, files: ToolFileSystem) => Promise<object>,
): FileHandler<Input> {
  return async (input, files) => {
    try {
      return { success: true, ...(await work(input, files)) } as RpcSuccess;
    } catch (error) {
      return toRpcError(error);
    }
  };
}
