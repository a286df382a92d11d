import { computed, signal } from '@preact/signals';
import type { Scope } from '../scope.ts';
import type { Chat, ChatActivity } from './chat.ts';
import type { ProjectChats } from './chats.ts';

interface OpenChat {
  readonly chat: Chat;
  readonly scope: Scope;
}

/** The chats that are followed: the one that is shown, and others for as long as something goes on in them. */
export class OpenChats {
  /** By the ids of the chats. Nothing goes on in those without an entry. */
  readonly activities = computed(
    () =>
      new Map(
        this.#open.value
          .entries()
          .flatMap(([id, { chat }]): [string, ChatActivity][] =>
            chat.activity.value ? [[id, chat.activity.value]] : [],
          ),
      ),
  );
  readonly #chats: Pick<ProjectChats, 'open'>;
  readonly #scope: Scope;
  readonly #open = signal<ReadonlyMap<string, OpenChat>>(new Map());

  constructor(chats: Pick<ProjectChats, 'open'>, scope: Scope) {
    this.#chats = chats;
    this.#scope = scope;
  }

  /** Shows a chat, or a new one if there is no id. */
  show(id?: string): Chat {
    const { value: before } = this.#open;
    const shown = before.get(id ?? '') ?? this.#follow(id);
    const kept = new Map([[shown.chat.id, shown]]);
    for (const [otherId, other] of before) {
      if (other === shown) continue;
      if (other.chat.activity.value) kept.set(otherId, other);
      else other.scope.close();
    }
    this.#open.value = kept;
    return shown.chat;
  }

  #follow(id: string | undefined): OpenChat {
    const scope = this.#scope.open();
    return { chat: this.#chats.open(scope, id), scope };
  }
}
