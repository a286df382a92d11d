import { useSignal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { closeNotice, notice } from './state.ts';

/** Whoever types goes on typing after a click. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

export function NoticeBar() {
  const { message, actions = [] } = notice.value ?? {};
  const bar = useRef<HTMLDivElement>(null);
  const isAbove = useSignal(false);
  useEffect(() => {
    if (!message) return undefined;
    /** Whoever works by keyboard has to see what has the focus. */
    const stepAside = () => {
      const { activeElement: focused } = document;
      if (!focused || focused === document.body || bar.current!.contains(focused)) return;
      const { x, y, width, height } = focused.getBoundingClientRect();
      const seen = document.elementFromPoint(x + width / 2, y + height / 2);
      if (bar.current!.contains(seen)) isAbove.value = !isAbove.value;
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
                closeNotice();
                run();
              }}
            >
              {title}
            </button>
          ))}
          <button type="button" onMouseDown={keepFocus} onClick={closeNotice}>
            Close
          </button>
        </>
      )}
    </div>
  );
}
