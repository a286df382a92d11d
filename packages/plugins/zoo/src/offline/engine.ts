import { randomUuid } from '@zorlen/core';
import type { CommandRange } from '../wire/engine-connection.ts';
import type { ModelingResponse } from '../wire/envelopes.ts';
import type { CommandHandlers, CommandType, ModelingCommand } from './commands/command-types.ts';
import { createHandlers } from './commands/handlers.ts';
import { prepareImports } from './commands/imports.ts';
import { ignoredCommands } from './commands/ignored-commands.ts';
import type { SolidEntity } from './entities.ts';
import { badRequest, OfflineEngineError } from './errors.ts';
import { helpersFor } from './native-helpers.ts';
import type { OpenCascadeInstance, Shape } from './native-types.ts';
import type { NativeHeap, OfflineOcct } from './native-heap.ts';
import type { OfflineEngine, SketchTarget } from './offline-engine.ts';
import { hasUnequalScale } from './placement-steps.ts';
import { OfflineScene } from './scene.ts';
import { nativesOf } from './scene-natives.ts';
import type { ShapeScaler } from './shape-scaler.ts';
import { ShapeIndex } from './subshapes.ts';
import type { CommandProfiler } from './timing.ts';

export interface EngineOptions {
  /** Makes the ids of what the engine names itself. */
  readonly mintId?: () => string;
  /** Checks each solid that a command has changed, which takes long. */
  readonly validate?: boolean;
  readonly profiler?: CommandProfiler;
}

export interface ValidationIssue {
  readonly commandId: string;
  readonly command: CommandType;
  readonly solidId: string;
}

/** Carries out the modelling commands of the language library, one after the other. */
export class CommandEngine implements OfflineEngine {
  readonly oc: OpenCascadeInstance;
  readonly mint: () => string;
  readonly scene = new OfflineScene();
  /** How often each command came that the engine doesn't know. */
  readonly unhandled = new Map<string, number>();
  readonly validationIssues: ValidationIssue[] = [];
  sketchFrame: SketchTarget | undefined;
  /** Refuses the next command with this message. */
  interruption: string | undefined;
  /** Where the program asks for each command, by command id, as the JSON text that the language library sends. */
  commandRanges = '{}';

  readonly #heap: NativeHeap;
  readonly #forgetRoots: () => void;
  readonly #handlers: CommandHandlers;
  readonly #profiler: CommandProfiler | undefined;
  readonly #validate: boolean;
  #shapeScaler: ShapeScaler | undefined;

  constructor({ oc, heap }: OfflineOcct, options: EngineOptions = {}) {
    this.oc = oc;
    this.#heap = heap;
    this.#forgetRoots = heap.addRoots(() => this.scene.entities.values().flatMap(nativesOf));
    this.mint = options.mintId ?? randomUuid;
    this.#profiler = options.profiler;
    this.#validate = options.validate ?? false;
    this.#handlers = createHandlers(this);
    this.scene.onClaim = (solid) => this.#adoptOwnFaces(solid);
  }

  /** Has to end before a command that needs it is carried out. Most need nothing. */
  async prepare(commands: readonly ModelingCommand[]): Promise<void> {
    if (commands.some(({ type }) => type === 'import_files')) await prepareImports();
    if (this.#shapeScaler || !commands.some(hasUnequalScale)) return;
    const { startShapeScaler } = await import('./shape-scaler.ts');
    this.#shapeScaler = await startShapeScaler();
  }

  get shapeScaler(): ShapeScaler {
    if (!this.#shapeScaler) throw new Error('The engine was not prepared for this command.');
    return this.#shapeScaler;
  }

  /** Gives the answer's record, or throws why the command can't be carried out. */
  execute(commandId: string, command: ModelingCommand): ModelingResponse {
    const { interruption } = this;
    if (interruption !== undefined) {
      this.interruption = undefined;
      throw new OfflineEngineError(interruption, 'execute_interrupted');
    }
    const shapesBefore = this.#validate ? this.solidShapes() : undefined;
    const run = () => this.#run(commandId, command);
    const response = this.#profiler ? this.#profiler.timeCommand(command.type, run) : run();
    if (shapesBefore) this.#recordBrokenSolids(commandId, command.type, shapesBefore);
    this.#heap.sweepIfFull();
    return response;
  }

  /** Warns the person once about the thing with the id `about`. */
  warn(commandId: string, about: string, message: string): void {
    const ranges = JSON.parse(this.commandRanges) as Record<string, CommandRange | undefined>;
    const sourceRange = ranges[commandId] ?? [0, 0, 0];
    this.scene.warnings.getOrInsert(about, { message, sourceRange });
  }

  dispose(): void {
    this.scene.clear();
    this.#forgetRoots();
    this.#heap.sweep();
  }

  solidShapes(): Map<string, Shape> {
    return new Map(this.scene.solids().map(({ id, shape }) => [id, shape]));
  }

  #run(commandId: string, command: ModelingCommand): ModelingResponse {
    const { type } = command;
    const handler = this.#handlers[type] as
      | ((id: string, command: ModelingCommand) => object | undefined)
      | undefined;
    if (handler) return { type, data: handler(commandId, command) ?? {} };
    // The library reads this one answer in another form than all others.
    if (type === 'set_order_independent_transparency') return { type: 'empty' };
    if (ignoredCommands.has(type)) return { type, data: {} };
    this.unhandled.set(type, (this.unhandled.get(type) ?? 0) + 1);
    // Its result would lack what the person asked for, and nobody would notice.
    throw badRequest(`The command "${type}" can't be carried out without the remote engine.`);
  }

  #recordBrokenSolids(
    commandId: string,
    command: CommandType,
    shapesBefore: ReadonlyMap<string, Shape>,
  ): void {
    const { isValid } = helpersFor(this.oc);
    for (const [solidId, shape] of this.solidShapes()) {
      if (shape === shapesBefore.get(solidId) || isValid(shape)) continue;
      this.validationIssues.push({ commandId, command, solidId });
    }
  }

  /** A face tells its outside by its orientation, which is that of the solid's own instance. */
  #adoptOwnFaces({ shape, faces }: SolidEntity): void {
    const index = new ShapeIndex(this.oc, shape, ['TopAbs_FACE']);
    for (const [id, face] of faces) {
      const own = index.canonical(face);
      if (own) faces.set(id, own);
    }
  }
}
