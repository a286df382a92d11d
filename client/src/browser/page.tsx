import { useSignal } from '@preact/signals';
import type { OpenList } from '@zorlen/page-channels';
import { useEffect, useRef } from 'preact/hooks';
import { hasCommandKey, keyOf } from '../command-key.ts';
import { showContextMenu } from '../menu/context-menu.tsx';
import { Scope } from '../scope.ts';
import { isComposing, keyInput, mouseInput, wheelInput } from './page-input.ts';
import { Screen } from './screen.ts';
import type { BrowserState } from './state.ts';

/** What takes the focus for the page that a panel shows. */
export function keysOfPageIn(panel: HTMLElement): HTMLElement | null {
  return panel.querySelector('.page > textarea');
}

/** The page of a tab. A text field that nobody sees takes the keys, since only such a one can compose characters. */
export function Page({ state, tabId }: { readonly state: BrowserState; readonly tabId: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const keys = useRef<HTMLTextAreaElement>(null);
  const shown = useSignal<Screen | undefined>(undefined);
  useEffect(() => {
    const scope = new Scope();
    shown.value = new Screen(state, tabId, canvas.current!, scope);
    if (document.activeElement?.contains(keys.current)) keys.current!.focus(); // it has waited for a page
    return () => scope.close();
  }, [state, tabId, shown]);
  const { value: screen } = shown;

  const copy = (cut: boolean) => screen?.send({ type: 'copy', cut });
  const focusPage = () => keys.current!.focus({ preventScroll: true });
  return (
    <div
      class="page"
      style={{ cursor: screen?.cursor.value }}
      onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
      onMouseDown={(event) => {
        event.preventDefault(); // it would take the focus away again
        const { style } = keys.current!;
        const { left, top } = event.currentTarget.getBoundingClientRect();
        style.left = `${event.clientX - left}px`; // where an input method opens its own window
        style.top = `${event.clientY - top}px`;
        focusPage();
        screen?.send(mouseInput(event, 'down'));
      }}
      onMouseUp={(event) => screen?.send(mouseInput(event, 'up'))}
      onMouseMove={(event) => screen?.send(mouseInput(event, 'move'))}
      onWheel={(event) => {
        event.preventDefault();
        if (event.ctrlKey) void state.zoom(event.deltaY < 0 ? 1 : -1);
        else screen?.send(wheelInput(event));
      }}
      onContextMenu={(event) =>
        showContextMenu(event, [
          { title: 'Back', run: () => void state.act('back') },
          { title: 'Reload', run: () => void state.act('reload') },
          { title: 'Copy', run: () => copy(false) },
        ])
      }
    >
      <canvas ref={canvas} />
      <textarea
        ref={keys}
        aria-label="Page"
        autocomplete="off"
        spellcheck={false}
        onKeyDown={(event) => {
          if (isComposing(event) || event.key === 'F6') return; // F6 leads to the next group of tabs
          const letter = hasCommandKey(event) ? keyOf(event) : '';
          if (letter === 'v') return; // comes as a paste
          event.preventDefault();
          if (letter === 'c' || letter === 'x') copy(letter === 'x');
          else screen?.send(keyInput(event, 'down'));
        }}
        onKeyUp={(event) => {
          if (!isComposing(event)) screen?.send(keyInput(event, 'up'));
        }}
        onPaste={(event) => {
          event.preventDefault();
          screen?.send({ type: 'text', text: event.clipboardData?.getData('text/plain') ?? '' });
        }}
        onCompositionUpdate={({ data }) => screen?.send({ type: 'compose', text: data })}
        onInput={({ currentTarget, isComposing }) => {
          if (isComposing) return;
          screen?.send({ type: 'text', text: currentTarget.value });
          currentTarget.value = '';
        }}
        onCompositionEnd={({ currentTarget, data }) => {
          screen?.send({ type: 'text', text: data });
          currentTarget.value = '';
        }}
      />
      {screen?.list.value && (
        <List
          list={screen.list.value}
          onChoose={(option) => screen.send({ type: 'choose', option })}
          onEnd={focusPage}
          onLeave={() => (screen.list.value = undefined)}
        />
      )}
    </div>
  );
}

interface ListProps {
  readonly list: OpenList;
  readonly onChoose: (option: number) => void;
  /** The person is done with the list. */
  readonly onEnd: () => void;
  /** The focus is elsewhere. */
  readonly onLeave: () => void;
}

/** Opens over the page's own list, which has a picture there. */
function List({ list, onChoose, onEnd, onLeave }: ListProps) {
  const field = useRef<HTMLSelectElement>(null);
  useEffect(() => {
    field.current!.focus({ preventScroll: true });
    try {
      field.current!.showPicker();
    } catch {
      // Browsers open lists only right after a click or a key. It has the focus, so that the next one opens it.
    }
  }, [list]);
  const { x, y, width, height, options, chosen } = list;
  const groups = Map.groupBy(options.entries(), ([, { group }]) => group);
  return (
    <select
      ref={field}
      aria-label="Options"
      style={{ left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` }}
      value={chosen}
      onMouseDown={(event) => event.stopPropagation()}
      onChange={({ currentTarget }) => {
        onChoose(Number(currentTarget.value));
        onEnd();
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' && event.key !== 'Tab') return;
        event.preventDefault();
        onEnd();
      }}
      onBlur={onLeave}
    >
      {Array.from(groups, ([group, entries]) => {
        const content = entries.map(([index, { label, disabled }]) => (
          <option key={index} value={index} disabled={disabled}>
            {label}
          </option>
        ));
        return group === undefined ? (
          content
        ) : (
          <optgroup key={group} label={group}>
            {content}
          </optgroup>
        );
      })}
    </select>
  );
}
