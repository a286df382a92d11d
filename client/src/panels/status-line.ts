/*
 * Keeps two messages side by side: one on the state of the model, one for whatever others have to
 * say, such as an export. Each new state stops the timer of the one before and runs its entry in
 * `states`. A build that lasts gets a clock, which sets its own next tick until another state
 * arrives. As the two places are filled separately, a running build doesn't overwrite an offer
 * like "Save …".
 */
import { element } from '../element.ts';
import type { ModelState } from '../model/open-models.ts';

const PATIENCE_MILLISECONDS = 300; // a build that takes no longer needs no word

export interface StatusLine {
  /** Another model takes the place of the one before. */
  beginModel(): void;
  showState(state: ModelState): void;
  /** Told once the model is there again. */
  showRestart(): void;
  /** Says something until after the next build, or until what it offers is done. */
  say(message: string, action?: StatusAction): void;
}

export interface StatusAction {
  readonly title: string;
  run(): void;
}

export interface StatusLineActions {
  stop(): void;
  reopen(): void;
}

/** Says what the picture can't. */
export function createStatusLine(
  place: HTMLElement,
  { stop, reopen }: StatusLineActions,
): StatusLine {
  let patience: number | undefined;
  let hasShape = false;
  let hasRestarted = false;

  const clock = element('span', { role: 'timer' });
  const ofModel = element('div');
  const ofOthers = element('div');
  // Set when a build begins, so that the state which ends it clears the message. One that is said
  // during the build resets this and stays until after the next. A message with a button isn't
  // marked, as its offer still stands.
  let isOfOthersOld = false;
  place.replaceChildren(ofModel, ofOthers);

  const say = (message: string | Node, action?: StatusAction) => fill(ofModel, message, action);

  const tellTime = (begun: number) => {
    const seconds = Math.floor((performance.now() - begun) / 1000);
    clock.textContent = `Building for ${seconds} s …`;
    if (seconds === 0) say('Building …');
    else if (!clock.isConnected) say(clock, { title: 'Stop', run: stop }); // a new button would miss clicks
    patience = window.setTimeout(() => tellTime(begun), 1000);
  };
  const states: { [Name in ModelState['name']]: (state: ModelState & { name: Name }) => void } = {
    building() {
      isOfOthersOld = !ofOthers.querySelector('button');
      // The start is taken now and not when the timer fires, so the wait counts as well. The first
      // tick, after 0.3 s, finds 0 seconds and says "Building …". The next, at about 1.3 s, shows
      // the clock and "Stop".
      patience = window.setTimeout(tellTime, PATIENCE_MILLISECONDS, performance.now());
    },
    current() {
      say(hasRestarted ? 'The model stopped unexpectedly and was built again.' : '');
      hasShape = true;
      hasRestarted = false;
    },
    faulty: () => say(`The model has a problem.${hasShape ? ' You see its last good shape.' : ''}`),
    stopped: ({ reason }) =>
      say(`The model isn’t being built. ${reason}`, { title: 'Try again', run: reopen }),
  };
  return {
    beginModel() {
      hasShape = false;
      ofOthers.replaceChildren();
    },
    showState(state) {
      // Without this, the clock of a finished build would write over the state that ended it.
      clearTimeout(patience);
      if (isOfOthersOld && state.name !== 'building') ofOthers.replaceChildren();
      // The name picks the entry made for this very state, but the compiler can't follow that
      // link, hence the cast.
      states[state.name](state as never);
    },
    showRestart() {
      hasRestarted = true;
    },
    say(message, action) {
      isOfOthersOld = false;
      fill(ofOthers, message, action);
    },
  };
}

function fill(place: HTMLElement, message: string | Node, action?: StatusAction): void {
  // Asked before the content is replaced, because removing a focused button loses the focus. The
  // new button takes it only in that case, so nobody is pulled away from typing elsewhere.
  const hadFocus = place.contains(document.activeElement);
  place.replaceChildren(message);
  if (!action) return;
  const { title, run } = action;
  const button = element('button', { type: 'button', onclick: run }, title);
  place.append(button);
  if (hadFocus) button.focus();
}
