import type { HostGrant } from './authority.ts';

const MAX_GRANTS = 64;

/** Refuses members that nobody knows, and getters: they could answer otherwise after the check. */
export function record<Value extends object>(
  value: Value,
  keys: readonly string[],
  context: string,
): Value {
  const isRecord = typeof value === 'object' && value !== null && !Array.isArray(value);
  const isPlain =
    isRecord &&
    Reflect.ownKeys(value).every(
      (key) =>
        typeof key === 'string' &&
        keys.includes(key) &&
        'value' in Object.getOwnPropertyDescriptor(value, key)!,
    );
  if (!isPlain) throw new TypeError(`INVALID_${context}`);
  return value;
}

/** Copies the grants without calling anything of the caller's list. */
export function fixedGrantArray(value: readonly HostGrant[]): HostGrant[] {
  const refuse = (): never => {
    throw new TypeError('INVALID_HOST_GRANTS');
  };
  if (!Array.isArray(value)) return refuse();
  const length: unknown = Object.getOwnPropertyDescriptor(value, 'length')?.value;
  if (!Number.isSafeInteger(length) || (length as number) < 0 || (length as number) > MAX_GRANTS) {
    return refuse();
  }
  const grants = Array.from({ length: length as number }, (_, index) => {
    const item = Object.getOwnPropertyDescriptor(value, index);
    return item && 'value' in item ? (item.value as HostGrant) : refuse();
  });
  // The indices and the length itself.
  return Reflect.ownKeys(value).length === grants.length + 1 ? grants : refuse();
}
