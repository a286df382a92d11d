import { isPlainRecord } from '@zorlen/core';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import { createTrapError, isTrap, isWebAssemblyException, OcKernelError } from './failures.ts';
import type { OpenCascadeInstance } from './instance.ts';
import type { NativeObject } from './scope.ts';

// Model code gets views of what OpenCascade has. A view's calls first look whether the operation was stopped, and
// a native exception, which has no stack, becomes an error at the call. OpenCascade itself takes views as they
// are: its bindings only read the properties of what they are given.

/** The instance for model code. `note` is told of every native object that the model gets. */
export function wrapOcForExceptions(
  oc: OpenCascadeInstance,
  note: (object: NativeObject) => void,
): OpenCascadeInstance {
  const rethrow = createRethrowFunction(oc.getExceptionMessage);
  const wrapResult = createBindingObjectWrapper(rethrow, note);
  return createNamespaceWrapper(rethrow, wrapResult)(oc) as OpenCascadeInstance;
}

type Rethrow = (thrown: unknown) => never;
type ExceptionDecoder = OpenCascadeInstance['getExceptionMessage'];

function createRethrowFunction(decoder: ExceptionDecoder): Rethrow {
  return function rethrowIfWasmException(thrown) {
    if (!isWebAssemblyException(thrown) && !isTrap(thrown)) throw thrown;
    const error = isTrap(thrown) ? createTrapError(thrown) : toKernelError(thrown, decoder);
    Error.captureStackTrace(error, rethrowIfWasmException);
    throw error;
  };
}

function toKernelError(exception: WebAssembly.Exception, decoder: ExceptionDecoder): OcKernelError {
  try {
    return new OcKernelError(...decoder(exception));
  } catch {
    return new OcKernelError('', 'Unknown C++ exception');
  }
}

type Wrap = (value: unknown) => unknown;

/** Gives views of packages and classes, and of the instance that holds them. Other values stay as they are. */
function createNamespaceWrapper(rethrow: Rethrow, wrapResult: Wrap): Wrap {
  const views = new WeakMap<object, object>();

  function wrapNamespace(value: unknown, name = ''): unknown {
    if (!isOcNamespace(value)) return value;
    return views.getOrInsertComputed(value, () => new Proxy(value, handlerOf(name)));
  }

  function handlerOf(name: string): ProxyHandler<object> {
    const calls = new WeakMap<object, unknown>();
    const create = guardCall(`new ${name}`, construct, rethrow, wrapResult);
    return {
      get(target, key) {
        if (key === behindView) return target;
        const member: unknown = Reflect.get(target, key);
        if (typeof key === 'symbol' || key === 'prototype') return member;
        if (typeof member !== 'function' || isOcNamespace(member)) {
          return wrapNamespace(member, key);
        }
        return calls.getOrInsertComputed(member, () =>
          guardCall(name === '' ? key : `${name}.${key}`, member, rethrow, wrapResult),
        );
      },
      construct: (target, args) => create.call(target, ...args) as object,
    };
  }

  return (value) => wrapNamespace(value);
}

function construct(this: unknown, ...args: unknown[]): unknown {
  return Reflect.construct(this as new () => object, args);
}

/** Classes hold static functions too. Enumerations look like packages, and have nothing to wrap. */
function isOcNamespace(value: unknown): value is object {
  const isClass = typeof value === 'function' && isBindingObject(value.prototype);
  return isClass || isPlainRecord(value);
}

/** Gives views of the objects that OpenCascade returns, but not of points and the like: models make very many. */
function createBindingObjectWrapper(rethrow: Rethrow, note: (object: NativeObject) => void): Wrap {
  const handlers = new WeakMap<object, ProxyHandler<NativeObject>>();

  function wrapBindingResult(value: unknown): unknown {
    if (!isBindingObject(value) || unwrapNative(value) !== value) return value;
    note(value);
    const { constructor } = value;
    if (constructor.name.startsWith('gp_')) return value;
    return new Proxy(value, handlers.getOrInsertComputed(constructor, handlerOf));
  }

  function handlerOf({ name }: { readonly name?: string }): ProxyHandler<NativeObject> {
    const calls = new WeakMap<object, unknown>();
    return {
      get(target, key) {
        if (key === behindView) return target;
        const member: unknown = Reflect.get(target, key);
        if (typeof member !== 'function' || key === 'constructor') return member;
        if (ownershipMethods.has(key)) return member.bind(target);
        return calls.getOrInsertComputed(member, () =>
          guardCall(`${name || 'OC'}.${String(key)}`, member, rethrow, wrapBindingResult),
        );
      },
    };
  }

  return wrapBindingResult;
}

/** Work also after the operation was stopped. */
const ownershipMethods = new Set<PropertyKey>([
  'delete',
  'deleteLater',
  'isDeleted',
  Symbol.dispose,
]);

function isBindingObject(value: unknown): value is NativeObject {
  return typeof (value as Partial<NativeObject> | null | undefined)?.delete === 'function';
}

const behindView = Symbol('behind a view');

/** What stands behind a view that model code was given. Other values are given back. */
export function unwrapNative(value: unknown): unknown {
  return (value as { [behindView]?: unknown } | null | undefined)?.[behindView] ?? value;
}

/** A call into OpenCascade from model code. Stack frames show its name. */
function guardCall(name: string, call: Function, rethrow: Rethrow, wrapResult: Wrap) {
  const calls = {
    [name](this: unknown, ...args: unknown[]): unknown {
      checkAbort();
      refuseMissingNumbers(name, args);
      try {
        return wrapResult(Reflect.apply(call, unwrapNative(this), args));
      } catch (thrown) {
        return rethrow(thrown);
      }
    },
  };
  return calls[name]!;
}

/** The bindings take a missing size for a number that is none, at which OpenCascade later breaks down. */
function refuseMissingNumbers(name: string, args: readonly unknown[]): void {
  for (const [index, value] of args.entries()) {
    if (value === undefined || (typeof value === 'number' && !Number.isFinite(value))) {
      throw new TypeError(`${name}: argument ${index + 1} is ${value}.`);
    }
  }
}
