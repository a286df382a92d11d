import { byId, element } from '../element.ts';

/** Tells the person something that has no place of its own. It stays until it is closed. */
export function showNotice(message: string): void {
  const notice = byId('notice');
  const close = element('button', { type: 'button' }, 'Close');
  close.addEventListener('click', () => notice.replaceChildren());
  notice.replaceChildren(element('p', {}, message), close);
}
