import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';
import { getSystemErrorMap } from 'node:util';

type NativeCall = (...args: unknown[]) => number;

// These are taken here, since the code that this file holds off may replace them.
const { apply, defineProperty } = Reflect;
const { pid: ownPid } = process;
const { setPriority } = os;
const accessDenied = errorNumberOf('EACCES');

/**
 * Closes the ways out that Node.js leaves open to a confined process: the network with all local sockets, signals, which
 * also start another process's debugger, and priorities. Servers that listen already go on taking connections.
 */
export function isolate(): void {
  process.permission?.drop('net');
  limit(process, '_kill', (pid, signal) => pid === ownPid || signal === 0);
  limit(process, '_debugProcess', () => false);
  lock(os, 'setPriority', setOwnPriority);
  syncBuiltinESMExports(); // else `import { setPriority }` still gives the one that was replaced
}

function limit(owner: object, name: string, admits: (...args: unknown[]) => boolean): void {
  const call = Reflect.get(owner, name) as NativeCall;
  lock(owner, name, function (this: unknown, ...args: unknown[]): number {
    return apply(admits, undefined, args) ? apply(call, this, args) : accessDenied;
  });
}

function setOwnPriority(
  ...[pid, priority]: [priority: number] | [pid: number, priority: number]
): void {
  if (priority !== undefined && pid !== 0 && pid !== ownPid) {
    const refusal: NodeJS.ErrnoException = new Error('This process may set only its own priority.');
    refusal.code = 'EACCES';
    throw refusal;
  }
  setPriority(pid, priority!);
}

/** Nobody can put the old one back. */
function lock(owner: object, name: string, value: unknown): void {
  defineProperty(owner, name, { value, writable: false, configurable: false });
}

function errorNumberOf(code: string): number {
  return [...getSystemErrorMap()].find(([, [name]]) => name === code)![0];
}
