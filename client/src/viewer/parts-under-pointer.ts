/*
 * Finds the part at a place on the canvas, to name it beside the pointer and to choose it by a
 * click, and puts a model's parts into words. Both uses ask the view for a hit and climb from
 * there to the nearest part. While the measure tool is in use, pointing gives no name and a click
 * chooses nothing here.
 */
import type { Object3D } from 'three';
import { watchClicks, type CanvasPlace } from '../geometry/clicks.ts';
import { watchPointer } from '../geometry/pointer-rest.ts';
import type { ModelView } from '../geometry/model-view.ts';
import type { Part, ShownModel } from '../geometry/shown-model.ts';
import type { Scope } from '../scope.ts';
import type { ViewerState } from './state.ts';

const MAX_NAMED_PARTS = 20; // nobody listens to hundreds

/** Names the part under the pointer, and chooses it by a click. */
export function followPointer(
  state: ViewerState,
  view: ModelView,
  label: HTMLElement,
  scope: Scope,
): void {
  const { canvas } = view;
  const { signal } = scope;
  const partAt = (place: CanvasPlace) => {
    const hit = view.hit(place);
    return hit && partOf(hit.object, state.solids.peek()?.parts ?? []);
  };
  const nameAt = (event: PointerEvent) => {
    // A held button means a drag, during which the label stays away.
    const isFree = event.buttons === 0 && state.tool.peek() !== 'measure';
    const { name = '' } = (isFree && partAt(event)) || {};
    showLabel(canvas, label, name, event);
  };
  watchPointer(canvas, nameAt, signal);
  canvas.addEventListener('pointerleave', () => (label.hidden = true), { signal });
  watchClicks(
    canvas,
    (place) => {
      if (state.tool.peek() === 'measure') return;
      const part = partAt(place);
      // A click on the chosen part or beside all parts ends the choice.
      state.selected.value = part?.id === state.selected.peek() ? undefined : part?.id;
    },
    signal,
  );
}

/** Describes the parts in words, for people who can't see the model. */
export function describeParts({ parts }: ShownModel): string {
  const names = parts.filter(({ depth }) => depth === 0).map(({ name }) => name);
  if (names.length === 0) return 'No shapes';
  // Of 23 outermost parts 20 are named, followed by "and 3 more".
  const others = names.length - MAX_NAMED_PARTS;
  const named = names.slice(0, MAX_NAMED_PARTS).join(', ');
  return `3D view of ${named}${others > 0 ? ` and ${others} more` : ''}`;
}

/**
 * The object itself is tried before its parents, so the innermost part wins.
 */
function partOf(object: Object3D | null, parts: readonly Part[]): Part | undefined {
  if (!object) return undefined;
  return parts.find(({ node }) => node === object) ?? partOf(object.parent, parts);
}

function showLabel(
  canvas: HTMLCanvasElement,
  label: HTMLElement,
  name: string,
  { offsetX, offsetY }: MouseEvent,
): void {
  // The text and `hidden` have to be set before the width is read, since a hidden label measures
  // 0.
  label.textContent = name;
  label.hidden = name === '';
  // Keeps the label's own left offset free on the right, too: a canvas of 800, a label of 100 and
  // an offset of 10 give 680, so the label ends at 790.
  const farthest = canvas.clientWidth - label.offsetWidth - 2 * label.offsetLeft;
  label.style.translate = `${Math.min(offsetX, farthest)}px ${offsetY}px`;
}
