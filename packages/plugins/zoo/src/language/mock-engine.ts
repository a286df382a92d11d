import type { EngineManager } from '../wire/engine-connection.ts';
import { KclError } from './errors.ts';

const REFUSAL = 'Mock execution should not require websocket modeling commands';

/** Stands in where a program is run for its variables alone. Nothing is built. */
export class MockEngineConnection implements EngineManager {
  async sendModelingCommandFromWasm(): Promise<Uint8Array> {
    throw KclError.simple('engine', REFUSAL);
  }

  fireModelingCommandFromWasm(): void {
    throw KclError.simple('engine', `${REFUSAL} (fire path)`);
  }

  async startNewSession(): Promise<void> {
    // There is none.
  }
}
