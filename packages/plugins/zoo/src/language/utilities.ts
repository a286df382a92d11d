import { createSerialQueue, messageOf, onAbort, untilAborted } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import type {
  EngineConnection,
  LibraryContext,
  LibraryModule,
  SceneFile,
} from '../wire/engine-connection.ts';
import { KclConnectionError, KclError, KclExportError } from './errors.ts';
import { createExportFormat, type ExportOptions } from './export-formats.ts';
import {
  extractWasmKclErrorDetails,
  KclWasmError,
  mapErrorToKclError,
} from './library-failures.ts';
import { loadWasmModule } from './library.ts';
import { MockEngineConnection } from './mock-engine.ts';
import {
  normalizeKclExecutionResult,
  normalizeSceneGraphDelta,
  splitErrors,
  type KclBuildResult,
  type KclDiagnostic,
  type KclExecutionResult,
  type SceneGraphDelta,
} from './outcomes.ts';
import type { KclProgram } from './program.ts';
import type { FileSystemManager } from './project-files.ts';

export interface KclUtilitiesOptions {
  readonly fileSystemManager: FileSystemManager;
  readonly runtime: Pick<KernelRuntime, 'getCompiledWasmModule' | 'logger' | 'tracer'>;
  /** Makes a connection that isn't open yet. */
  createEngineManager(library: LibraryModule): EngineConnection | Promise<EngineConnection>;
  /** Whether the next program may use the connection that was made last. By default it always may. */
  isEngineCurrent?(): boolean;
}

/** A program, and the project path that its imports are relative to. */
export interface RunnableProgram {
  readonly program: KclProgram;
  readonly entryPath: string;
}

export interface SceneSolidBounds {
  /** The engine's id of the solid. */
  readonly id: string;
  /** Millimetres, Z up. */
  readonly min: readonly number[];
  readonly max: readonly number[];
}

const CONNECTION_LOST =
  'The connection to the remote engine was lost while it worked on the model. The next change connects again.';

const settings = '{}'; // the library's own

/**
 * Runs KCL programs with the language library and an engine. The library has one cache and the engine one scene, so
 * whatever reaches the engine waits until the work before it has really ended, also where nobody wants that any more.
 */
export class KclUtilities {
  readonly #options: KclUtilitiesOptions;
  readonly #inTurn = createSerialQueue();
  #library: LibraryModule | undefined;
  #mockContext: LibraryContext | undefined;
  #engine: EngineConnection | undefined;
  #forgetClose: () => void = () => undefined;
  #hasExecutedProgram = false;

  constructor(options: KclUtilitiesOptions) {
    this.#options = options;
  }

