import { dirname } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import type { NativeLaunch } from '../contract.ts';

const tailCharacters = 65_536;
/** A line that doesn't end is passed on in pieces of this length. */
const maxHeldCharacters = 16_384;

export interface ErrorOutput {
  push(chunk: Uint8Array): void;
  end(): void;
  readonly tail: string;
}

/** Keeps the end of what a worker says of itself, without the names of the folders that it works in. */
export function createErrorOutput(
  launch: Pick<NativeLaunch, 'workspacePath' | 'artifactPath' | 'resources' | 'executablePath'>,
  log: (text: string) => void,
): ErrorOutput {
  const { workspacePath, artifactPath, resources, executablePath } = launch;
  const privateFolders = [
    workspacePath,
    artifactPath,
    ...resources.map(({ path }) => dirname(path)),
    dirname(executablePath),
  ];
  const longestFolder = Math.max(...privateFolders.map(({ length }) => length));
  const decoder = new StringDecoder('utf8');
  let held = '';
  let tail = '';
  const scrub = (text: string) =>
    privateFolders.reduce((scrubbed, folder) => scrubbed.replaceAll(folder, '<private>'), text);
  const pass = (text: string) => {
    if (text === '') return;
    const scrubbed = scrub(text);
    tail = (tail + scrubbed).slice(-tailCharacters);
    log(scrubbed.trimEnd());
  };
  return {
    push(chunk) {
      held += decoder.write(Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length));
      const lineEnd = held.lastIndexOf('\n') + 1;
      pass(held.slice(0, lineEnd));
      held = held.slice(lineEnd);
      if (held.length <= maxHeldCharacters + longestFolder) return;
      // A folder's name may have begun at the end of it.
      const scrubbed = scrub(held);
      pass(scrubbed.slice(0, -longestFolder));
      held = scrubbed.slice(-longestFolder);
    },
    end() {
      pass(held + decoder.end());
      held = '';
    },
    get tail() {
      return tail;
    },
  };
}
