import type { BrepId, MassRecord, ShellRecord, Tag } from '@zorlen/nurbs-kernel';
import type { Matrix } from '../values/matrices.ts';
import { KernelError, _disposed } from './errors.ts';
import { ext } from './module.ts';

/** How each kind of kernel object is freed. */
const deletions = {
  brep: ext.delete_brep,
  curve: ext.delete_curve,
  surface: ext.delete_surface,
  polybrep: ext.delete_polybrep,
} as const;

export type HandleKind = keyof typeof deletions;

let lastId = 0;
let live = 0;

const dropped = new FinalizationRegistry<readonly [HandleKind, number]>(([kind, pointer]) => {
  live -= 1;
  deletions[kind](pointer);
});

/** How many kernel objects are held at the moment. */
export function liveHandles(): number {
  return live;
}

/** How much the model holds in the kernel: bodies, curves and meshes that weren't freed. */
export function memoryUsage(): { readonly objects: number } {
  return { objects: live };
}

/** Owns one kernel object, and frees it: at once with `dispose`, else when nobody holds the handle. */
export class Handle {
  readonly kind: HandleKind;
  /** A number that is never given twice, unlike the kernel's own addresses. */
  readonly id = (lastId += 1);
  #pointer = 0;
  readonly #keepers: WeakRef<Handle>[] = [];

  constructor(kind: HandleKind, pointer: number) {
    this.kind = kind;
    if (pointer === 0) return;
    this.hold(pointer);
    openScopes.at(-1)?.push(new WeakRef<Handle>(this));
  }

  /** The kernel's address of the object; 0 once the handle holds nothing any more. */
  get pointer(): number {
    return this.#pointer;
  }

  get alive(): boolean {
    return this.#pointer !== 0;
  }

  /** Hands the object over to a new owner, who frees it. */
  release(): number {
    if (!this.alive) throw new Error('the kernel object was disposed');
    const pointer = this.#pointer;
    this.#pointer = 0;
    dropped.unregister(this);
    live -= 1;
    return pointer;
  }

  /** Frees the object now. Harmless when it is gone already. */
  dispose(): void {
    if (this.alive) deletions[this.kind](this.release());
  }

  [Symbol.dispose](): void {
    this.dispose();
  }

  /**
   * Returns the value, and lets all handles in it outlive the scopes that they were made in, as long
   * as this one is alive. Whatever is remembered about a body and has handles of its own needs it.
   */
  keep<Value>(value: Value): Value {
    for (const handle of _reachable(value)) handle.#keepers.push(new WeakRef<Handle>(this));
    return value;
  }

  /** The living handles that keep this one. */
  get keepers(): readonly Handle[] {
    return livingOf(this.#keepers);
  }

  protected hold(pointer: number): void {
    if (this.alive) dropped.unregister(this);
    else live += 1;
    this.#pointer = pointer;
    dropped.register(this, [this.kind, pointer], this);
  }
}

/** A measurement of the kernel, with how fine it was asked to be. */
export interface Measurement extends MassRecord {
  readonly accuracy: number;
  /** The share of the volume by which the faces fail to close up. */
  readonly gaps: number;
  /** Notes that the person has read already. */
  readonly said: Set<string>;
}

/** What a merged body was made of. `parts/merge.ts` adds the parts to this record. */
export interface MergeRecord {
  /** Leads from where the parts lay to where the body is now. */
  readonly placement: Matrix;
}

/** The handle of a body, with what was found out about it. Bodies never change once they have one. */
export class BrepHandle extends Handle {
  /** How sure it is that the body is sound (see `bodies/part.ts`). */
  sound = 0;
  props: Measurement | null = null;
  /** The tags of each face and of each edge, in the kernel's order. */
  tags: readonly [readonly (readonly Tag[])[], readonly (readonly Tag[])[]] | null = null;
  /** Its shells, and for each face the cells that it bounds. */
  shells: readonly [readonly ShellRecord[], readonly (readonly number[])[]] | null = null;
  merged: MergeRecord | null = null;
  /** The parts that one cell of a merged part lies in. */
  sources: readonly object[] | null = null;
  /** What rays are cast against, by purpose. */
  readonly meshes = new Map<string, unknown>();
  /** Whether the body, or one that it was made from, was read from a file. */
  imported = false;
  /** What became of the corners of a hollowed part's walls. */
  corners: 'sharp' | 'round' | null = null;

  constructor(brep: BrepId | null | undefined) {
    super('brep', checked(brep));
  }

  get brep(): BrepId {
    if (!this.alive) throw _disposed('body');
    return this.pointer;
  }

