import { assertRootedPath, CodedError, type JsonObject, type JsonValue } from '@zorlen/core';
import type { ParameterOperation, ParameterRow } from '@zorlen/parameters';
import type { z } from 'zod';
import type { RpcAnswer, RpcSuccess } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { applyParameterOperationInputSchema } from '../../contract/schemas/apply-parameter-operation.ts';
import type { getParametersInputSchema } from '../../contract/schemas/get-parameters.ts';
import { toRpcError } from '../errors.ts';
import type { RpcContext } from '../model-clients.ts';

/** The parameters of a model as its project has them. */
export interface ModelParameters {
  /** Names the group of saved values that is in force. */
  readonly activeGroup: string;
  /** Names the group that the values are of, if it isn't the one in force. */
  readonly group?: string;
  readonly groups: readonly string[];
  readonly parameters: Readonly<Record<string, ParameterRow>>;
  /** Saved values for which the model has no parameter any more. */
  readonly unusedValues?: Readonly<Record<string, JsonValue>>;
}

export interface ParametersClient {
  read(entry: string, signal: AbortSignal): Promise<ModelParameters>;
  /** Changes saved values, and settles with those of the changed group. A refusal is thrown. */
  apply(
    entry: string,
    operation: ParameterOperation,
    signal: AbortSignal,
  ): Promise<ModelParameters>;
}

export async function handleGetParameters(
  { targetFile }: z.infer<typeof getParametersInputSchema>,
  client: ParametersClient | undefined,
  { signal }: RpcContext,
): Promise<RpcAnswer> {
  if (!client) return noParameters();
  try {
    return successOf(await client.read(assertRootedPath(targetFile), signal));
  } catch (error) {
    return toRpcError(error);
  }
}

export type ParameterOperationInput = z.infer<typeof applyParameterOperationInputSchema>;

export async function handleApplyParameterOperation(
  input: ParameterOperationInput,
  client: ParametersClient | undefined,
  { signal }: RpcContext,
): Promise<RpcAnswer> {
  if (!client) return noParameters();
  try {
    const entry = assertRootedPath(input.targetFile);
    const group = input.group ?? (await client.read(entry, signal)).activeGroup;
    return successOf(await client.apply(entry, operationOf(input, group), signal));
  } catch (error) {
    return toRpcError(error);
  }
}

function operationOf(
  { operation, edits = [], newName }: ParameterOperationInput,
  group: string,
): ParameterOperation {
  if (operation !== 'set' && edits.length > 0) {
    // A new group isn't in force yet: without its name, "set" would change another one.
    throw invalid(
      `Nothing was changed: only "set" takes edits. Run "${operation}" without them, and "set" with the group’s name.`,
    );
  }
  switch (operation) {
    case 'set':
      if (edits.length === 0) throw invalid('Give edits, each with a pointer and a value.');
      return {
        kind: 'batch',
        group,
        edits: edits.map(({ pointer, value, unit }) =>
          unit === undefined
            ? { kind: 'native-value', pointer, value: value as JsonValue }
            : { kind: 'unit-value', pointer, inputUnit: unit, value: String(value) },
        ),
      };
    case 'rename-group':
      if (newName === undefined) throw invalid('Give newName.');
      return { kind: 'rename-group', group, nextGroup: newName };
    default:
      return { kind: operation, group };
  }
}

function invalid(message: string): CodedError {
  return new CodedError('validationError', message);
}

function successOf(parameters: ModelParameters): RpcSuccess {
  return { success: true, ...(parameters as unknown as JsonObject) } as RpcSuccess;
}

function noParameters(): RpcAnswer {
  return refusal('unknown', 'The saved parameters cannot be reached here.');
}
