import { RevisionPortError } from '../contract/errors.ts';

export interface StoredObject {
  readonly id: string;
  readonly type: string;
  readonly size: number;
  /** Empty where only the size was asked for. */
  readonly content: Uint8Array;
}

export interface AnswerListener {
  /** Whether the next object comes with its content. */
  readonly hasContent: () => boolean;
  /** Nothing stands for an object that the store lacks. */
  readonly onAnswer: (answer: StoredObject | undefined) => void;
}

/**
 * Cuts the output of "cat-file" into objects while it comes. Each content gets memory of its own: a tree may keep a single
 * one of them for long.
 */
export function createAnswerReader({ hasContent, onAnswer }: AnswerListener) {
  let header = '';
  let object: StoredObject | undefined;
  let filled = 0;
  let failure: unknown;

  /** Returns what is left behind the header, or nothing where it goes on in the next piece. */
  const takeHeader = (piece: Buffer): Buffer | undefined => {
    const end = piece.indexOf('\n');
    header += piece.toString('latin1', 0, end < 0 ? piece.length : end);
    if (end < 0) return undefined;
    const answer = answerIn(header, hasContent());
    header = '';
    filled = 0;
    if (answer && hasContent()) object = answer;
    else onAnswer(answer);
    return piece.subarray(end + 1);
  };

  const takeContent = (piece: Buffer, whole: StoredObject): Buffer | undefined => {
    const part = piece.subarray(0, whole.size - filled);
    whole.content.set(part, filled);
    filled += part.length;
    if (filled < whole.size || part.length === piece.length) return undefined;
    object = undefined;
    onAnswer(whole);
    return piece.subarray(part.length + 1); // a newline stands behind each content
  };

  return {
    add(piece: Buffer): void {
      if (failure !== undefined) return;
      try {
        let rest: Buffer | undefined = piece;
        while (rest && rest.length > 0)
          rest = object ? takeContent(rest, object) : takeHeader(rest);
      } catch (error) {
        failure = error;
      }
    },
    /** Set once the output made no sense. Nothing more is answered then. */
    failure: () => failure,
  };
}

function answerIn(header: string, hasContent: boolean): StoredObject | undefined {
  const [id = '', type = '', size] = header.split(' ');
  if (type === 'missing') return undefined;
  if (!/^\d+$/.test(size ?? '')) throw unreadableObject();
  return { id, type, size: Number(size), content: new Uint8Array(hasContent ? Number(size) : 0) };
}

/** The person cloned the project without its older files, and Git only fetches those on its own from whom nobody has named. */
export function objectAtHostOnly(cause?: unknown): RevisionPortError {
  return new RevisionPortError(
    'UNKNOWN_REVISION',
    'This clone has no older files: only the host that it came from has them. “git fetch --refetch --no-filter” brings them here.',
    { cause },
  );
}

export function unreadableObject(): RevisionPortError {
  return new RevisionPortError(
    'ENGINE_FAILED',
    'This store cannot read an object a revision names.',
  );
}
