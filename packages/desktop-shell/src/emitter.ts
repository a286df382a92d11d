import { EventEmitter } from 'node:events';
import type { Emitter } from './contract.ts';

interface OwnEmitter<Events extends Record<keyof Events, unknown[]>> extends Emitter<Events> {
  emit<Name extends keyof Events>(event: Name, ...args: Events[Name]): boolean;
  listenerCount(event: keyof Events): number;
}

/** The emitter of Node.js, typed as the contract wants it. */
export const TypedEmitter = EventEmitter as unknown as new <
  Events extends Record<keyof Events, unknown[]>,
>() => OwnEmitter<Events>;
