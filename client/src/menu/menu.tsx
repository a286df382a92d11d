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
      <button type="button" aria-haspopup="menu" popovertarget={menuId} {...buttonProps}>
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
        onClick={({ target, currentTarget }) => {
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
}

export function MenuEntry({ onChoose, children, isChecked, disabled = false }: MenuEntryProps) {
  return (
    <button
      type="button"
      role={isChecked === undefined ? 'menuitem' : 'menuitemcheckbox'}
      aria-checked={isChecked}
      disabled={disabled}
      onClick={onChoose}
    >
      {children}
    </button>
  );
}

export function moveInMenu(event: TargetedKeyboardEvent<HTMLElement>): void {
  const { currentTarget: menu } = event;
  // Tab leads on, and an open menu would stay in the way. Among fields it leads to the next one.
  if (event.key === 'Tab' && !menu.querySelector('input, select, textarea')) menu.hidePopover();
  const entries = entriesOf(menu);
  const index = entries.indexOf(event.target as HTMLElement);
  const steps: Record<string, number> = {
    ArrowDown: index + 1,
    ArrowUp: index - 1,
    Home: 0,
    End: -1,
  };
  const next = steps[event.key];
  if (next === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  entries.at(next % entries.length)?.focus();
}

function entriesOf(menu: HTMLElement): HTMLElement[] {
  return Array.from(menu.querySelectorAll<HTMLElement>('button:enabled, summary')).filter((entry) =>
    entry.checkVisibility(),
  );
}
