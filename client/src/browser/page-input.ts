/*
 * Translates DOM events into the plain messages that are sent to the page drawn elsewhere. Places
 * are made relative to the element that handles the event, and each message carries the modifier
 * keys, corrected for AltGr.
 */
import type { ViewInput } from '@zorlen/page-channels';

/**
 * The order is that of MouseEvent.button, where 0 is left and 2 is right.
 */
const buttons = ['left', 'middle', 'right', 'back', 'forward'] as const;

/**
 * A move names no button, because the DOM reports 0 there too, which would read as left; what is
 * held down is in buttons.
 */
export function mouseInput(event: MouseEvent, kind: 'down' | 'up' | 'move'): ViewInput {
  return {
    type: 'mouse',
    event: kind,
    ...placeIn(event),
    button: kind === 'move' ? 'none' : (buttons[event.button] ?? 'none'),
    buttons: event.buttons,
    clickCount: event.detail,
    ...modifiersOf(event),
  };
}

export function wheelInput(event: WheelEvent): ViewInput {
  const { deltaX, deltaY } = event;
  return { type: 'wheel', ...placeIn(event), deltaX, deltaY, ...modifiersOf(event) };
}

export function keyInput(event: KeyboardEvent, kind: 'down' | 'up'): ViewInput {
  const { key, code, keyCode, location, repeat } = event;
  return { type: 'key', event: kind, key, code, keyCode, location, repeat, ...modifiersOf(event) };
}

/** The keys of some characters are told to a text field only once the character is complete. */
export function isComposing({ isComposing, key, keyCode }: KeyboardEvent): boolean {
  // Browsers report 229 for a key that an input method is handling.
  return isComposing || key === 'Dead' || keyCode === 229;
}

/**
 * Must run while the event is being handled, since currentTarget is null afterwards. With the
 * element's left edge at 300, a clientX of 350 gives x 50.
 */
function placeIn({ clientX, clientY, currentTarget }: MouseEvent): { x: number; y: number } {
  const { left, top } = (currentTarget as Element).getBoundingClientRect();
  return { x: clientX - left, y: clientY - top };
}

function modifiersOf(event: MouseEvent | KeyboardEvent) {
  const { altKey, ctrlKey, metaKey, shiftKey } = event;
  const isCharacter = event.getModifierState('AltGraph'); // some systems tell it as Ctrl and Alt
  // Without this, a character typed with AltGr would reach the page as a shortcut with Ctrl and
  // Alt.
  return { altKey: altKey && !isCharacter, ctrlKey: ctrlKey && !isCharacter, metaKey, shiftKey };
}
