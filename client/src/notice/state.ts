import { signal } from '@preact/signals';

export interface Notice {
  readonly message: string;
  readonly actions: readonly NoticeAction[];
}

export interface NoticeAction {
  readonly title: string;
  run(): void;
}

export const notice = signal<Notice | undefined>(undefined);

/** Tells the person something that has no place of its own. It stays until it is closed. */
export function showNotice(message: string, ...actions: readonly NoticeAction[]): void {
  notice.value = { message, actions };
}

export function closeNotice(): void {
  notice.value = undefined;
}
