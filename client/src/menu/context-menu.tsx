/*
 * Shows a popover menu made for one event and takes it out of the document again once it closes.
 * Closing by a choice, a key or a click elsewhere ends in the same `toggle` handler, which cleans
 * up.
 */
import { render } from 'preact';
import { MenuEntry, moveInMenu } from './menu.tsx';

export interface ContextMenuItem {
  readonly title: string;
  readonly disabled?: boolean;
  run(): void;
}

/** Offers what can be done with the thing under the pointer, or with the one that has the focus. */
export function showContextMenu(event: MouseEvent, items: readonly ContextMenuItem[]): void {
  event.preventDefault();
  event.stopPropagation();
  const opener = document.activeElement as HTMLElement | null;
  const place = document.createElement('div');
  place.className = 'menu context-menu';
  place.popover = 'auto';
  place.role = 'menu';
  place.addEventListener('keydown', moveInMenu as never);
  place.addEventListener('toggle', ({ newState }) => {
    if (newState === 'open') return;
    // If the focus has already moved elsewhere, perhaps through the chosen item, it stays there.
    if (place.contains(document.activeElement)) opener?.focus();
    render(null, place);
    place.remove();
  });
  document.body.append(place);
  render(
    items.map(({ title, disabled = false, run }) => (
      <MenuEntry
        key={title}
        disabled={disabled}
        onChoose={() => {
          // `toggle` fires later, so `run` starts before the menu is removed.
          place.hidePopover();
          run();
        }}
      >
        {title}
      </MenuEntry>
    )),
    place,
  );
  // Must come before measuring, as a hidden popover has no size. At x = 1000 in a window 1024
  // wide, a menu of 200 moves to 820.
  place.showPopover();
  const { x, y } = placeOf(event);
  const { offsetWidth, offsetHeight } = place;
  place.style.left = `${Math.max(0, Math.min(x, innerWidth - offsetWidth - 4))}px`;
  place.style.top = `${Math.max(0, Math.min(y, innerHeight - offsetHeight - 4))}px`;
  place.querySelector('button')?.focus();
}

/** The keyboard's menu key gives no place in some browsers. */
function placeOf({ clientX: x, clientY: y, target }: MouseEvent): { x: number; y: number } {
  if (x > 0 || y > 0) return { x, y };
  const { left, bottom } = (target as Element).getBoundingClientRect();
  return { x: left, y: bottom };
}
