import { getOwn } from './records.ts';

/** The unescaped segments of a JSON pointer (RFC 6901), or nothing when it is none. */
export function parsePointer(pointer: string): string[] | undefined {
  if (pointer === '') return [];
  if (!pointer.startsWith('/') || /~(?![01])/.test(pointer)) return undefined;
  return pointer
    .slice(1)
    .split('/')
    .map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'));
}

export function formatPointer(segments: readonly (string | number)[]): string {
  return segments.map((segment) => `/${escapeSegment(String(segment))}`).join('');
}

export function escapeSegment(segment: string): string {
  return segment.replaceAll('~', '~0').replaceAll('/', '~1');
}

/** Whether a segment names an array's item: "0", or digits without a leading zero. */
export function isArrayIndex(segment: string): boolean {
  return /^(?:0|[1-9]\d*)$/.test(segment);
}

/** The item of a list or the own member of a record, or nothing. */
export function memberAt(container: unknown, segment: string): unknown {
  if (typeof container !== 'object' || container === null) return undefined;
  if (Array.isArray(container)) {
    return isArrayIndex(segment) ? (container as unknown[])[Number(segment)] : undefined;
  }
  return getOwn(container as Record<string, unknown>, segment);
}

/** The value at a pointer, or nothing. The empty pointer is the value itself. */
export function resolvePointer(value: unknown, pointer: string): unknown {
  const segments = parsePointer(pointer);
  if (segments === undefined) return undefined;
  let current = value;
  for (const segment of segments) {
    current = memberAt(current, segment);
    if (current === undefined) return undefined;
  }
  return current;
}
