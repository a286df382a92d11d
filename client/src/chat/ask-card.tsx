import type { ComponentChildren } from 'preact';

const MAX_CHARACTERS = 1000; // who hears of more than that reads it in the card

interface AskCardProps {
  /** What is asked, from its beginning to its end. */
  readonly heard: readonly string[];
  readonly isApproval?: boolean;
  readonly children: ComponentChildren;
}

/**
 * Something that the agent waits for. Screen readers get it as one text, since they read the parts of a card in any
 * order. They don't break off the agent's last words for it.
 */
export function AskCard({ heard, isApproval = false, children }: AskCardProps) {
  const text = heard.filter(Boolean).join('\n');
  const isLong = text.length > MAX_CHARACTERS;
  return (
    <section class={isApproval ? 'ask approval' : 'ask'} aria-label="The agent asks">
      <p class="spoken" role="alert" aria-live="polite">
        {isLong ? `${text.slice(0, MAX_CHARACTERS)} … and more` : text}
      </p>
      {children}
    </section>
  );
}
