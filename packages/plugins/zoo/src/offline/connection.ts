/*
 * Lets the language library drive an engine in the same process through the interface of a
 * connection. `initialize` has to come first, because it makes the engine and the library's
 * context that the other calls share, and `cleanup` ends both. Requests arrive as text, are parsed
 * and run on the engine, and go back as bytes, either as the result of a promise or, for fired
 * commands, through the context.
 */
import type { ModelingCmd, OutputFormat3d } from '@kittycad/lib';
import { encode } from '@msgpack/msgpack';
import { randomUuid } from '@zorlen/core';
import type {
  EngineConnection,
  EngineManager,
  EngineWarning,
  LibraryContext,
  LibraryModule,
  SceneFile,
  SceneSettings,
} from '../wire/engine-connection.ts';
import { readModelingRequest, type ModelingRequest } from '../wire/envelopes.ts';
import { answerRequest } from './answer-request.ts';
import type { LocalExport } from './commands/exports.ts';
import type { CommandEngine } from './engine.ts';

export interface OfflineConnectionOptions {
  readonly library: LibraryModule;
  /** Lets the library read the project. */
  readonly fileSystemManager: object;
  /**
   * The connection owns the engine it gets from here and disposes of it in `cleanup`.
   */
  createEngine(): Promise<CommandEngine>;
}

/** Puts the engine that runs here behind the interface by which the language library calls any engine. */
export class OfflineEngineConnection implements EngineConnection, EngineManager {
  readonly takesTessellation = true;
  readonly #options: OfflineConnectionOptions;
  /**
   * Stays set until `interrupt` is called with undefined, whereas the engine drops its own copy
   * after refusing one command.
   */
  #interruption: string | undefined;
  /**
   * Engine and context are kept in one field, so that neither is ever present without the other.
   */
  #session: { readonly context: LibraryContext; readonly engine: CommandEngine } | undefined;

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

  get warnings(): EngineWarning[] {
    return Array.from(this.#engine.scene.warnings.values());
  }

  /**
   * Goes straight to the engine without `prepare`, so it suits only commands that need nothing
   * loaded beforehand. What `execute` throws becomes a rejection.
   */
  async query(command: ModelingCmd): Promise<object> {
    return this.#engine.execute(randomUuid(), command).data ?? {};
  }

  async exportScene(format: OutputFormat3d, settings: SceneSettings): Promise<SceneFile[]> {
    const command: LocalExport = { type: 'export', entity_ids: [], format, settings };
    const exported = await this.query(command);
    return (exported as { readonly files: SceneFile[] }).files;
  }

  async cleanup(): Promise<void> {
    // Before `initialize` or after an earlier cleanup there is no session, and these calls do
    // nothing.
    this.#session?.context.free();
    this.#session?.engine.dispose();
    this.#session = undefined;
  }

  async sendModelingCommandFromWasm(
    id: string,
    _range: string,
    request: string,
    idToRange: string,
  ): Promise<Uint8Array> {
    return this.#answer(readModelingRequest(request, id), idToRange);
  }

  /** The library fires model imports, and waits until their answer is handed to it. */
  fireModelingCommandFromWasm(
    id: string,
    _range: string,
    request: string,
    idToRange: string,
  ): void {
    // The context is picked before the wait, so the answer goes to the one that was current when
    // the command was fired, even if the session ends meanwhile.
    const { context } = this.#session!;
    // A failure arrives as JSON text. It is encoded like an answer and sent the same way, since
    // the library would otherwise go on waiting for a response.
    const answer = this.#answer(readModelingRequest(request, id), idToRange).catch(
      (failure: string) => encode(JSON.parse(failure)),
    );
    void answer.then((bytes) => context.sendResponse(bytes));
  }

  async startNewSession(): Promise<void> {
    // The scene is cleared by a command.
  }

  #answer(request: ModelingRequest, commandRanges: string): Promise<Uint8Array> {
    // Held for the whole request, so all its commands are prepared and run on the same engine.
    const engine = this.#engine;
    return answerRequest(request, {
      prepare: (commands) => engine.prepare(commands),
      execute: (id, command) => {
        // Interruption and ranges are handed over right before each command, because another
        // request may have used the engine while this one was waiting.
        if (this.#interruption !== undefined) engine.interruption = this.#interruption;
        engine.commandRanges = commandRanges;
        return engine.execute(id, command);
      },
    });
  }

  get #engine(): CommandEngine {
    if (!this.#session) throw new Error('The offline engine is not initialised.');
    return this.#session.engine;
  }
}
