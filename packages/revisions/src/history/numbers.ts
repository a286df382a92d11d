// Revision numbers: how deep a revision lies on its line, counted from the line's first revision as 1. They never
// change, so each is computed once.

import type { RevisionEntry, RevisionPort } from '../contract/port.ts';

/** Revisions by their ids, newest first. */
export type LogPage = ReadonlyMap<string, RevisionEntry>;

const maximumOrdinals = 200_000;

const ordinals = new Map<string, number>();

export function knownNumberOf(revisionId: string): number | undefined {
  return ordinals.get(revisionId);
}

export function rememberNumber(revisionId: string, number: number): void {
  remember(ordinals, revisionId, number);
}

/** Keeps the latest entries of a cache that all projects share. */
export function remember<Value>(cache: Map<string, Value>, key: string, value: Value): void {
  cache.set(key, value);
  if (cache.size > maximumOrdinals) cache.delete(cache.keys().next().value!);
}

export function pageOf(entries: readonly RevisionEntry[]): LogPage {
  return new Map(entries.map((entry) => [entry.id, entry]));
}

/** The revision and those that it was made from, as far as the page has them. */
export function firstParentChain(page: LogPage, head: string): string[] {
  const chain: string[] = [];
  for (let id: string | undefined = head; id !== undefined && page.has(id);) {
    chain.push(id);
    id = page.get(id)!.parents[0];
  }
  return chain;
}

/** The numbers of the head's line within the page. */
export async function numbersOn(
  port: Pick<RevisionPort, 'log'>,
  head: string,
  page: LogPage,
): Promise<Map<string, number>> {
  const line = [...firstParentChain(page, head)];
  const headNumber = numberFromPage(line, page);
  if (headNumber !== undefined) return numberDown(line, headNumber);
  const whole = [...firstParentChain(pageOf(await port.log({ heads: [head] })), head)];
  const numbers = numberDown(whole, whole.length);
  return new Map(line.map((id) => [id, numbers.get(id)!]));
}

/** The number of the line's newest revision, if one on the line or right below it is known. */
function numberFromPage(line: readonly string[], page: LogPage): number | undefined {
  const position = line.findIndex((id) => ordinals.has(id));
  if (position >= 0) return ordinals.get(line[position]!)! + position;
  const last = line.at(-1);
  if (last === undefined) return undefined;
  const below = page.get(last)!.parents[0];
  if (below === undefined) return line.length;
  const number = ordinals.get(below);
  return number === undefined ? undefined : number + line.length;
}

function numberDown(line: readonly string[], headNumber: number): Map<string, number> {
  const numbers = new Map(line.map((id, position) => [id, headNumber - position]));
  for (const [id, number] of numbers) rememberNumber(id, number);
  return numbers;
}
