// The thread that runs one grep's expression, where it can be ended in the middle of a match.
import { parentPort } from 'node:worker_threads';
import type { MatcherAnswer, MatcherRequest } from './line-matcher.ts';
import { matchFileLines } from './match-lines.ts';

let expression: RegExp;

parentPort!.on('message', (requests: readonly MatcherRequest[]) => {
  for (const request of requests) parentPort!.postMessage(answer(request), []);
});

function answer(request: MatcherRequest): MatcherAnswer {
  if (request.type === 'match') {
    return { id: request.id, matches: matchFileLines({ ...request, expression }) };
  }
  expression = new RegExp(request.source, request.flags);
  return { type: 'ready' };
}
