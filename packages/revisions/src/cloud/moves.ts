import { isPlainRecord } from '@zorlen/core';

/** Another device has moved refs. */
export interface RemoteMove {
  readonly generation: number;
  readonly refs: readonly string[];
  /** Where the refs stand now, as far as that was told. */
  readonly heads: Readonly<Record<string, string>>;
}

export interface MovesPage {
  readonly nextSequence: number;
  readonly moves: readonly RemoteMove[];
}

/** Reads an answer of the cloud; returns nothing for one of another form. Events that aren't moves are skipped. */
export function pageOf(body: unknown): MovesPage | undefined {
  if (!isPlainRecord(body) || typeof body['nextSequence'] !== 'number') return undefined;
  const events = Array.isArray(body['events']) ? body['events'] : [];
  const moves = events.flatMap((event: unknown): RemoteMove[] => {
    if (!isPlainRecord(event) || event['type'] !== 'revision.committed') return [];
    const { generation, refs, heads } = isPlainRecord(event['payload']) ? event['payload'] : {};
    const isList = Array.isArray(refs) && refs.every((ref) => typeof ref === 'string');
    if (typeof generation !== 'number' || !isList) return [];
    const known = Object.entries(isPlainRecord(heads) ? heads : {}).filter(
      (entry): entry is [string, string] => refs.includes(entry[0]) && typeof entry[1] === 'string',
    );
    return [{ generation, refs, heads: Object.fromEntries(known) }];
  });
  return { nextSequence: body['nextSequence'], moves };
}

/** Several moves, told as one. */
export function moveOf(moves: readonly RemoteMove[]): RemoteMove {
  const heads = new Map<string, string>();
  for (const move of moves) {
    for (const ref of move.refs) {
      const head = move.heads[ref];
      if (head === undefined) heads.delete(ref);
      else heads.set(ref, head);
    }
  }
  return {
    generation: Math.max(0, ...moves.map(({ generation }) => generation)),
    refs: [...new Set(moves.flatMap(({ refs }) => refs))],
    heads: Object.fromEntries(heads),
  };
}
