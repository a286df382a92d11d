import { isWrappableValue, unwrapValue } from '../diagnostics/traced-values.ts';

export interface TracedLibrary<Library> {
  readonly library: Library;
  /** The library's own values, where model code gives back what it got. */
  unwrap(value: unknown): unknown;
}

/** Runs a call, which is named after its place: "booleans.subtract", "Solid.fillet". */
export type AroundCall = <Result>(name: string, call: () => Result) => Result;

/**
 * Lets `aroundCall` see every call into the library, also those on the objects that it returns. The library
 * itself never meets a wrapper, except in what a callback of the model returns.
 */
export function traceLibrary<Library extends object>(
  library: Library,
  aroundCall: AroundCall,
): TracedLibrary<Library> {
  const proxyToRaw = new WeakMap<object, object>();
  const rawToProxy = new WeakMap<object, object>();
  const unwrap = (value: unknown) => unwrapValue(value, proxyToRaw);

  const wrap = (value: unknown, name: string): unknown => {
    if (!isWrappableValue(value) || proxyToRaw.has(value)) return value;
    const known = rawToProxy.get(value);
    if (known) return known;
    const proxy = new Proxy(value, handlerFor(name));
    proxyToRaw.set(proxy, value);
    rawToProxy.set(value, proxy);
    return proxy;
  };

  const handlerFor = (name: string): ProxyHandler<object> => ({
    get(target, key) {
      const value: unknown = Reflect.get(target, key);
      if (typeof key === 'symbol' || mustBeRaw(target, key, value)) return value;
      return wrap(value, name === '' ? key : `${name}.${key}`);
    },
    set: (target, key, value) => Reflect.set(target, key, unwrap(value)),
    apply: (target, self, args) =>
      aroundCall(name, () => {
        const result = Reflect.apply(target as () => unknown, unwrap(self), unwrap(args) as []);
        return wrap(result, nameOfResult(result, name));
      }),
    construct: (target, args, newTarget) =>
      aroundCall(name, () => {
        const constructor = unwrap(newTarget) as new () => object;
        const instance = Reflect.construct(
          target as new () => object,
          unwrap(args) as [],
          constructor,
        );
        // The model's own subclasses keep private fields on the object itself.
        return constructor === target ? (wrap(instance, name) as object) : instance;
      }),
  });

  return { library: wrap(library, '') as Library, unwrap };
}

function mustBeRaw(target: object, key: string, value: unknown): boolean {
  if (key === 'prototype') return true; // `instanceof` compares it
  if (value === Reflect.get(Function.prototype, key)) return true; // "call" comes back as a call
  const own = Reflect.getOwnPropertyDescriptor(target, key);
  return own?.configurable === false && own.writable === false; // no proxy may answer anything else
}

/** Long chains of calls shall not have long names. */
function nameOfResult(result: unknown, call: string): string {
  const className = (result as object | undefined)?.constructor?.name;
  const isNamed = className && className !== 'Object' && className !== 'Function';
  return isNamed ? className : call.slice(call.lastIndexOf('.') + 1);
}
