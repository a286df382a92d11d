import type { ComponentChildren } from 'preact';

interface FoldProps {
  readonly isOpen: boolean;
  readonly setOpen: (isOpen: boolean) => void;
  readonly isQuiet?: boolean;
  readonly children: ComponentChildren;
}

/** A heading that opens and closes what stands below it. */
export function Fold({ isOpen, setOpen, isQuiet = false, children }: FoldProps) {
  return (
    <button
      type="button"
      class={isQuiet ? 'fold quiet' : 'fold'}
      aria-expanded={isOpen}
      onClick={({ detail }) => detail < 2 && setOpen(!isOpen)} // a double click opens it, too
    >
      {children}
    </button>
  );
}
