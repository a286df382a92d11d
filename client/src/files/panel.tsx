import { useSignal } from '@preact/signals';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { showContextMenu } from '../menu/context-menu.tsx';
import { isModelName } from '../model/model-names.ts';
import type { PanelProps } from '../panels.ts';
import type { FileRow } from '../workspace/files-state.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { createEntry, deleteEntry, renameEntry } from './file-actions.ts';
import { menuOfFile } from './file-menu.ts';

const ROW_PIXELS = 24; // as in the style sheet
const SPARE_ROWS = 10; // drawn beyond what is seen, so that nobody sees them come

/** A project's files. Only the rows that are seen are drawn, as there may be thousands. */
export function Panel({ workspace }: PanelProps) {
  const { files } = workspace;
  const list = useRef<HTMLDivElement>(null);
  const top = useSignal(0);
  const height = useSignal(0);
  /** The keyboard has chosen another row, which isn't drawn yet. */
  const isFocusDue = useRef(false);
  const { value: rows = [] } = files.rows;
  const { value: focused } = files.focused;
  /** Negative for a file that was deleted, or that has yet to come into the list. */
  const foundIndex = rows.findIndex(({ path }) => path === focused);
  const lastIndex = useRef(0);
  if (foundIndex >= 0) lastIndex.current = foundIndex;
  const focusedIndex = Math.max(0, Math.min(lastIndex.current, rows.length - 1));

  useEffect(() => {
    const place = list.current!;
    const observer = new ResizeObserver(() => {
      height.value = place.clientHeight;
      top.value = place.scrollTop; // it may have changed without a scroll event, as when the list moves
    });
    observer.observe(place);
    observer.observe(place.firstElementChild!); // the rows, of which some may vanish
    return () => observer.disconnect();
  }, [height, top]);
  useLayoutEffect(() => {
    if (foundIndex < 0) return;
    const place = list.current!;
    const rowTop = foundIndex * ROW_PIXELS;
    const lowest = rowTop + ROW_PIXELS - place.clientHeight;
    if (place.scrollTop > rowTop) place.scrollTop = rowTop;
    else if (place.scrollTop < lowest) place.scrollTop = lowest;
  }, [foundIndex, focused]);
  useLayoutEffect(() => {
    const { activeElement } = document;
    // A renamed file is found under its new name after another row has taken the focus.
    const isBehind =
      list.current!.contains(activeElement) && !activeElement!.matches('[tabindex="0"]');
    if (!isFocusDue.current && !isBehind) return;
    isFocusDue.current = false;
    list.current!.querySelector<HTMLElement>('[tabindex="0"]')?.focus({ preventScroll: true });
  });

  const first = Math.floor(top.value / ROW_PIXELS) - SPARE_ROWS;
  const last = Math.ceil((top.value + height.value) / ROW_PIXELS) + SPARE_ROWS;
  const openMenu = (event: MouseEvent, row?: FileRow) =>
    showContextMenu(event, menuOfFile(workspace, row));
  return (
    <div class="project-files">
      {files.rows.value && (
        <div class="more">
          {rows.length === 0 && (
            <button type="button" onClick={() => void workspace.addExample()}>
              Add an example
            </button>
          )}
          <button type="button" onClick={() => createEntry(workspace, 'file')}>
            New file …
          </button>
        </div>
      )}
      <div
        id="files"
        ref={list}
        role="tree"
        aria-label="Files"
        onScroll={({ currentTarget }) => (top.value = currentTarget.scrollTop)}
        onContextMenu={(event) => openMenu(event)}
        onKeyDown={(event) => {
          const { key, ctrlKey, metaKey, altKey, timeStamp } = event;
          if (ctrlKey || metaKey || altKey) return;
          const row = rows[focusedIndex];
          if (row?.kind === 'problem') return;
          if (row && key === 'F2') renameEntry(workspace, row);
          else if (row && key === 'Delete') deleteEntry(workspace, row);
          else if (/^\S$/u.test(key)) files.find(key, timeStamp);
          else if (!files.move(key)) return;
          // Where the row stays the same, nothing is drawn, and a file that comes later would take the focus here.
          if (files.focused.value !== focused) isFocusDue.current = true;
          event.preventDefault();
        }}
      >
        <div class="rows" style={{ height: `${rows.length * ROW_PIXELS}px` }}>
          {rows.map(
            (row, index) =>
              ((index >= first && index <= last) || index === focusedIndex) && (
                <Row
                  key={row.path}
                  row={row}
                  top={index * ROW_PIXELS}
                  isFocused={index === focusedIndex}
                  workspace={workspace}
                  onMenu={openMenu}
                />
              ),
          )}
        </div>
      </div>
    </div>
  );
}

interface RowProps {
  readonly row: FileRow;
  readonly top: number;
  readonly isFocused: boolean;
  readonly workspace: Workspace;
  readonly onMenu: (event: MouseEvent, row: FileRow) => void;
}

function Row({ row, top, isFocused, workspace, onMenu }: RowProps) {
  const { kind, path, name, depth, isOpen } = row;
  const style = { top: `${top}px`, paddingLeft: `${0.6 + depth}rem` };
  if (kind === 'problem') {
    return (
      <p class={depth === 0 ? 'row problem whole' : 'row problem'} style={style}>
        {name}
      </p>
    );
  }
  const isFile = kind === 'file';
  const classes = [
    'row',
    kind,
    isFile && isModelName(path) && 'model',
    path === workspace.chosenModel.value && 'pictured',
  ];
  return (
    <button
      type="button"
      role="treeitem"
      class={classes.filter(Boolean).join(' ')}
      style={style}
      title={path}
      tabIndex={isFocused ? 0 : -1}
      data-takes-focus={isFocused || undefined} // from a row that was deleted or renamed
      aria-level={depth + 1}
      aria-expanded={isOpen}
      aria-current={path === workspace.shownFile.value ? 'true' : undefined}
      onFocus={() => (workspace.files.focused.value = path)}
      onClick={({ detail }) => {
        if (isFile) workspace.openFile(path, { isPassing: true, keepsFocus: true });
        else if (detail < 2) workspace.files.toggle(path); // a double click opens it, too
      }}
      onDblClick={() => isFile && workspace.openFile(path)}
      onContextMenu={(event) => onMenu(event, row)}
    >
      {name}
    </button>
  );
}
