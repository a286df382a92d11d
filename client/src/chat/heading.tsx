/*
 * Draws the title of the shown chat as the button of a menu, from which people rename or delete
 * this chat or go to another one. What it shows is read from signals of the chat state, while its
 * actions go through that state or its list of chats and report failures as a notice. Activity in
 * the other chats is summed up beside the title, so that it is seen with the menu closed.
 */
import { askForText, askToConfirm } from '../dialog/ask.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { ChatActivity } from './chat.ts';
import type { ChatState } from './state.ts';

/** The name of the chat that is shown, with the others behind it and what goes on in them. */
export function Heading({ state }: { readonly state: ChatState }) {
  const { chats } = state;
  // Until the list has been read it counts as empty, and the menu then says that there are no
  // chats.
  const { value: all = [] } = chats.all;
  const { value: activities } = state.open.activities;
  // Undefined for a chat that isn't in the list. Then there is nothing to rename or delete, and
  // "New chat" is disabled.
  const shown = all.find(({ id }) => id === state.chat.value?.id);
  // A chat without activity adds nothing, so the length of this list isn't the number of other
  // chats.
  const others = all.flatMap(({ id }) => (id === shown?.id ? [] : (activities.get(id) ?? [])));
  const attempt = (failure: string, work: () => Promise<void>) =>
    void work().catch((error: unknown) => showNotice(`${failure} ${reasonOf(error)}`));
  const rename = async (id: string, title: string) => {
    const next = await askForText({ title: 'Rename this chat', value: title, action: 'Rename' });
    // Undefined means that the person gave no answer, unlike an empty text, which is passed on as
    // a title.
    if (next !== undefined) await chats.rename(id, next);
  };
  const remove = async (id: string, title: string) => {
    const isAgreed = await askToConfirm({
      title: `Delete “${title}”?`,
      detail: 'What was said in it can’t be read any more. The files of the project stay.',
      action: 'Delete',
    });
    if (!isAgreed) return;
    // The order counts: stop() names no chat, so it has to run before show() leaves this one. If
    // stopping fails, the rest is skipped and the chat stays open. If deleting fails, the person
    // has already left the chat and its unsent text is gone.
    await state.stop();
    state.show();
    state.forgetUnsent(id);
    await chats.delete(id);
  };
  return (
    <header class="heading">
      <Menu
        label={
          <>
            <span>{state.title.value}</span>
            <Others activities={others} />
          </>
        }
        buttonProps={{
          class: 'title',
          title: 'Chats',
          onClick: () => void chats.read().catch(() => undefined), // for when they were last used
        }}
      >
        {shown && (
          <>
            <MenuEntry
              onChoose={() =>
                attempt('The chat wasn’t renamed.', () => rename(shown.id, shown.title))
              }
            >
              Rename …
            </MenuEntry>
            <MenuEntry
              onChoose={() =>
                attempt('The chat wasn’t deleted.', () => remove(shown.id, shown.title))
              }
            >
              Delete …
            </MenuEntry>
            <hr />
          </>
        )}
        {all.length === 0 && <p class="hint">There are no chats yet.</p>}
        {all.map(({ id, title, changedAt }) => (
          <MenuEntry key={id} isChecked={id === shown?.id} onChoose={() => state.show(id)}>
            <span class="chat-entry">
              <span class="name">{title || 'Untitled chat'}</span>
              <Activity activity={activities.get(id)} />
              <time>{whenOf(changedAt)}</time>
            </span>
          </MenuEntry>
        ))}
      </Menu>
      <button type="button" disabled={!shown} onClick={() => state.show()}>
        New chat
      </button>
    </header>
  );
}

/**
 * The keys also serve as class names in the markup below.
 */
const words = { works: 'works', waits: 'waits for you' } as const;

function Activity({ activity }: { readonly activity: ChatActivity | undefined }) {
  return activity && <span class={`activity ${activity}`}>{words[activity]}</span>;
}

/** Tells of other chats in a few letters. Those that wait for the person count first. */
function Others({ activities }: { readonly activities: readonly ChatActivity[] }) {
  // With works, waits and works this gives "1 waiting", and the two at work go unmentioned. With
  // works alone, twice, it gives "2 working". An empty list has no first entry, so nothing is
  // drawn.
  const activity = activities.includes('waits') ? 'waits' : activities[0];
  if (!activity) return null;
  const count = activities.filter((one) => one === activity).length;
  const title = activity === 'waits' ? 'Other chats wait for you' : 'Agents work in other chats';
  return (
    <span class={`activity ${activity}`} title={title}>
      {count} {activity === 'waits' ? 'waiting' : 'working'}
    </span>
  );
}

const times = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' });
const days = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' });

function whenOf(milliseconds: number): string {
  // Compares calendar days in local time, not hours passed: at ten past midnight, a chat used
  // twenty minutes ago shows a date instead of a time.
  const isToday = new Date(milliseconds).toDateString() === new Date().toDateString();
  return (isToday ? times : days).format(milliseconds);
}