  /** Makes parsing and mock execution possible. */
  async initializeWasm(): Promise<void> {
    this.#library ??= await loadWasmModule(this.#options.runtime);
    this.#mockContext ??= new this.#library.Context(
      new MockEngineConnection(),
      this.#options.fileSystemManager,
    );
  }

  /** Opens the connection to the engine, unless it is open. When that fails, the next call tries again. */
  async initializeEngine(): Promise<void> {
    if (this.#engine) return;
    await this.initializeWasm();
    const engine = await this.#options.createEngineManager(this.#library!);
    await engine.initialize();
    this.#engine = engine;
    this.#forgetClose();
    this.#forgetClose = engine.onSessionClosed(() => {
      this.#forgetEngine();
      void this.#inTurn(async () => engine.cleanup?.()); // the work that has lost it is still ending
    });
  }

  /** Whether the engine still has what the last program built. */
  get hasScene(): boolean {
    return this.#hasExecutedProgram;
  }

  async parseKcl(source: string): Promise<{
    readonly program: KclProgram | null;
    readonly errors: readonly KclDiagnostic[];
    readonly warnings: readonly KclDiagnostic[];
  }> {
    await this.initializeWasm();
    try {
      const [program, diagnostics] = this.#library!.parse_wasm(source) as [
        KclProgram | null,
        KclDiagnostic[],
      ];
      return { program, ...splitErrors(diagnostics) };
    } catch (error) {
      throw parseError(error);
    }
  }

  /** Runs a program for its variables. No engine is asked, and nothing is built. */
  async executeMockKcl({ program, entryPath }: RunnableProgram): Promise<KclExecutionResult> {
    await this.initializeWasm();
    try {
      const text = JSON.stringify(program);
      const outcome = await this.#mockContext!.executeMock(text, entryPath, settings, false);
      return normalizeKclExecutionResult(outcome);
    } catch (error) {
      throw executionError('KCL mock execution failed', error);
    }
  }

  async executeProgram(program: RunnableProgram, signal?: AbortSignal): Promise<KclBuildResult> {
    const { execOutcome, engineWarnings } = await this.executeProgramWithSceneDelta(
      program,
      signal,
    );
    return { ...normalizeKclExecutionResult(execOutcome), engineWarnings };
  }

  /** Empties the scene, and builds the program in it. */
  executeProgramWithSceneDelta(
    { program, entryPath }: RunnableProgram,
    signal?: AbortSignal,
  ): Promise<SceneGraphDelta & Pick<KclBuildResult, 'engineWarnings'>> {
    const build = async (engine: EngineConnection, context: LibraryContext) => {
      const isSceneKnown = this.#hasExecutedProgram;
      this.#hasExecutedProgram = false;
      const run = (one: KclProgram) => context.execute(JSON.stringify(one), entryPath, settings);
      const reset = () => context.bustCacheAndResetScene(settings);
      // The library builds nothing for a program that it has run before, unless the scene is reset. A program without
      // statements resets it too. With the settings of this one, the library interprets its own modules once for both.
      if (!isSceneKnown) await reset();
      try {
        // What is wrong with the settings themselves would be told for each of the two.
        if (isSceneKnown && hasErrors(await run({ ...program, body: [] }))) await reset();
        const outcome: unknown = await run(program);
        this.#hasExecutedProgram = true;
        const delta = normalizeSceneGraphDelta(outcome);
        await engine.bridge?.flushPending();
        const warnings = engine.warnings ?? [];
        const engineWarnings = warnings.map((one) => ({ ...one, severity: 'Warning' }));
        return { ...delta, engineWarnings };
      } catch (error) {
        throw executionError('KCL execution failed', error);
      }
    };
    return this.#withEngine(signal, build, () => this.#leaveOutdatedEngine());
  }

  /** Whether the engine meshes as finely as an export asks for. */
  get takesTessellation(): boolean {
    return this.#engine?.takesTessellation === true;
  }

  /** Writes what the last program has built. A scene without solids gives no files. */
  async exportFromMemory(options: ExportOptions, signal?: AbortSignal): Promise<SceneFile[]> {
    const format = createExportFormat(options);
    const write = async (engine: EngineConnection) => {
      try {
        return await engine.exportScene(format, options);
      } catch (error) {
        if (isZooEmptyExportError(error)) return [];
        const { msg } = mapErrorToKclError(error);
        throw new KclExportError(`Export failed: ${msg}`, options.type);
      }
    };
    return this.#withEngine(signal, write, async () => {
      if (this.#hasExecutedProgram) return;
      throw new KclExportError('No program has been executed yet. Call executeKcl first.');
    });
  }

  /** The boxes around the solids that the scene still has. Without them, solids only lack their names. */
  async getSceneSolidBounds(
    ids: ReadonlySet<string>,
    signal?: AbortSignal,
  ): Promise<SceneSolidBounds[]> {
    try {
      return await this.#withEngine(signal, (engine) => querySolidBounds(engine, ids));
    } catch (error) {
      const data = { error: messageOf(error) };
      this.#options.runtime.logger.warn('Scene solid bounds query failed:', { data });
      return [];
    }
  }

  async cleanup(): Promise<void> {
    await this.#inTurn(() => this.#closeEngine());
    this.#mockContext?.free();
    this.#mockContext = undefined;
  }

  async #leaveOutdatedEngine(): Promise<void> {
    if (this.#options.isEngineCurrent?.() === false) await this.#closeEngine();
  }

  async #closeEngine(): Promise<void> {
    const engine = this.#engine;
    this.#forgetClose();
    this.#forgetEngine();
    await engine?.cleanup?.();
  }

  #forgetEngine(): void {
    this.#engine = undefined;
    this.#hasExecutedProgram = false;
  }

  /** An abort is told at once, but the next work waits until this has ended. */
  #withEngine<Result>(
    signal: AbortSignal | undefined,
    work: (engine: EngineConnection, context: LibraryContext) => Promise<Result>,
    /** Runs before a connection is opened. */
    prepare?: () => Promise<void>,
  ): Promise<Result> {
    const inTurn = this.#inTurn(async () => {
      signal?.throwIfAborted();
      await prepare?.();
      await this.initializeEngine();
      const engine = this.#engine!;
      if (!engine.context) throw KclError.simple('engine', 'Engine not initialized');
      const forgetSignal = onAbort(signal, () => engine.interrupt?.('The model was stopped.'));
      try {
        return await work(engine, engine.context);
      } catch (error) {
        if (this.#engine === engine) throw error;
        throw new KclConnectionError(CONNECTION_LOST); // what the library makes of it names its own commands
      } finally {
        forgetSignal();
        engine.interrupt?.(undefined);
      }
    });
    return untilAborted(inTurn, signal);
  }
}

function hasErrors(outcome: unknown): boolean {
  const { execOutcome } = normalizeSceneGraphDelta(outcome);
  return normalizeKclExecutionResult(execOutcome).errors.length > 0;
}

/** The library tells most faults of a text, but throws letters that it doesn't know. */
function parseError(error: unknown): KclError {
  const what = 'Failed to parse KCL code';
  const found = extractWasmKclErrorDetails(error)?.error;
  if (!found) return KclError.simple('syntax', `${what}: ${messageOf(error)}`);
  const { details } = found;
  const msg = `${what}: ${details.msg}`;
  return new KclWasmError({ ...found, kind: 'syntax', details: { ...details, msg } });
}

function executionError(what: string, error: unknown): KclError {
  const found = extractWasmKclErrorDetails(error);
  return found
    ? new KclWasmError(found.error, found.partialOutcome)
    : KclError.simple('engine', `${what}: ${messageOf(error)}`);
}

function isZooEmptyExportError(error: unknown): boolean {
  return /nothing to export/i.test(mapErrorToKclError(error).msg);
}

async function querySolidBounds(
  engine: EngineConnection,
  ids: ReadonlySet<string>,
): Promise<SceneSolidBounds[]> {
  const scene = (await engine.query({
    type: 'scene_get_entity_ids',
    filter: ['solid3d'],
    skip: 0,
    take: 1000,
  })) as { readonly entity_ids: readonly (readonly string[])[] };
  const present = scene.entity_ids.flat().filter((id) => ids.has(id));
  const boxes = await Promise.all(
    present.map(async (id) => {
      const box = await engine.query({ type: 'bounding_box', entity_ids: [id], output_unit: 'mm' });
      return { id, ...(box as Partial<BoundingBox>) };
    }),
  );
  return boxes.flatMap(({ id, center, dimensions }) => {
    if (!center || !dimensions) return [];
    const end = (sign: number) =>
      (['x', 'y', 'z'] as const).map((axis) => center[axis] + (sign * dimensions[axis]) / 2);
    return [{ id, min: end(-1), max: end(1) }];
  });
}

type BoundingBox = Record<'center' | 'dimensions', { x: number; y: number; z: number }>;
