/*
 * Lists a model's parts as rows indented by their depth, where each can be hidden, chosen or left
 * alone in view. What is hidden is kept in `options.hidden` as a set of ids, and the chosen part's
 * id in `selected`, so the rows hold no state of their own.
 */
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { Part } from '../geometry/shown-model.ts';
import type { ToolProps } from './cut-tool.tsx';

/** Hides parts, and shows one alone. */
export function PartsTool({ state, solids: { filledParts: parts } }: ToolProps) {
  const { options, selected } = state;
  const { value: hidden } = options.hidden;
  const list = useRef<HTMLUListElement>(null);
  // Who clicks one of hundreds in the picture finds it here.
  useLayoutEffect(() => {
    // With nothing chosen there is no such row, and the list stays where it is.
    const row = list.current!.querySelector('[aria-pressed="true"]');
    row?.scrollIntoView({ block: 'nearest' });
  }, [selected.value]);
  const toggle = ({ id }: Part) => {
    // A copy, so that the signal gets another object and tells of the change. `delete` gives false
    // for an id that wasn't hidden, which is then added.
    const next = new Set(hidden);
    if (!next.delete(id)) next.add(id);
    options.hidden.value = next;
  };
  // The walk begins at the part's own node, so a part below the root counts as being in itself.
  const isIn = (inner: Part, outer: Part) => {
    for (let { node } = inner; node.parent; node = node.parent)
      if (node === outer.node) return true;
    return false;
  };
  const showAlone = (part: Part) => {
    // What lies within the part and what lies around it both stay: with B in A, C in B and D
    // beside B, showing B alone hides just D.
    const others = parts.filter((other) => !isIn(other, part) && !isIn(part, other));
    options.hidden.value = new Set(others.map(({ id }) => id));
  };
  return (
    <>
      <ul ref={list}>
        {parts.map((part, index) => (
          <li key={index} style={{ paddingLeft: `${part.depth}rem` }}>
            <input
              type="checkbox"
              aria-label={`Show ${part.name}`}
              checked={!hidden.has(part.id)}
              onChange={() => toggle(part)}
            />
            <button
              type="button"
              class="row"
              aria-pressed={part.id === selected.value}
              onClick={({ detail }) => {
                if (detail > 1) return; // a double click chooses it, too
                selected.value = part.id === selected.value ? undefined : part.id;
              }}
            >
              {part.name}
            </button>
            <button
              type="button"
              class="row alone"
              aria-label={`Show only ${part.name}`}
              onClick={() => showAlone(part)}
            >
              only
            </button>
          </li>
        ))}
      </ul>
      {parts.some(({ id }) => hidden.has(id)) && (
        <button type="button" onClick={() => (options.hidden.value = new Set())}>
          Show all
        </button>
      )}
    </>
  );
}
