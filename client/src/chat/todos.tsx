/*
 * Shows the agent's current list of steps above how many are done, taken from the chat's entries
 * on each render and kept nowhere else. The entries are searched from the newest back, and the
 * list disappears when it is empty or finished.
 */
import { steerCommandOf } from '@zorlen/agent-host/contract';
import { toolNames, type Todo } from '@zorlen/chat/contract';
import { isPlainRecord } from '@zorlen/core';
import type { Chat } from './chat.ts';
import type { Entry } from './transcript.ts';

/** The steps of the agent's work, and how far it is. */
export function Todos({ chat }: { readonly chat: Chat }) {
  const todos = todosIn(chat.entries.value ?? []);
  const done = todos.filter(({ state }) => state === 'done').length;
  if (todos.length === 0 || done === todos.length) return null;
  const current = todos.find(({ state }) => state === 'doing');
  return (
    <details class="todos">
      <summary>
        <span class="object">{current?.text ?? 'Steps'}</span>
        <span class="lines">
          {done} of {todos.length}
        </span>
      </summary>
      <ol>
        {todos.map(({ text, state }, index) => (
          <li key={index} class={state}>
            {text}
          </li>
        ))}
      </ol>
    </details>
  );
}

/** The last list that the agent has given since the person asked for something. */
function todosIn(entries: readonly Entry[]): readonly Todo[] {
  for (const entry of entries.toReversed()) {
    // A new request ends the search, so steps of earlier work don't show up again. Words that are
    // a steer command are passed over, as the work they steer goes on.
    if (entry.kind === 'words' && steerCommandOf(entry.id) === undefined) return [];
    if (entry.kind !== 'answer') continue;
    const call = entry.message.content.findLast(
      (block) => block.type === 'toolCall' && block.name === toolNames.updateTodos,
    );
    // An answer without a list leaves the one from an earlier answer in force.
    if (call?.type !== 'toolCall') continue;
    const { todos } = call.arguments;
    // The newest call decides even if its list is malformed: the result is then empty, not an
    // older list.
    return Array.isArray(todos) ? todos.filter(isTodo) : [];
  }
  return [];
}

/** What a model writes may have any form. */
function isTodo(value: unknown): value is Todo {
  return isPlainRecord(value) && typeof value.text === 'string' && typeof value.state === 'string';
}
