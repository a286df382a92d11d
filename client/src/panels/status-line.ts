import { element } from '../element.ts';
import type { ModelState } from '../model/open-model.ts';

const PATIENCE_MILLISECONDS = 300; // a build that takes no longer needs no word

export interface StatusLine {
  show(state: ModelState): void;
  /** Told once the model is there again. */
  showRestart(): void;
}

/** Says what the picture can't. */
export function createStatusLine(place: HTMLElement, reopen: () => void): StatusLine {
  let patience: number | undefined;
  let hasShape = false;
  let hasRestarted = false;

  const say = (...content: (Node | string)[]) => place.replaceChildren(...content);
  const states: { [Name in ModelState['name']]: (state: ModelState & { name: Name }) => void } = {
    building() {
      patience = window.setTimeout(() => say('Building …'), PATIENCE_MILLISECONDS);
    },
    current() {
      say(hasRestarted ? 'The model stopped unexpectedly and was built again.' : '');
      hasShape = true;
      hasRestarted = false;
    },
    faulty: () => say(`The model has a problem.${hasShape ? ' You see its last good shape.' : ''}`),
    stopped({ reason }) {
      const button = element('button', { type: 'button', onclick: reopen }, 'Try again');
      say(`The model can't be built. ${reason}`, button);
    },
  };
  return {
    show(state) {
      clearTimeout(patience);
      states[state.name](state as never);
    },
    showRestart() {
      hasRestarted = true;
    },
  };
}
