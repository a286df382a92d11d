import { syncBuiltinESMExports } from 'node:module';
import type { Server } from 'node:net';
import os from 'node:os';
import { getSystemErrorMap } from 'node:util';

type NativeCall = (...args: unknown[]) => number;

// These are taken here, since the code that this file holds off may replace them.
const { apply, defineProperty } = Reflect;
const { pid: ownPid } = process;
const { setPriority } = os;
const accessDenied = errorNumberOf('EACCES');

/**
 * Closes the ways to other programs that Node.js leaves open to a confined process: signals, which also start another
 * one's debugger, priorities, and local sockets, where some programs of the system run what they are told. `server`
 * listens on one that may be used, as all whose address begins like this.
 */
export function refuseOtherPrograms(server: Server, ownAddresses: string): void {
  const { _handle: handle } = server as unknown as { readonly _handle: object };
  const pipe = Reflect.getPrototypeOf(handle)!; // of all local sockets of this thread
  limit(pipe, 'connect', (_request, address) => isOwn(address));
  limit(pipe, 'bind', isOwn);
  limit(process, '_kill', (pid, signal) => pid === ownPid || signal === 0);
  limit(process, '_debugProcess', () => false);
  lock(os, 'setPriority', setOwnPriority);
  syncBuiltinESMExports(); // else `import { setPriority }` still gives the one that was replaced

  /** Calls nothing that could have been replaced by now. */
  function isOwn(address: unknown): boolean {
    if (typeof address !== 'string') return false;
    for (let index = 0; index < address.length; index += 1) {
      const character = address[index];
      if (index < ownAddresses.length && character !== ownAddresses[index]) return false;
      if (index >= ownAddresses.length && (character === '/' || character === '\\')) return false;
    }
    return address.length > ownAddresses.length;
  }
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
