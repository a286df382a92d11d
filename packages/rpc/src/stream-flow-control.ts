/** How far a stream may run ahead of its reader. The server stops asking its source at either limit. */
export interface StreamFlowControl {
  /** Events sent and not yet read. */
  readonly initialCredits: number;
  /** A stream with a larger event fails. */
  readonly maxFrameBytes: number;
  /** Once the unread events hold this much, no further one is sent. */
  readonly maxOwnedBytes: number;
}
