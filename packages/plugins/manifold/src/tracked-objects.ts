import { messageOf } from '@zorlen/core';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import { openRadiusReaders } from './open-circles.ts';

/** Something in the library's own memory, which JavaScript never frees. */
interface NativeObject {
  delete(): void;
  isDeleted(): boolean;
}

export interface TrackedObjects {
  /** Also notes what `new` gives, which no method returns. */
  trackConstructor<Constructor extends object>(constructor: Constructor): Constructor;
  /** Frees every object that was met since the last time. */
  deleteAll(): void;
}

type Method = (this: unknown, ...args: unknown[]) => unknown;

/** These take one shape, and pass over the others that a model gives them, as in `plate.subtract(slot, hole)`. */
const combining = new Set(['add', 'subtract', 'intersect']);

/**
 * These take several numbers only as a list, and pass over all but the first. Tells whether that gives another shape, as in
 * `Manifold.cube(10, 20, 30)`: `scale(2, 2, 2)` is what it reads, and a second number alone may stand for "center".
 */
const misread: Readonly<Record<string, (numbers: readonly unknown[]) => boolean>> = {
  cube: ({ length }) => length > 2,
  square: ({ length }) => length > 1,
  scale: (numbers) => new Set(numbers).size > 1,
  mirror: ([, ...others]) => others.some(Boolean),
};

/**
 * Notes every object that a call of the library takes or returns. The library's own collector knows only what its
 * constructing functions return: each rebuild of a plate with 200 holes left 30 MB behind.
 *
 * This changes the library for good: no call begins after the operation was stopped, an object may be deleted twice, and
 * a call that combines two shapes takes more. Circles that a call leaves to the library's detail are told by their radius.
 */
export function trackObjects(wasm: object, onOpenCircle: (radius: number) => void): TrackedObjects {
  const met = new Set<NativeObject>();
  const note = (value: unknown) => {
    if (isNativeObject(value)) met.add(value);
  };
  const track = (name: string, method: Method): Method => {
    const readOpenRadius = openRadiusReaders[name];
    return function (...args) {
      checkAbort();
      refuseMisplaced(name, args);
      const radius = readOpenRadius?.(...(args as number[]));
      if (radius !== undefined) onOpenCircle(radius);
      note(this);
      for (let index = 0; index < args.length; index += 1) {
        refuseMissingNumber(name, args[index]);
        note(args[index]);
      }
      try {
        let result = Reflect.apply(method, this, args);
        note(result);
        const others = combining.has(name) ? args.slice(1).filter(isNativeObject) : [];
        for (const other of others) {
          result = Reflect.apply(method, result, [other]);
          note(result);
        }
        return result;
      } catch (error) {
        throw explainDeletedObject(name, error);
      }
    };
  };
  const trackMembers = (holder: object, isTracked: (name: string) => boolean) => {
    const members = holder as Record<string, Method>;
    for (const name of Object.getOwnPropertyNames(holder).filter(isTracked)) {
      const method = members[name];
      // The bindings keep a function's overloads in its own properties.
      if (typeof method === 'function') members[name] = Object.assign(track(name, method), method);
    }
  };

  // functions that make objects out of nothing, and the one that tells how many segments a circle will have
  trackMembers(wasm, (name) => name.startsWith('_') || name === 'getCircularSegments');
  const { Manifold, CrossSection } = wasm as Readonly<Record<string, object>>;
  trackMembers(Manifold!, (name) => name === 'cube');
  trackMembers(CrossSection!, (name) => name === 'square');
  const { handle, classes } = findPrototypes(wasm);
  for (const prototype of classes) trackMembers(prototype, (name) => name !== 'constructor');
  trackMembers(handle, (name) => name === 'clone');
  allowSecondDelete(handle);

  return {
    trackConstructor: (constructor) =>
      new Proxy(constructor, {
        construct(target, args) {
          const created = Reflect.construct(target as never, args) as object;
          note(created);
          return created;
        },
      }),
    deleteAll() {
      for (const object of met) object.delete();
      met.clear();
    },
  };
}

function isNativeObject(value: unknown): value is NativeObject {
  return typeof value === 'object' && value !== null && '$$' in value;
}

/**
 * The library makes nothing of a size that is no number, and says nothing of it. The functions for people have set
 * what may be left out before they call one whose name begins with "_".
 */
function refuseMissingNumber(name: string, value: unknown): void {
  if (!name.startsWith('_')) return;
  const isPoint = typeof value === 'object' && value !== null && 'x' in value;
  if (isPoint ? !Object.values(value).some(isMissing) : !isMissing(value)) return;
  throw new TypeError(`${labelOf(name)}: a size or a place is no number.`);
}

function refuseMisplaced(name: string, args: readonly unknown[]): void {
  const isMisread = misread[name];
  const numbers = isMisread ? args.filter((value) => typeof value === 'number') : [];
  if (isMisread?.(numbers)) {
    const list = `[${numbers.join(', ')}]`;
    // Models that wrote it so far have it there.
    const centred = /cube|square/.test(name) ? `, or ${name}(${list}, true) around the origin` : '';
    throw new TypeError(
      `${name}: several numbers need brackets. Write ${name}(${list})${centred}.`,
    );
  }
  // The library would take it for an upper radius of 1 or 0.
  if (name === '_Cylinder' && typeof args[2] === 'boolean') {
    throw new TypeError(
      'cylinder: "center" is its fifth value. Write cylinder(height, radius, radius, 0, center).',
    );
  }
}

function isMissing(value: unknown): boolean {
  return value === undefined || Number.isNaN(value);
}

/** The function's name as people know it. */
function labelOf(name: string): string {
  return name.replace(/^_(.)/, (_, initial: string) => initial.toLowerCase());
}

/** What all native objects inherit, and what those of each class do. */
function findPrototypes(wasm: object) {
  const members = wasm as Record<string, { readonly prototype?: object }>;
  const handle = Object.getPrototypeOf(members['Vector_vec3']!.prototype) as NativeObject;
  const classes = Object.values(members).flatMap(
    ({ prototype }) => classPrototypeOf(prototype, handle) ?? [],
  );
  return { handle, classes };
}

/** Functions for people stand in the place of some classes, whose real prototypes are one step further up. */
function classPrototypeOf(prototype: object | undefined, handle: object): object | undefined {
  const parent: unknown = prototype && Object.getPrototypeOf(prototype);
  return parent === handle ? prototype : parent ? classPrototypeOf(parent, handle) : undefined;
}

/** Models may free what they no longer need, and the library's collector then frees it once more. */
function allowSecondDelete(handle: NativeObject): void {
  const { delete: free } = handle;
  handle.delete = function () {
    if (!this.isDeleted()) Reflect.apply(free, this, []);
  };
}

/** The bindings speak of pointers. */
function explainDeletedObject(name: string, error: unknown): unknown {
  if (!/\bdeleted\b/.test(messageOf(error)) || (error as Error).name !== 'BindingError')
    return error;
  const message = `${labelOf(name)}: a solid or cross-section was used after it was deleted.`;
  return new TypeError(message, { cause: error });
}
