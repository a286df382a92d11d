import type { ChannelClient } from '@zorlen/rpc';
import type { RuntimeDocumentProtocol } from '../../contracts/document-protocol/protocol.ts';
import type { BinaryPayload } from '../../contracts/document-protocol/values.ts';
import type { RuntimeMemoryHandle } from '../../contracts/memory-handle.ts';

export type RuntimeChannel = ChannelClient<RuntimeDocumentProtocol>;

/** Gives the bytes of a result, and lets the host release them. */
export type TakeBytes = (payload: BinaryPayload) => Promise<Uint8Array>;

/** Puts `next` into the word if that reads `current`. */
export type ExchangeAbortWord = (current: number, next: number) => void;

/** What a runtime client runs on: the way to one kernel host. */
export interface RuntimeTransport {
  /** Names it in the records of operations. */
  readonly label: string;
  /** Lent to the host when it is initialised. */
  readonly memoryHandle?: RuntimeMemoryHandle;
  /** Exchanges the document abort word of a host that shares no memory with this process. */
  readonly exchangeAbortWord?: ExchangeAbortWord;
  /** Gives the same channel each time, once the host is there. */
  open(): Promise<RuntimeChannel>;
  readonly takeBytes: TakeBytes;
  /** Settles whenever the channel has closed, as soon as it is known why. */
  readonly closed: Promise<RuntimeCloseRecord>;
  /** Only a host that can be killed admits deadlines: one that hangs would never recover. */
  readonly operationTimeoutRecovery:
    | { readonly kind: 'terminable'; terminate(): void }
    | { readonly kind: 'unsupported' };
  close(): Promise<void>;
}

/** Why a transport closed. */
export type RuntimeCloseRecord =
  | ({ readonly cause: 'host-exit' } & HostExitDetail)
  | { readonly cause: 'operation-timeout' }
  | { readonly cause: 'wire-failure'; readonly error: unknown };

export interface HostExitDetail {
  /** Whether the host ended before it served this client, or while it did. */
  readonly phase: 'startup' | 'session';
  readonly exitCode?: number;
  readonly reason?: string;
  /** The client released the host, which didn't end by itself. */
  readonly released?: boolean;
  readonly stderrTail?: string;
  /** Read it with `readResourceLimit`. */
  readonly exceeded?: unknown;
}
