import type { ButtonHTMLAttributes, ComponentChildren, TargetedKeyboardEvent } from 'preact';
import { useState } from 'preact/hooks';

export interface MenuProps {
  /** What stands on the button that opens the menu. */
  readonly label: ComponentChildren;
  readonly buttonProps?: ButtonHTMLAttributes;
  /** A class for a menu with a place or a look of its own. */
  readonly class?: string;
  readonly children: ComponentChildren;
}

let menus = 0;

/** A button with a menu below it. The arrow keys lead through its entries, and each click closes it. */
export function Menu({ label, buttonProps = {}, class: ownClass, children }: MenuProps) {
  const [menuId] = useState(() => `menu-${(menus += 1)}`); // `useId` gives each tab of the window the same ones
  return (
    <>
      <button
        type="button"
        aria-haspopup="menu"
        popovertarget={menuId}
        onClickCapture={(event) => {
          if (event.detail > 1) event.preventDefault(); // a double click opens it, too
        }}
        {...buttonProps}
      >
        {label}
      </button>
      <div
        id={menuId}
        class={ownClass ? `menu ${ownClass}` : 'menu'}
        popover="auto"
        role="menu"
        aria-label={buttonProps['aria-label'] ?? (typeof label === 'string' ? label : undefined)}
        onToggle={({ newState, currentTarget }) => {
          if (newState === 'open') entriesOf(currentTarget)[0]?.focus();
        }}
        onKeyDown={moveInMenu}
        // First, so that what the entry opens gives the focus back to the menu's button.
        onClickCapture={({ target, currentTarget }) => {
          if ((target as Element).closest('[role^=menuitem]')) currentTarget.hidePopover();
        }}
      >
        {children}
      </div>
    </>
  );
}

export interface MenuEntryProps {
  readonly onChoose: () => void;
  readonly children: ComponentChildren;
  /** Whether the entry is on, if it is one that is on or off. */
  readonly isChecked?: boolean;
  readonly disabled?: boolean;
  /** What the right arrow leads to, for whoever doesn't see the button beside the entry. */
  readonly beside?: string;
}

export function MenuEntry({
  onChoose,
  children,
  isChecked,
  disabled = false,
  beside,
}: MenuEntryProps) {
  return (
    <button
      type="button"
      role={isChecked === undefined ? 'menuitem' : 'menuitemcheckbox'}
      aria-checked={isChecked}
      aria-description={beside && `Right arrow: ${beside}`}
      disabled={disabled}
      onClick={onChoose}
    >
      {children}
    </button>
  );
}

export function moveInMenu(event: TargetedKeyboardEvent<HTMLElement>): void {
  if (event.key === 'Tab') event.currentTarget.hidePopover(); // it would stay in the way
  const entries = entriesOf(event.currentTarget);
  const focused = event.target as HTMLElement;
  const row = focused.closest('.menu .row');
  const index = entries.indexOf((row?.firstElementChild ?? focused) as HTMLButtonElement);
  const entryAt = (place: number) => entries.at(place % entries.length);
  const steps: Record<string, () => Element | null | undefined> = {
    ArrowDown: () => entryAt(index + 1),
    ArrowUp: () => entryAt(index - 1),
    ArrowRight: () => row?.lastElementChild,
    ArrowLeft: () => row?.firstElementChild,
    Home: () => entries[0],
    End: () => entries.at(-1),
  };
  const next = steps[event.key]?.();
  if (!next) return;
  event.preventDefault();
  event.stopPropagation();
  (next as HTMLElement).focus();
}

/** The entries below each other. In a row, another button may stand beside one. */
function entriesOf(menu: HTMLElement): HTMLButtonElement[] {
  const buttons = menu.querySelectorAll<HTMLButtonElement>(
    'button:enabled:not(.row > button + button), summary',
  );
  return Array.from(buttons).filter((entry) => entry.checkVisibility());
}
