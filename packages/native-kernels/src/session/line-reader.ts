import { StringDecoder } from 'node:string_decoder';

/** Cuts a stream of bytes into lines. One that grows beyond the limit ends the reading, whether it has ended or not. */
export function createLineReader({
  maxLineBytes,
  onLine,
  onOversizedLine,
}: {
  readonly maxLineBytes: number;
  readonly onLine: (line: string) => void;
  readonly onOversizedLine: () => void;
}): (chunk: Uint8Array) => void {
  const decoder = new StringDecoder('utf8');
  let pieces: string[] = [];
  let bytes = 0;
  let isStopped = false;
  const add = (piece: string): void => {
    pieces.push(piece);
    bytes += Buffer.byteLength(piece);
    if (bytes <= maxLineBytes) return;
    isStopped = true;
    pieces = [];
    onOversizedLine();
  };
  return (chunk) => {
    if (isStopped) return;
    const parts = decoder
      .write(Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length))
      .split('\n');
    const rest = parts.pop()!;
    for (const part of parts) {
      add(part);
      if (isStopped) return;
      const line = pieces.join('');
      pieces = [];
      bytes = 0;
      onLine(line);
    }
    if (rest !== '') add(rest);
  };
}
