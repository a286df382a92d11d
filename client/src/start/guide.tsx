import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { isWebAddress, Markdown } from '../chat/markdown.tsx';
import { hasCommandKey, keyOf } from '../command-key.ts';
import { ask } from '../dialog/ask.tsx';
import { anchorOf } from './guides.ts';

/** Shows a guide over the page, until the person closes it. */
export async function showGuide(name: string): Promise<void> {
  await ask<void>(() => <Guide name={name} />);
}

function Guide({ name }: { readonly name: string }) {
  const [address, follow] = useState(() => new URL(`/guides/${name}.md`, location.href));
  const [shown, show] = useState({ text: '', anchor: '' });
  const top = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const read = async () => {
      show({ text: await (await fetch(address)).text(), anchor: address.hash.slice(1) });
    };
    void read();
  }, [address]);
  useLayoutEffect(() => {
    const headings = Array.from(top.current!.querySelectorAll('h3, h4'));
    const goal = headings.find(({ textContent }) => anchorOf(textContent) === shown.anchor);
    (goal ?? headings[0])?.scrollIntoView();
    top.current!.focus({ preventScroll: true }); // keys scroll and search there; the link that led here is gone
  }, [shown]);
  const openLink = (target: string) => {
    if (isWebAddress(target)) open(target, '_blank', 'noreferrer');
    else follow(new URL(target, address)); // the guides name each other
  };
  return (
    <form method="dialog" id="guide" onKeyDown={letBrowserSearch}>
      <div class="text" role="document" aria-label="Guide" tabIndex={0} ref={top}>
        <Markdown text={shown.text} onLink={openLink} />
      </div>
      <footer>
        <button type="submit" class="main">
          Close
        </button>
      </footer>
    </form>
  );
}

/** Elsewhere the window has no use for the browser's search and keeps its key. */
function letBrowserSearch(event: KeyboardEvent): void {
  if (hasCommandKey(event) && keyOf(event) === 'f') event.stopPropagation();
}
