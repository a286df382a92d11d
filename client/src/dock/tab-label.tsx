import type { ReadonlySignal } from '@preact/signals';
import type { LayoutTab } from '@zorlen/workbench';

/** What a tab says of what it holds. */
export interface TabLabel {
  readonly title: string;
  /** Tells it from others of the same name. */
  readonly folder?: string;
  /** What is shown while the tab is pointed at, such as the whole path. */
  readonly hint?: string;
  /** Whether the tab holds changes that aren't saved. */
  readonly isUnsaved?: boolean;
}

export interface TabLabelProps {
  readonly tab: ReadonlySignal<LayoutTab>;
  readonly label: ReadonlySignal<TabLabel>;
  readonly onClose: () => void;
}

export function TabTitle({ tab, label, onClose }: TabLabelProps) {
  const { title, folder, hint = title, isUnsaved = false } = label.value;
  return (
    <div class={tab.value['isPassing'] ? 'tab-label passing' : 'tab-label'} title={hint}>
      <span class="title">{title}</span>
      {folder !== undefined && <span class="folder">{folder}</span>}
      <span
        class={isUnsaved ? 'close unsaved' : 'close'}
        title={isUnsaved ? 'Not saved yet' : 'Close'}
        aria-hidden="true" // with the keyboard, Delete closes a tab
        onPointerDown={(event) => event.stopPropagation()}
        onClick={onClose}
      />
    </div>
  );
}
