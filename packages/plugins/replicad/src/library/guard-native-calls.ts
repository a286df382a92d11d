import { OcKernelError, type NativeObject, type OpenCascadeInstance } from '@zorlen/opencascade';
import { checkAbort } from '@zorlen/runtime/kernel-services';

type Call = (this: unknown, ...args: unknown[]) => unknown;
type NativeClass = (new (...args: unknown[]) => NativeObject) & { readonly prototype: object };

/**
 * An outline takes tens of thousands of calls to its points and curves, a third of whose time guards would add. What
 * finds and joins them is guarded.
 */
const outlineClasses = /^(?:gp|Bnd)_.*2d$|^Geom2d_/;

/**
 * Lets no call into OpenCascade begin after the operation was stopped, and makes errors of its exceptions, which
 * have no stack. `note` is told of every native object that a call gives.
 *
 * The classes themselves are changed: views of their objects would cost a model with many edges a third more time.
 */
export function guardNativeCalls(
  oc: OpenCascadeInstance,
  note: (object: NativeObject) => void,
): void {
  const guard = (name: string, call: Call): Call => {
    const calls = {
      [name](this: unknown, ...args: unknown[]) {
        checkAbort();
        try {
          const result = Reflect.apply(call, this, args);
          if (isNativeObject(result)) note(result);
          return result;
        } catch (thrown) {
          if (!(thrown instanceof WebAssembly.Exception)) throw thrown;
          const error = new OcKernelError(...oc.getExceptionMessage(thrown));
          Error.captureStackTrace(error, calls[name]);
          throw error;
        }
      },
    };
    // The bindings keep a function's overloads in its own properties.
    return Object.setPrototypeOf(calls[name]!, call);
  };

  allowSecondDelete(oc.gp_Pnt.prototype);
  const members = oc as unknown as Record<string, unknown>;
  for (const [className, member] of Object.entries(members)) {
    if (!isNativeClass(member) || outlineClasses.test(className)) continue;
    for (const holder of [member, member.prototype]) {
      for (const [key, { value: call }] of Object.entries(descriptorsOf(holder))) {
        if (typeof call !== 'function' || key === 'constructor') continue;
        Object.assign(holder, { [key]: guard(`${className}.${key}`, call as Call) });
      }
    }
    const create = guard(`new ${className}`, (...args) => new member(...args));
    members[className] = new Proxy(member, { construct: (_, args) => create(...args) as object });
  }
}

/** The library deletes what it has wrapped once nobody refers to it any more, whether it's still there or not. */
function allowSecondDelete(prototype: object): void {
  const base = Object.getPrototypeOf(prototype) as Required<NativeObject> & Disposable;
  const free = base.delete;
  base.delete = function (this: Required<NativeObject>) {
    if (!this.isDeleted()) free.call(this);
  };
  base[Symbol.dispose] = base.delete;
}

const { getOwnPropertyDescriptors: descriptorsOf } = Object; // reading some members throws

function isNativeClass(value: unknown): value is NativeClass {
  return typeof value === 'function' && isNativeObject(value.prototype);
}

function isNativeObject(value: unknown): value is NativeObject {
  return typeof (value as Partial<NativeObject> | null | undefined)?.isDeleted === 'function';
}
