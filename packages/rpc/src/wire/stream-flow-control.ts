/** How far a stream may run ahead of its reader. The server stops asking its source at either limit. */
export interface StreamFlowControl {
  /** Events sent and not yet read. */
  readonly initialCredits: number;
  /** A stream with a larger event fails. */
  readonly maxFrameBytes: number;
  /** Once the unread events hold this much, no further one is sent. */
  readonly maxOwnedBytes: number;
}

export const defaultInitialStreamCredits = 64;
// Streams carry events and chunks; whole artifacts travel as results, which have no such bound.
export const defaultMaxStreamFrameBytes = 64 * 1024 * 1024;
export const defaultMaxStreamOwnedBytes = 64 * 1024 * 1024;

export function resolveStreamFlowControl(
  settings: { readonly [Name in keyof StreamFlowControl]?: number | undefined } = {},
): StreamFlowControl {
  const resolved = {
    initialCredits: settings.initialCredits ?? defaultInitialStreamCredits,
    maxFrameBytes: settings.maxFrameBytes ?? defaultMaxStreamFrameBytes,
    maxOwnedBytes: settings.maxOwnedBytes ?? defaultMaxStreamOwnedBytes,
  };
  for (const [name, value] of Object.entries(resolved)) {
    if (!Number.isSafeInteger(value) || value <= 0) {
      throw new RangeError(`streamFlowControl.${name} must be a positive safe integer.`);
    }
  }
  if (resolved.maxOwnedBytes < resolved.maxFrameBytes) {
    throw new RangeError('streamFlowControl.maxOwnedBytes must be at least maxFrameBytes.');
  }
  return resolved;
}
