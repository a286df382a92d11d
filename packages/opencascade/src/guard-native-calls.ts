import { checkAbort } from '@zorlen/runtime/kernel-services';
import { toCallError } from './failures.ts';
import type { OpenCascadeInstance } from './instance.ts';
import { isNativeObject, type NativeObject } from './scope.ts';

type Call = (this: unknown, ...args: unknown[]) => unknown;
type NativeClass = Call & { readonly prototype: object };

/**
 * Lets no call into OpenCascade begin after the operation was stopped, and makes errors of its exceptions, which
 * have no stack. `note` is told of every native object that a call gives. Classes whose name matches `unguarded`
 * stay as they are.
 *
 * The classes themselves are changed: views of their objects would cost a model with many edges a quarter more time.
 */
export function guardNativeCalls(
  oc: OpenCascadeInstance,
  note: (object: NativeObject) => void,
  unguarded?: RegExp,
): void {
  const guard = (name: string, call: Call): Call => {
    const calls = {
      // Stack frames show the name.
      [name]: function (this: unknown, ...args: unknown[]): unknown {
        checkAbort();
        refuseMissingNumbers(name, args);
        try {
          const result: unknown = new.target
            ? Reflect.construct(call, args)
            : Reflect.apply(call, this, args);
          if (isNativeObject(result)) note(result);
          return result;
        } catch (thrown) {
          throw toCallError(thrown, oc);
        }
      },
    };
    return calls[name]!;
  };

  const members = oc as unknown as Record<string, unknown>;
  for (const [className, member] of Object.entries(members)) {
    if (!isNativeClass(member) || unguarded?.test(className)) continue;
    for (const holder of [member, member.prototype]) {
      for (const [key, { value: call }] of Object.entries(descriptorsOf(holder))) {
        if (typeof call !== 'function' || unguardedKeys.has(key)) continue;
        // The bindings keep a function's overloads in its own properties.
        const guarded = Object.assign(guard(`${className}.${key}`, call as Call), call);
        Object.assign(holder, { [key]: guarded });
      }
    }
    const create = Object.setPrototypeOf(guard(className, member), member); // for its static functions
    members[className] = Object.assign(create, { prototype: member.prototype });
  }
}

const { getOwnPropertyDescriptors: descriptorsOf } = Object; // reading some members throws

/** `delete` also works after the operation was stopped, like what all classes inherit. */
const unguardedKeys = new Set(['constructor', 'delete']);

function isNativeClass(value: unknown): value is NativeClass {
  return typeof value === 'function' && isNativeObject(value.prototype);
}

/** The bindings take a missing size for a number that is none, at which OpenCascade later breaks down. */
function refuseMissingNumbers(name: string, args: readonly unknown[]): void {
  for (let index = 0; index < args.length; index += 1) {
    const value = args[index];
    if (value === undefined || (typeof value === 'number' && !Number.isFinite(value))) {
      throw new TypeError(`${name}: argument ${index + 1} is ${value}.`);
    }
  }
}
