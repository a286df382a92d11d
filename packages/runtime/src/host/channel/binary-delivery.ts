import type { ChannelPort, TransferList } from '@zorlen/rpc';
import type { BinaryDelivery, BinaryPayload } from '../../contracts/document-protocol/values.ts';
import type { RuntimeMemoryHandle } from '../../contracts/memory-handle.ts';
import type { ExportFile } from '../../contracts/results.ts';

/** A way for the bytes of results. */
export interface BinaryBinding {
  publishBytes(key: string, bytes: Uint8Array): BinaryDelivery;
  /** The client has them. */
  acknowledge(key: string): void;
}

/** Makes a way of what the client lends. */
export type BindingsFactory = (memoryHandle: RuntimeMemoryHandle) => {
  readonly binaryDelivery: BinaryBinding;
};

/** The bytes travel with their message. */
function binaryInMessages(port: ChannelPort): BinaryBinding {
  return {
    publishBytes(key, published) {
      const bytes = transferableBytes(published, port);
      return { value: { key, bytes }, transferables: [bytes.buffer] };
    },
    acknowledge() {},
  };
}

/** A copy, unless the port leaves the bytes readable: the kernel or the worker may go on reading what it gave. */
export function transferableBytes(
  bytes: Uint8Array,
  { leavesBuffers }: Pick<ChannelPort, 'leavesBuffers'>,
): Uint8Array {
  // A part of larger memory may be that of a WebAssembly module, which goes on changing it.
  const isWhole = bytes.buffer instanceof ArrayBuffer && bytes.length === bytes.buffer.byteLength;
  return leavesBuffers && isWhole ? bytes : new Uint8Array(bytes);
}

/** Sends bytes to the client, each under a key of its own. */
export interface BinaryDeliveries {
  bind(memoryHandle: RuntimeMemoryHandle | undefined): void;
  deliverRendering(
    bytes: Uint8Array,
    request: { readonly subscriptionId: string; readonly requestId: string },
  ): BinaryDelivery;
  deliverFiles(kind: 'export' | 'transcode', files: readonly ExportFile[]): DeliveredFiles;
  acknowledge(key: string): void;
}

export interface DeliveredFiles {
  readonly files: readonly (Omit<ExportFile, 'bytes'> & { readonly bytes: BinaryPayload })[];
  readonly transferables: TransferList;
}

export function createBinaryDeliveries(
  bindingsFactory: BindingsFactory | undefined,
  port: ChannelPort,
): BinaryDeliveries {
  let binding = binaryInMessages(port);
  let publications = 0;
  const nextPublication = () => {
    publications += 1;
    return publications;
  };
  return {
    bind(memoryHandle) {
      if (bindingsFactory && memoryHandle) binding = bindingsFactory(memoryHandle).binaryDelivery;
    },
    deliverRendering: (bytes, { subscriptionId, requestId }) =>
      binding.publishBytes(`render:${subscriptionId}:${requestId}:${nextPublication()}`, bytes),
    deliverFiles(kind, files) {
      const deliveries = files.map(({ bytes }, index) =>
        binding.publishBytes(`${kind}:${nextPublication()}:${index}`, bytes),
      );
      return {
        files: files.map((file, index) => ({ ...file, bytes: deliveries[index]!.value })),
        transferables: deliveries.flatMap(({ transferables }) => transferables),
      };
    },
    acknowledge: (key) => binding.acknowledge(key),
  };
}
