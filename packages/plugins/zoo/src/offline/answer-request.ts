/*
 * Turns a modelling request, single or batch, into the bytes of its answer by running its commands
 * on an engine. The engine first prepares for all the commands together, then they run one after
 * another in their order. Thrown errors become failure records: one from a lone command rejects,
 * while one in a batch is stored under its command's id and ends the run, so the answers before it
 * still reach the caller.
 */
import { messageOf } from '@zorlen/core';
import { isRenderAbortedError } from '@zorlen/runtime/kernel-services';
import {
  encodeAnswer,
  type CommandRequest,
  type ModelingRequest,
  type ModelingResponse,
} from '../wire/envelopes.ts';
import { formatFailure, type EngineFailure } from '../wire/failures.ts';
import type { CommandEngine } from './engine.ts';
import { OfflineEngineError } from './errors.ts';

type CommandRunner = Pick<CommandEngine, 'prepare' | 'execute'>;

/** Gives the bytes of the answer. Rejects with the text of a failure where the only command fails. */
export async function answerRequest(
  request: ModelingRequest,
  engine: CommandRunner,
): Promise<Uint8Array> {
  const requests = request.type === 'modeling_cmd_req' ? [request] : request.requests;
  try {
    await engine.prepare(requests.map(({ cmd }) => cmd));
  } catch (error) {
    // Preparation covers all commands at once, so its failure is reported under the first
    // command's id, and a batch rejects as a whole here.
    throw formatFailure(toFailure(error), requests[0]!.cmd_id);
  }
  if (request.type === 'modeling_cmd_req') {
    const outcome = execute(request, engine);
    if ('failure' in outcome) throw formatFailure(outcome.failure, request.cmd_id);
    const { response } = outcome;
    return encodeAnswer(
      request.cmd_id,
      response.type === 'export'
        ? { type: 'export', data: response.data! }
        : { type: 'modeling', data: { modeling_response: response } },
    );
  }
  const responses: Record<string, object> = {};
  for (const command of requests) {
    const outcome = execute(command, engine);
    const isFailure = 'failure' in outcome;
    // A successful outcome already has the form of a batch entry, `{ response }`. Commands after a
    // failed one get no entry at all.
    responses[command.cmd_id] = isFailure ? { errors: [outcome.failure] } : outcome;
    if (isFailure) break; // what follows builds on it
  }
  return encodeAnswer(request.batch_id, { type: 'modeling_batch', data: { responses } });
}

type CommandOutcome = { readonly response: ModelingResponse } | { readonly failure: EngineFailure };

function execute({ cmd_id: id, cmd }: CommandRequest, engine: CommandRunner): CommandOutcome {
  try {
    return { response: engine.execute(id, cmd) };
  } catch (error) {
    return { failure: toFailure(error) };
  }
}

function toFailure(error: unknown): EngineFailure {
  const kind = isRenderAbortedError(error)
    ? 'execution_interrupted'
    : error instanceof OfflineEngineError
      ? errorCodes[error.kind]
      : 'internal_engine';
  return { error_code: kind, message: messageOf(error) };
}

/**
 * The keys are kinds of engine errors, the values are codes of the answer; the two differ for
 * interruptions.
 */
const errorCodes = {
  bad_request: 'bad_request',
  internal_engine: 'internal_engine',
  execute_interrupted: 'execution_interrupted',
} as const;
