// All models share the library: what one put in the place of a function, the next one would get.

/** Lets nobody put anything else in the place of the object's functions, while a tracer may still wrap them. */
export function keepFunctions<Holder extends object>(holder: Holder): Holder {
  for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(holder))) {
    if (typeof value === 'function') Object.defineProperty(holder, name, { writable: false });
  }
  return holder;
}

/** Keeps the functions of classes, with all that they inherit. */
export function keepClasses(classes: readonly { readonly prototype: object }[]): void {
  for (const shared of classes) {
    keepFunctions(shared);
    let prototype = shared.prototype;
    while (prototype !== Object.prototype) {
      keepFunctions(prototype);
      prototype = Object.getPrototypeOf(prototype) as object;
    }
  }
}
