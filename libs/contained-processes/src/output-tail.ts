import { StringDecoder } from 'node:string_decoder';

/** Keeps the last characters of an output, however long it gets. */
export function createOutputTail(characters: number) {
  const decoder = new StringDecoder('utf8'); // a character may come in two chunks
  let tail = '';
  const add = (text: string) => {
    const longer = tail + text;
    const cut = Math.max(0, longer.length - characters);
    const isHalf = cut > 0 && /^[\uDC00-\uDFFF]/.test(longer.slice(cut, cut + 1));
    tail = longer.slice(isHalf ? cut + 1 : cut);
  };
  return {
    push: (chunk: Uint8Array): void => add(decoder.write(Buffer.from(chunk))),
    /** To be called once, at the end of the output. */
    end(): string {
      add(decoder.end());
      return tail;
    },
  };
}
