/*
 * Ties one transport, one bridge and one library context into a session, and replaces them
 * together. initialize ends the former session before it opens the next; until it has succeeded,
 * and after cleanup, context and bridge are undefined. Queries and exports go through the same
 * bridge as the library's own commands, so timeouts and interruptions apply to them too.
 */
import type { ModelingCmd, OutputFormat3d } from '@kittycad/lib';
import { decode } from '@msgpack/msgpack';
import { randomUuid, type Unsubscribe } from '@zorlen/core';
import type {
  EngineConnection,
  LibraryContext,
  LibraryModule,
  SceneFile,
} from '../wire/engine-connection.ts';
import type { ModelingResponse } from '../wire/envelopes.ts';
import { ZooEngineBridge } from './bridge.ts';
import { ZooWebSocketTransport, type TransportOptions } from './transport.ts';

export interface RemoteConnectionOptions extends TransportOptions {
  readonly library: LibraryModule;
  /** Lets the library read the project. */
  readonly fileSystemManager: object;
}

/** Connects the language library with the remote engine. Each session has a scene of its own, empty at first. */
export class RemoteEngineConnection implements EngineConnection {
  readonly #options: RemoteConnectionOptions;
  #session: ZooEngineSession | undefined;

  constructor(options: RemoteConnectionOptions) {
    this.#options = options;
  }

  get context(): LibraryContext | undefined {
    return this.#session?.context;
  }

  get bridge(): ZooEngineBridge | undefined {
    return this.#session?.bridge;
  }

  async initialize(): Promise<void> {
    await this.cleanup();
    // Assigned only once the session is complete, so a failed opening leaves the connection
    // without one.
    this.#session = await openSession(this.#options);
  }

  onSessionClosed(handler: () => void): Unsubscribe {
    // The handler belongs to the present session and isn't carried over to the next. Without a
    // session nothing is subscribed.
    return this.#session?.transport.onSocketClosed(handler) ?? (() => undefined);
  }

  interrupt(message: string | undefined): void {
    this.#session?.bridge.interrupt(message);
  }

  async query(command: ModelingCmd): Promise<object> {
    const answer = await this.#ask(command);
    // A command whose answer has no data gives an empty object.
    return (answer as { modeling_response: ModelingResponse }).modeling_response.data ?? {};
  }

  async exportScene(format: OutputFormat3d): Promise<SceneFile[]> {
    const exported = await this.#ask({ type: 'export', entity_ids: [], format });
    return (exported as { files: ExportedFile[] }).files.map(({ name, contents }) => ({
      name,
      contents: typeof contents === 'string' ? Buffer.from(contents, 'base64') : contents,
    }));
  }

  async cleanup(): Promise<void> {
    const session = this.#session;
    // Cleared before the first wait, so a query made meanwhile is refused and a second cleanup
    // finds nothing to free twice.
    this.#session = undefined;
    if (!session) return;
    const { bridge, transport, context } = session;
    // Begins to wait for the unsettled commands, which the next line then fails; otherwise the
    // wait could last until their timeouts.
    const told = bridge.flushPending();
    bridge.dispose();
    transport.dispose();
    await told; // the library can't hear of a failure once its context is gone
    context.free();
  }

  async #ask(command: ModelingCmd): Promise<unknown> {
    if (!this.#session) throw new Error('The remote engine is not connected.');
    // The same id goes into the request and to the bridge, which finds the answer by it. If the
    // engine refuses the command, this rejects with the bridge's failure text, a string and not an
    // Error.
    const id = randomUuid();
    const request = JSON.stringify({ type: 'modeling_cmd_req', cmd_id: id, cmd: command });
    const answer = await this.#session.bridge.sendModelingCommandFromWasm(id, '', request);
    return (decode(answer) as { resp: { data: unknown } }).resp.data;
  }
}

interface ExportedFile {
  readonly name: string;
  /** Text where the engine answered in JSON. */
  readonly contents: Uint8Array | string;
}

interface ZooEngineSession {
  readonly transport: ZooWebSocketTransport;
  readonly bridge: ZooEngineBridge;
  readonly context: LibraryContext;
}

async function openSession(options: RemoteConnectionOptions): Promise<ZooEngineSession> {
  const { library, fileSystemManager, logger } = options;
  const transport = new ZooWebSocketTransport(options);
  // Made before the socket opens, so it is subscribed when the first messages are emitted. Its
  // sendResponse reads context only when an answer is handed over, and by then the library has
  // received the bridge through that context.
  const bridge = new ZooEngineBridge({
    transport,
    logger,
    sendResponse: (answer) => context.sendResponse(answer),
  });
  let context: LibraryContext;
  try {
    await transport.initialize();
    context = new library.Context(bridge, fileSystemManager);
  } catch (error) {
    // Also reached when the Context constructor throws, in which case an open socket has to be
    // closed.
    bridge.dispose();
    transport.dispose();
    throw error;
  }
  return { transport, bridge, context };
}
