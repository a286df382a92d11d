import { Topic } from '@zorlen/core';

export type FileSystemBridgeActivity =
  | {
      readonly kind: 'call';
      readonly connectionId: string;
      readonly method: string;
      /** Milliseconds of the whole round trip. */
      readonly duration: number;
      readonly outcome: 'resolved' | 'rejected';
    }
  | {
      readonly kind: 'write';
      readonly method: string;
      readonly payloads: readonly WritePayload[];
      /** The caller gave its bytes away; else copies of them were sent. */
      readonly isHandedOver: boolean;
    };

export type WritePayload = readonly [path: string, bytes: number];

/** What the bridges of this process do, for whoever measures it. Nothing is kept. */
export const fileSystemBridgeActivity = new Topic<FileSystemBridgeActivity>({
  name: 'FileSystemBridge.activity',
});