  /** Holds the body that a step has made of the present one, which the step has freed. */
  set brep(brep: BrepId | null | undefined) {
    const next = checked(brep);
    if (next === this.pointer) return;
    this.hold(next);
    this.sound = 0;
    this.props = null;
    this.tags = null;
    this.shells = null;
    this.meshes.clear();
  }
}

function checked(brep: BrepId | null | undefined): BrepId {
  if (!brep) throw new KernelError('kernel', 'operation returned no body');
  return brep;
}

export class CurveHandle extends Handle {
  constructor(pointer: number) {
    super('curve', pointer);
  }
}

export class SurfaceHandle extends Handle {
  constructor(pointer: number) {
    super('surface', pointer);
  }
}

export class PolyHandle extends Handle {
  constructor(pointer: number) {
    super('polybrep', pointer);
  }
}

/**
 * What was made in each open scope, the innermost one last. A scope doesn't keep it alive: the run of a
 * model that waits may let go of thousands of parts before it ends.
 */
const openScopes: WeakRef<Handle>[][] = [];

/**
 * Runs an operation, and frees the kernel objects that it made and that its result doesn't reach.
 * What it returns belongs to the surrounding scope, if any. An operation that fails frees all that it
 * made.
 *
 * Public functions that make kernel objects run in a scope, because the garbage collector frees them
 * only when the event loop gets to run, and a model in a long loop never lets it.
 */
export function scope<Result>(operation: () => Result): Result {
  const opened = openScope();
  try {
    const result = operation();
    opened.close(result);
    return result;
  } catch (error) {
    opened.close();
    throw error;
  }
}

/** A scope for whoever can't put the work into one function. Scopes close in the reverse order of opening. */
export interface Scope {
  /** Whether something that was made since the opening is still there. */
  readonly holdsAny: boolean;
  /** Frees what was made since the opening, except what `result` reaches. Harmless the second time. */
  close(result?: unknown): void;
}

export function openScope(): Scope {
  const references: WeakRef<Handle>[] = [];
  openScopes.push(references);
  return {
    get holdsAny() {
      return livingOf(references).length > 0;
    },
    close(result) {
      const level = openScopes.indexOf(references);
      if (level < 0) return;
      openScopes.splice(level);
      const made = new Set(livingOf(references));
      if (made.size === 0) return;
      const returned = _reachable(result);
      const survives = (handle: Handle): boolean =>
        returned.has(handle) ||
        handle.keepers.some((keeper) => !made.has(keeper) || survives(keeper));
      // All are judged before the first is freed, which may be the keeper of another.
      const { true: survivors = [], false: others = [] } = Object.groupBy(made, (handle) =>
        survives(handle) ? 'true' : 'false',
      );
      const outer = openScopes.at(-1);
      for (const handle of survivors) outer?.push(new WeakRef(handle)); // too many for one call's arguments
      for (const handle of others) handle.dispose();
    },
  };
}

function livingOf(references: readonly WeakRef<Handle>[]): Handle[] {
  return references
    .map((reference) => reference.deref())
    .filter((handle) => handle?.alive === true) as Handle[];
}

/** All handles that a value holds, however deep, without running any code of the value. */
export function _reachable(value: unknown): Set<Handle> {
  const found = new Set<Handle>();
  const seen = new Set<object>();
  const open: unknown[] = [value];
  while (open.length > 0) {
    const item = open.pop();
    if (typeof item !== 'object' || item === null || seen.has(item)) continue;
    seen.add(item);
    if (item instanceof Handle) {
      found.add(item);
    } else if (!isOpaque(item)) {
      if (item instanceof Map) for (const entry of item) open.push(...entry);
      if (item instanceof Set) for (const member of item) open.push(member);
      for (const key of Reflect.ownKeys(item)) {
        open.push(Reflect.getOwnPropertyDescriptor(item, key)?.value);
      }
    }
  }
  return found;
}

/** Frees all handles that a value holds, and what these keep, such as the parts that one was merged from. */
export function disposeAll(value: unknown): void {
  const found = _reachable(value);
  for (const handle of found) {
    for (const kept of _reachable(Object.values(handle))) found.add(kept); // is looked at in its turn
    handle.dispose();
  }
}

function isOpaque(item: object): boolean {
  return (
    ArrayBuffer.isView(item) ||
    item instanceof ArrayBuffer ||
    item instanceof SharedArrayBuffer ||
    item instanceof Promise ||
    item instanceof WeakMap ||
    item instanceof WeakSet
  );
}
