import { isPlainRecord } from '@zorlen/core';

export type ModelExports = Readonly<Record<string, unknown>>;

const namedExports = new WeakMap<ModelExports, ModelExports>();

/**
 * Gives a model's exports by their names, also those of `module.exports = { main() {} }`, which arrive as one
 * record in the default export. The same module always gives the same record.
 */
export function nameExports(exports: ModelExports): ModelExports {
  return namedExports.getOrInsertComputed(exports, () => {
    const { default: byDefault, ...others } = exports;
    return isPlainRecord(byDefault) ? { ...byDefault, ...others } : exports;
  });
}
