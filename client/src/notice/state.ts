import { signal } from '@preact/signals';

export interface Notice {
  readonly message: string;
  readonly action?: NoticeAction | undefined;
}

export interface NoticeAction {
  readonly title: string;
  run(): void;
}

export const notice = signal<Notice | undefined>(undefined);

/** Tells the person something that has no place of its own. It stays until it is closed. */
export function showNotice(message: string, action?: NoticeAction): void {
  notice.value = { message, action };
}

export function closeNotice(): void {
  notice.value = undefined;
}
