// The only use of node:vm. Pages load this file too, so the module is asked for, not imported.
import { codeOf } from '@zorlen/core';

// The types of pages have no Node.js either.
interface Vm {
  createContext(globals: object): object;
  Script: new (code: string) => { runInContext(realm: object, limits: { timeout: number }): void };
}
const { process } = globalThis as { process?: { getBuiltinModule?(name: 'node:vm'): Vm } };

const vm = process?.getBuiltinModule?.('node:vm');
const call = vm === undefined ? undefined : new vm.Script('run()');
let realm: { run?: () => void } | undefined;

/**
 * Runs a synchronous function that may never end. Gives its result, or nothing when the time was up or
 * when nothing here can stop it, as in a page. The guard costs about 0.4 ms, whatever runs in it.
 */
export function runWithin<T>(milliseconds: number, run: () => T): { result: T } | undefined {
  if (vm === undefined || call === undefined) return undefined;
  let outcome: { result: T } | undefined;
  realm ??= vm.createContext({}) as { run?: () => void };
  realm.run = () => {
    outcome = { result: run() };
  };
  try {
    call.runInContext(realm, { timeout: milliseconds });
  } catch (error) {
    if (codeOf(error) !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error;
  } finally {
    delete realm.run;
  }
  return outcome;
}
