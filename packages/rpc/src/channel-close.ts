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
