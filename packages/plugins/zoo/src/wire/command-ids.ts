const UUID_BYTES = 16;

/** An id as text. The engine also sends ids as their 16 bytes; nothing else is one, and gives an empty text. */
export function binaryToUuid(value: unknown): string {
  if (typeof value === 'string') return value;
  const bytes = value instanceof Uint8Array ? value : (value as { data?: unknown } | null)?.data;
  if (!(bytes instanceof Uint8Array)) {
    console.error('An id must be a text, 16 bytes or a record that holds them');
    return '';
  }
  if (bytes.length !== UUID_BYTES) {
    console.error('UUID must be exactly 16 bytes');
    return '';
  }
  return bytes.toHex().replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}
