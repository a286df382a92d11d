import type { ContentFacts, FileSystemProvider } from '@zorlen/types';

/** The bytes at the start of a file that decide whether it is binary. */
export const headBytes = 512;

const byteOrderMarks: readonly (readonly number[])[] = [
  [0xff, 0xfe, 0x00, 0x00], // UTF-32, little-endian
  [0x00, 0x00, 0xfe, 0xff], // UTF-32, big-endian
  [0xef, 0xbb, 0xbf], // UTF-8
  [0xff, 0xfe], // UTF-16, little-endian
  [0xfe, 0xff], // UTF-16, big-endian
];

/** Whether a file that begins with these bytes is binary. Its name has no say in it. */
export function seemsBinary(head: Uint8Array): boolean {
  const isMarked = byteOrderMarks.some((mark) => mark.every((byte, index) => head[index] === byte));
  return !isMarked && head.subarray(0, headBytes).includes(0);
}

export type ContentSource = Pick<FileSystemProvider, 'readFile' | 'readFileStream'>;

type StreamingSource = Required<Pick<FileSystemProvider, 'readFileStream'>>;

/** The first bytes of a file: 512, or all that a shorter one has. */
async function readHead(source: StreamingSource, path: string): Promise<Uint8Array> {
  const head = new Uint8Array(headBytes);
  let filled = 0;
  const reader = source.readFileStream(path, { length: headBytes }).getReader();
  try {
    while (filled < headBytes) {
      const { done, value } = await reader.read();
      if (done) break;
      const fitting = value.subarray(0, headBytes - filled);
      head.set(fitting, filled);
      filled += fitting.length;
    }
  } finally {
    await reader.cancel().catch(() => undefined);
  }
  return head.subarray(0, filled);
}

export interface MeasuredFile {
  readonly path: string;
  /** The file's size, from a stat taken before. */
  readonly size: number;
}

export interface ContentMeasureOptions {
  readonly lineCount?: boolean;
  /** The largest file that is read whole. */
  readonly byteCap?: number;
}

export interface ContentMeasure {
  /** Absent when finding out would have cost more than allowed. */
  readonly facts?: ContentFacts;
  readonly bytesRead: number;
}

/** Finds a file's content facts by reading as little of it as possible. */
export async function measureContentFacts(
  source: ContentSource,
  { path, size }: MeasuredFile,
  { lineCount = false, byteCap = Infinity }: ContentMeasureOptions = {},
): Promise<ContentMeasure> {
  const { readFileStream } = source;
  if (size <= headBytes) return measureWhole(source, path);
  if (!readFileStream) {
    return size <= byteCap ? measureWhole(source, path) : { bytesRead: 0 };
  }
  const head = await readHead({ readFileStream: readFileStream.bind(source) }, path);
  if (seemsBinary(head)) return { facts: { contentKind: 'binary' }, bytesRead: head.length };
  if (!lineCount || size > byteCap) {
    return { facts: { contentKind: 'text' }, bytesRead: head.length };
  }
  const whole = await measureWhole(source, path);
  return { ...whole, bytesRead: head.length + whole.bytesRead };
}

async function measureWhole(source: ContentSource, path: string): Promise<ContentMeasure> {
  const bytes = await source.readFile(path);
  return { facts: getFileContentMetadata(bytes), bytesRead: bytes.length };
}

/** The facts of a whole file's bytes: one line, and one more for each line feed. */
export function getFileContentMetadata(bytes: Uint8Array): ContentFacts {
  if (seemsBinary(bytes)) return { contentKind: 'binary' };
  return { contentKind: 'text', lineCount: 1 + countLineFeeds(bytes) };
}

export function countLineFeeds(bytes: Uint8Array): number {
  const LINE_FEED = 10;
  let count = 0;
  for (let at = bytes.indexOf(LINE_FEED); at >= 0; at = bytes.indexOf(LINE_FEED, at + 1)) {
    count += 1;
  }
  return count;
}
