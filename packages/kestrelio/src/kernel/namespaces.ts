import { isPlainRecord } from '@zorlen/core';
import type { KernelNamespace, RawModule } from '@zorlen/nurbs-kernel';
import { _cppError } from './native-failures.ts';

/** A required parameter's name, or the name of an optional one with its default. */
type Parameter = string | readonly [name: string, fallback: unknown];
export type Signatures = Readonly<Record<string, readonly Parameter[]>>;

type AnyFunction = (...values: unknown[]) => unknown;

/**
 * Arranges the flat object that the kernel's module is: "runtime__reserve" becomes `runtime.reserve`,
 * the number "BooleanOp_UNION" becomes `BooleanOp.UNION`, calls take keywords where `signatures` names
 * their parameters, and their native exceptions become errors.
 */
export function namespaced(raw: RawModule, signatures: Signatures): KernelNamespace {
  const root: Record<string, unknown> = {};
  const memberOf = (group: string) => (root[group] ??= {}) as Record<string, unknown>;
  const wrapped = (key: string, call: AnyFunction) => {
    const restored = restoring(raw, key, call);
    const parameters = Object.hasOwn(signatures, key) ? signatures[key] : undefined;
    return parameters ? keywords(key, restored, parameters) : restored;
  };
  for (const [name, value] of Object.entries(raw)) {
    if (name.startsWith('corvanel__')) continue;
    if (typeof value === 'function') {
      const call = value as AnyFunction;
      const [, group, member] = /^(.+?)__(.*)$/.exec(name) ?? [];
      if (group && member !== undefined) {
        memberOf(group)[member] = wrapped(`${group}.${member}`, call);
      } else {
        root[name] = wrapped(name, call);
      }
      continue;
    }
    const [, group, member] =
      /^([A-Z](?=.*?[a-z].*?_)[A-Za-z0-9]*)_([A-Z][A-Z0-9_]*)$/.exec(name) ?? [];
    if (typeof value === 'number' && group && member) memberOf(group)[member] = value;
    else root[name] = value;
  }
  return root as unknown as KernelNamespace;
}

/** Lets a function take its last parameters by name, in one record after the others. */
export function keywords(
  name: string,
  call: AnyFunction,
  parameters: readonly Parameter[],
): AnyFunction {
  const names = parameters.map((parameter) =>
    typeof parameter === 'string' ? parameter : parameter[0],
  );
  return (...values) => {
    const last = values.at(-1);
    const named = isKeywordRecord(last, names.slice(values.length - 1)) ? last : undefined;
    if (!named && values.length >= parameters.length) return call(...values);
    const given = named ? values.slice(0, -1) : values;
    const others = parameters.slice(given.length).map((parameter, index) => {
      const key = names[given.length + index]!;
      if (named && Object.hasOwn(named, key)) return named[key];
      if (typeof parameter !== 'string') return parameter[1];
      throw new TypeError(`${name}: missing argument ${key}`);
    });
    return call(...given, ...others);
  };
}

/** A record that names parameters not yet given. Others, such as descriptions, are plain arguments. */
function isKeywordRecord(
  value: unknown,
  open: readonly string[],
): value is Readonly<Record<string, unknown>> {
  if (!isPlainRecord(value)) return false;
  const keys = Object.keys(value);
  return keys.length > 0 && keys.every((key) => open.includes(key));
}

/** Native exceptions become errors; those that refuse a value say which call it was given to. */
function restoring(raw: RawModule, name: string, call: AnyFunction): AnyFunction {
  return (...values) => {
    try {
      return call(...values);
    } catch (thrown) {
      const error = _cppError(raw, thrown);
      if (error !== thrown && error instanceof RangeError)
        error.message = `${name}: ${error.message}`;
      throw error;
    }
  };
}
