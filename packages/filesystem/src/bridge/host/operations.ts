/**
 * An object with other operations in place of some of its own. All others are called on the
 * object itself, so that it may be of any class.
 */
export function withOperations<Handlers extends object, Operations extends object>(
  handlers: Handlers,
  operations: Operations,
): Omit<Handlers, keyof Operations> & Operations {
  const served = new Proxy(operations, {
    has: (own, name) => name in own || name in handlers,
    get(own, name) {
      if (Object.hasOwn(own, name)) return Reflect.get(own, name);
      const member: unknown = Reflect.get(handlers, name);
      return typeof member === 'function' ? member.bind(handlers) : member;
    },
  });
  return served as Omit<Handlers, keyof Operations> & Operations;
}
