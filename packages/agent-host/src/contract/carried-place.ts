import { historyAfter, type History } from './history.ts';
import type { ProviderMessage } from './messages.ts';
import type { RowBody } from './rows.ts';
import { openAfter, openToolCalls } from './tool-calls.ts';
import { isPersonsMessage } from './whose-words.ts';

/**
 * Where the person's words from another device fit into a batch of rows: never between a tool call and its output,
 * and behind whatever removes messages, which doesn't know of them. Without such a place they wait for the next
 * batch. `turnAhead` tells that the run has yet to say its person's message.
 *
 * For whoever takes over a run that another device has abandoned.
 */
export function carriedPlace(
  history: History,
  bodies: readonly RowBody[],
  turnAhead: boolean,
): number | undefined {
  const first = bodies.findLastIndex(dropsMessages) + 1;
  let messages = history;
  let open = openToolCalls(history);
  for (let place = 0; place <= bodies.length; place += 1) {
    if (place >= first && (open.size === 0 || saysNext(bodies, place, turnAhead))) return place;
    const body = bodies[place];
    if (!body) continue;
    const before = messages;
    messages = historyAfter(before, body);
    if (messages === before) continue;
    const added = addedBy(body);
    open = added ? openAfter(open, added) : openToolCalls(messages);
  }
  return undefined;
}

function dropsMessages({ type }: RowBody): boolean {
  return (
    type === 'history.rewound' ||
    type === 'turn.history-projection-committed' ||
    type === 'history.compacted'
  );
}

/** Whether the next message that joins the history from this place on is the person's own. */
function saysNext(bodies: readonly RowBody[], place: number, turnAhead: boolean): boolean {
  for (const body of bodies.slice(place)) {
    const message =
      body.type === 'turn.history-projection-committed' ? body.message : addedBy(body);
    if (message) return isPersonsMessage(message);
  }
  return turnAhead;
}

function addedBy(body: RowBody): ProviderMessage | undefined {
  if (body.type === 'message.appended') return body.message;
  if (body.type === 'safeguard.recorded' && body.action === 'nudge') return body.message;
  return undefined;
}
