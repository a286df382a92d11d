import { adopt, NativeScope, release, type NativeObject } from '@zorlen/opencascade';
import type { ReplicadHandle } from './handle.ts';

/** The library calls itself more than ten deep, and a model's own line must be among the frames of its failures. */
const MAX_STACK_FRAMES = 50;

/**
 * Frees what models leave behind in OpenCascade's memory. The library deletes some of it, and the rest only when
 * JavaScript has collected its wrappers, of which a running model gives it no chance.
 */
export class ModuleEpochs {
  readonly #scope = new NativeScope();
  readonly #natives = new WeakMap<ReplicadHandle, Set<NativeObject>>();
  #isOpen = false;

  /** Tells of an object that was made. Between the runs of models, those who make objects free them. */
  readonly note = (object: NativeObject): void => {
    if (this.#isOpen) this.#scope.note(object);
  };

  /** Whether the running model has made anything so far. */
  get hasObjects(): boolean {
    return this.#scope.hasObjects;
  }

  /** Runs model code, and frees what it made unless a handle was adopted that holds it. */
  async inModuleEpoch<Result>(run: () => Promise<Result>): Promise<Result> {
    const { stackTraceLimit } = Error;
    this.#isOpen = true;
    Error.stackTraceLimit = MAX_STACK_FRAMES;
    try {
      return await this.#scope.run(run);
    } finally {
      this.#isOpen = false;
      Error.stackTraceLimit = stackTraceLimit;
    }
  }

  /**
   * Keeps what the handle's shapes hold until the handle is released. Where an epoch has used the shapes of an adopted
   * handle, it adopts the handle again: drawings keep some of what they are asked for.
   */
  adopt<Handle extends ReplicadHandle>(handle: Handle): Handle {
    const held = this.#natives.getOrInsertComputed(handle, () => new Set());
    for (const native of handle.shapes.flatMap(({ shape }) => nativesIn(shape))) {
      if (!held.has(native)) held.add(adopt(native));
    }
    return handle;
  }

  release(handle: ReplicadHandle): void {
    for (const native of this.#natives.get(handle) ?? []) release(native);
    this.#natives.delete(handle);
  }
}

/** What a library object has in OpenCascade's memory: one shape, or a drawing's curves and boxes. */
export function nativesIn(value: unknown): NativeObject[] {
  if (typeof value !== 'object' || value === null) return [];
  if ('isDeleted' in value) return [value as NativeObject];
  const members = Object.entries(value).filter(([name]) => name !== 'oc'); // the instance itself
  return members.flatMap(([, member]) => nativesIn(member));
}
