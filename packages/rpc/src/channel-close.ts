import { CodedError, Topic, type Unsubscribe } from '@zorlen/core';

export interface ChannelCloseInfo {
  /**
   * - `PEER_CLOSED`: the far end said goodbye. Only then do open streams count as complete.
   * - `PORT_CLOSED`: the port vanished without a goodbye, as after a crash.
   * - `LIVENESS_EXPIRED`: the far end was silent for too long.
   * - `CLOSED`: this end closed the channel.
   */
  readonly code: 'PEER_CLOSED' | 'PORT_CLOSED' | 'LIVENESS_EXPIRED' | 'CLOSED';
  readonly reason: string;
}

/** Settles what a closing channel leaves open. */
export class ChannelClosedError extends CodedError {
  readonly info: ChannelCloseInfo;
  /** False for a call that never left, which therefore had no effect. Any other may have run. */
  readonly requestSent: false | undefined;

  constructor(info: ChannelCloseInfo, requestSent?: false) {
    super('CHANNEL_CLOSED', `The channel is closed: ${info.reason}`);
    this.info = info;
    this.requestSent = requestSent;
  }
}

/** The end of a channel: the first reason is kept, and each handler hears of it once. */
export class Closing {
  #info: ChannelCloseInfo | undefined;
  readonly #handlers = new Topic<ChannelCloseInfo>({ name: 'rpc-close' });

  get info(): ChannelCloseInfo | undefined {
    return this.#info;
  }

  settle(info: ChannelCloseInfo): void {
    if (this.#info) return;
    this.#info = info;
    this.#handlers.emit(info);
    this.#handlers.dispose();
  }

  /** Runs the handler at once if the channel has closed already. */
  onClose(handler: (info: ChannelCloseInfo) => void): Unsubscribe {
    if (!this.#info) return this.#handlers.subscribe(handler);
    handler(this.#info);
    return () => undefined;
  }
}
