import { useSignal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { closeNotice, notice } from './state.ts';

/** Whoever types goes on typing after a click. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

export function NoticeBar() {
  const { message, actions = [] } = notice.value ?? {};
  const bar = useRef<HTMLDivElement>(null);
  const isAbove = useSignal(false);
  /** Where the focus was when the notice came. */
  const origin = useRef<Element | null>(null);
  const giveFocusBack = () => {
    const isInside = bar.current!.contains(document.activeElement);
    if (isInside && origin.current instanceof HTMLElement) origin.current.focus();
  };
  useEffect(() => {
    if (!message) return undefined;
    if (!bar.current!.contains(document.activeElement)) origin.current = document.activeElement;
    /** Whoever works by keyboard has to see what has the focus. */
    const stepAside = () => {
      const { activeElement: focused } = document;
      // Dialogs and menus lie above it, and of a whole panel enough is seen beside it, also where two share the height.
      if (!focused || focused.closest('#notice, dialog, [popover]')) return;
      const place = focused.getBoundingClientRect();
      if (place.height > innerHeight / 3) return;
      const { left, right, top, bottom } = bar.current!.getBoundingClientRect();
      const isBeside = place.right < left || place.left > right;
      if (!isBeside && place.bottom > top && place.top < bottom) isAbove.value = !isAbove.value;
    };
    stepAside();
    addEventListener('focusin', stepAside);
    return () => removeEventListener('focusin', stepAside);
  }, [message, isAbove]);
  return (
    <div id="notice" role="alert" ref={bar} class={isAbove.value ? 'above' : undefined}>
      {message && (
        <>
          <p>{message}</p>
          {actions.map(({ title, run }) => (
            <button
              type="button"
              key={title}
              onMouseDown={keepFocus}
              onClick={() => {
                giveFocusBack();
                closeNotice();
                run();
              }}
            >
              {title}
            </button>
          ))}
          <button
            type="button"
            onMouseDown={keepFocus}
            onClick={() => {
              closeNotice();
              if (!notice.value) giveFocusBack(); // else the button closes the notice that was covered
            }}
          >
            Close
          </button>
        </>
      )}
    </div>
  );
}
