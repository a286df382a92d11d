/** Whether two values are equal. Those with an `equals` of their own, such as shapes, tell it; others by their parts. */
export function _same(a: unknown, b: unknown): boolean {
  if (a === b || Object.is(a, b)) return true;
  if (!isObject(a) || !isObject(b) || Object.getPrototypeOf(a) !== Object.getPrototypeOf(b)) {
    return false;
  }
  return typeof a['equals'] === 'function' ? a['equals'](b) : _sameFields(a, b);
}

/** Whether the fields of two records or lists are equal, whatever `equals` they have. */
export function _sameFields(a: object, b: object): boolean {
  const [ofA, ofB] = [new Map(Object.entries(a)), new Map(Object.entries(b))];
  return (
    ofA.size === ofB.size && ofA.entries().every(([name, value]) => _same(value, ofB.get(name)))
  );
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
