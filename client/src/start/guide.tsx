import { useEffect, useRef, useState } from 'preact/hooks';
import { isWebAddress, Markdown } from '../chat/markdown.tsx';
import { ask } from '../dialog/ask.tsx';

/** Shows a guide to a language over the page, until the person closes it. */
export async function showGuide(language: string): Promise<void> {
  await ask<void>(() => <Guide language={language} />);
}

function Guide({ language }: { readonly language: string }) {
  const [shown, show] = useState(language);
  const [text, setText] = useState('');
  const top = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const read = async () => {
      setText(await (await fetch(`/guides/${shown}.md`)).text());
      top.current?.scrollTo(0, 0);
    };
    void read();
  }, [shown]);
  const openLink = (target: string) => {
    if (isWebAddress(target)) open(target, '_blank', 'noreferrer');
    else show(target.replace(/\.md$/, '')); // the guides name each other
  };
  return (
    <form method="dialog" id="guide">
      <div class="text" ref={top}>
        <Markdown text={text} onLink={openLink} />
      </div>
      <footer>
        <button type="submit" class="main">
          Close
        </button>
      </footer>
    </form>
  );
}
