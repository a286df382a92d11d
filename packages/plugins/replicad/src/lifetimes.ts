import { adopt, NativeScope, release, type NativeObject } from '@zorlen/opencascade';
import type { ReplicadHandle } from './handle.ts';

/**
 * Frees what models leave behind in OpenCascade's memory. The library deletes some of it, and the rest only when
 * JavaScript has collected its wrappers, of which a running model gives it no chance.
 */
export class ModuleEpochs extends NativeScope {
  readonly #natives = new WeakMap<ReplicadHandle, Set<NativeObject>>();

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
