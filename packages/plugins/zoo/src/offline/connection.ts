import type { ModelingCmd, OutputFormat3d } from '@kittycad/lib';
import { encode } from '@msgpack/msgpack';
import { messageOf, randomUuid } from '@zorlen/core';
import { isRenderAbortedError } from '@zorlen/runtime/kernel-services';
import type {
  EngineConnection,
  EngineManager,
  LibraryContext,
  LibraryModule,
  SceneFile,
} from '../wire/engine-connection.ts';
import {
  encodeAnswer,
  readModelingRequest,
  type CommandRequest,
  type ModelingRequest,
  type ModelingResponse,
} from '../wire/envelopes.ts';
import { formatFailure, type EngineFailure } from '../wire/failures.ts';
import type { OfflineEngine } from './engine.ts';
import { OfflineEngineError } from './errors.ts';

export interface OfflineConnectionOptions {
  readonly library: LibraryModule;
  /** Through which the library reads the project. */
  readonly fileSystemManager: object;
  createEngine(): Promise<OfflineEngine>;
}

/** Puts the engine that runs here behind the interface by which the language library calls any engine. */
export class OfflineEngineConnection implements EngineConnection, EngineManager {
  readonly #options: OfflineConnectionOptions;
  #interruption: string | undefined;
  #session: { readonly context: LibraryContext; readonly engine: OfflineEngine } | undefined;

  constructor(options: OfflineConnectionOptions) {
    this.#options = options;
  }

  get context(): LibraryContext | undefined {
    return this.#session?.context;
  }

  async initialize(): Promise<void> {
    const { library, fileSystemManager, createEngine } = this.#options;
    const engine = await createEngine();
    this.#session = { engine, context: new library.Context(this, fileSystemManager) };
  }

  /** Nothing can close it but `cleanup`. */
  onSessionClosed(): () => void {
    return () => undefined;
  }

  interrupt(message: string | undefined): void {
    this.#interruption = message;
  }

  async query(command: ModelingCmd): Promise<object> {
    return this.#engine.execute(randomUuid(), command).data ?? {};
  }

  async exportScene(format: OutputFormat3d): Promise<SceneFile[]> {
    const exported = await this.query({ type: 'export', entity_ids: [], format });
    return (exported as { readonly files: SceneFile[] }).files;
  }

  async cleanup(): Promise<void> {
    this.#session?.context.free();
    this.#session?.engine.dispose();
    this.#session = undefined;
  }

  async sendModelingCommandFromWasm(
    id: string,
    _range: string,
    request: string,
  ): Promise<Uint8Array> {
    return this.#answer(readModelingRequest(request, id));
  }

  /** The library fires model imports, and waits until their answer is handed to it. */
  fireModelingCommandFromWasm(id: string, _range: string, request: string): void {
    const { context } = this.#session!;
    const answer = this.#answer(readModelingRequest(request, id)).catch((failure: string) =>
      encode(JSON.parse(failure)),
    );
    void answer.then((bytes) => context.sendResponse(bytes));
  }

  async startNewSession(): Promise<void> {
    // The scene is cleared by a command.
  }

  /** Rejects with the text of a failure where the only command fails. */
  async #answer(request: ModelingRequest): Promise<Uint8Array> {
    const requests = request.type === 'modeling_cmd_req' ? [request] : request.requests;
    try {
      await this.#engine.prepare(requests.map(({ cmd }) => cmd));
    } catch (error) {
      throw formatFailure(toFailure(error), requests[0]!.cmd_id);
    }
    if (request.type === 'modeling_cmd_req') {
      const outcome = this.#execute(request);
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
      const outcome = this.#execute(command);
      const isFailure = 'failure' in outcome;
      responses[command.cmd_id] = isFailure ? { errors: [outcome.failure] } : outcome;
      if (isFailure) break; // what follows builds on it
    }
    return encodeAnswer(request.batch_id, { type: 'modeling_batch', data: { responses } });
  }

  #execute({ cmd_id: id, cmd }: CommandRequest): CommandOutcome {
    const engine = this.#engine;
    if (this.#interruption !== undefined) engine.interruption = this.#interruption;
    try {
      return { response: engine.execute(id, cmd) };
    } catch (error) {
      return { failure: toFailure(error) };
    }
  }

  get #engine(): OfflineEngine {
    if (!this.#session) throw new Error('The offline engine is not initialised.');
    return this.#session.engine;
  }
}

type CommandOutcome = { readonly response: ModelingResponse } | { readonly failure: EngineFailure };

function toFailure(error: unknown): EngineFailure {
  const kind = isRenderAbortedError(error)
    ? 'execution_interrupted'
    : error instanceof OfflineEngineError
      ? errorCodes[error.kind]
      : 'internal_engine';
  return { error_code: kind, message: messageOf(error) };
}

const errorCodes = {
  bad_request: 'bad_request',
  internal_engine: 'internal_engine',
  execute_interrupted: 'execution_interrupted',
} as const;
