import { CodedError } from '@zorlen/core';
import {
  ChannelClosedError,
  createBridgeCall,
  createChannelClient,
  wrapMessagePort,
  type BridgeCall,
  type ChannelClient,
} from '@zorlen/rpc';
import type { EndWatch } from '@zorlen/types';
import { keepApplicationState } from '../wire/application-state.ts';
import type { NodeFsPort } from './port.ts';
import {
  changeOperations,
  nodeFsProtocol,
  type NodeFsAnswers,
  type NodeFsHost,
  type NodeFsOperation,
  type NodeFsRequestOf,
  type NodeFsWatchRequest,
} from './protocol.ts';

/** Nothing more comes over the channel. What was asked last may have been done. */
export class NodeFsChannelClosedError extends CodedError {
  /** The request had no effect, so it can be sent again over another channel. */
  readonly changedNothing: boolean;

  constructor({ changedNothing = false, ...options }: ClosedErrorOptions = {}) {
    super('NODE_FS_CHANNEL_CLOSED', 'The filesystem channel is closed.', options);
    this.changedNothing = changedNothing;
  }
}

interface ClosedErrorOptions extends ErrorOptions {
  readonly changedNothing?: boolean;
}

export interface NodeFsRequestOptions {
  readonly signal?: AbortSignal | undefined;
  /** Hears what the host tells beside its answer. */
  readonly onReport?: (report: unknown) => void;
}

/** A connection to the process that holds project folders. The clients of all its roots share it. */
export class NodeFsChannel {
  readonly #client: ChannelClient<typeof nodeFsProtocol>;
  readonly #bridge: BridgeCall<typeof nodeFsProtocol>;

  constructor(port: NodeFsPort) {
    this.#client = createChannelClient({
      port: wrapMessagePort(port as MessagePort), // it needs no more of a port than this one has
      protocolSchemas: nodeFsProtocol,
    });
    this.#bridge = createBridgeCall(this.#client);
  }

  async request<Op extends NodeFsOperation>(
    request: NodeFsRequestOf<Op>,
    { signal, onReport }: NodeFsRequestOptions = {},
  ): Promise<NodeFsAnswers[Op]> {
    try {
      const transfer: object[] = []; // callers keep their bytes
      const answer = await this.#bridge.call('request', request, {
        signal,
        transfer,
        onProgress: onReport,
      });
      return answer as NodeFsAnswers[Op];
    } catch (error) {
      throw hostError(error, mayBeAskedAgain(request.op, error));
    }
  }

  /** Settles once the watch is open. When the channel closes under it, `onLost` is called. */
  async watch(
    request: NodeFsWatchRequest,
    handler: (event: unknown) => void,
    onLost: () => void,
  ): Promise<EndWatch> {
    const watch = this.#bridge.startWatch(request, handler);
    try {
      await watch.ready;
    } catch (error) {
      throw hostError(error, true);
    }
    let isEnded = false;
    const tellLoss = (): void => {
      if (!isEnded) onLost();
    };
    watch.closed.then(tellLoss, tellLoss);
    return () => {
      isEnded = true;
      watch.unsubscribe();
    };
  }

  async describeHost(): Promise<NodeFsHost> {
    try {
      return await this.#client.ready;
    } catch (error) {
      throw hostError(error, true);
    }
  }

  close(): void {
    this.#client.close();
  }
}

function hostError(error: unknown, changedNothing: boolean): unknown {
  return error instanceof ChannelClosedError
    ? new NodeFsChannelClosedError({ cause: error, changedNothing })
    : keepApplicationState(error);
}

function mayBeAskedAgain(operation: NodeFsOperation, error: unknown): boolean {
  // The parts of a stream that have been sent are gone.
  if (operation === 'writeFileStream' || operation === 'sendUpload') return false;
  const neverLeft = error instanceof ChannelClosedError && error.requestSent === false;
  return neverLeft || !changes.has(operation);
}

const changes: ReadonlySet<NodeFsOperation> = new Set(changeOperations);
