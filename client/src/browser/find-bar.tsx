/*
 * Shows the search field for the page and turns typing, keys and buttons into calls of the
 * BrowserState. The text lives in state.wanted, and the panel shows this bar only while that is
 * defined, so ending the search also removes the bar. The counts come back with the snapshot of
 * the tab.
 */
import { useEffect, useRef } from 'preact/hooks';
import type { BrowserState } from './state.ts';

export function FindBar({ state }: { readonly state: BrowserState }) {
  const field = useRef<HTMLInputElement>(null);
  // Runs once per opening, so that the person can type at once.
  useEffect(() => field.current!.focus(), []);
  const { value: wanted = '' } = state.wanted;
  const matches = state.tab.value?.matches;
  const step = (direction: 1 | -1) => void state.findNext(direction);
  return (
    <form
      class="find"
      role="search"
      onSubmit={(event) => {
        event.preventDefault();
        step(1);
      }}
      onKeyDown={(event) => {
        if (event.key === 'Escape') void state.endFinding();
        // Plain Enter is left to the form, whose submit steps forward. With Shift the default must
        // be prevented, or the submit would step forward as well as back.
        if (event.key !== 'Enter' || !event.shiftKey) return;
        event.preventDefault();
        step(-1);
      }}
    >
      <input
        ref={field}
        type="text"
        aria-label="Find in the page"
        placeholder="Find in the page"
        value={wanted}
        onInput={({ currentTarget }) => void state.find(currentTarget.value)}
      />
      <output>{matches && `${matches.current} of ${matches.total}`}</output>
      <button type="button" title="Previous" aria-label="Previous" onClick={() => step(-1)}>
        ↑
      </button>
      <button type="submit" title="Next" aria-label="Next">
        ↓
      </button>
      <button
        type="button"
        title="Close"
        aria-label="Close"
        onClick={() => void state.endFinding()}
      >
        ×
      </button>
    </form>
  );
}
