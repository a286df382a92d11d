/** Lets an output pass from where a marker ends. The marker may come in any number of pieces. */
export interface MarkerFilter {
  readonly seen: boolean;
  /** What may be the beginning of the marker. */
  readonly pending: Uint8Array;
  pass(chunk: Uint8Array): Uint8Array | undefined;
}

export function createMarkerFilter(
  marker: Uint8Array,
  discard: (bytes: Uint8Array) => void = () => undefined,
): MarkerFilter {
  let seen = false;
  let pending = Buffer.alloc(0);
  return {
    get seen() {
      return seen;
    },
    get pending() {
      return pending;
    },
    pass(chunk) {
      if (seen) return chunk;
      const bytes = Buffer.concat([pending, chunk]);
      const at = bytes.indexOf(marker);
      if (at < 0) {
        const kept = Math.max(0, bytes.length - marker.length + 1);
        discard(bytes.subarray(0, kept));
        pending = bytes.subarray(kept);
        return undefined;
      }
      discard(bytes.subarray(0, at));
      seen = true;
      pending = Buffer.alloc(0);
      const rest = bytes.subarray(at + marker.length);
      return rest.length > 0 ? rest : undefined;
    },
  };
}
