import type { PlacementRefusal, TurnKey } from '@zorlen/types';

/** Finds the checkout that a turn is to work in. Without an id, the project folder. */
export type PlaceIntent = (
  key: TurnKey,
  checkoutId: string | undefined,
) => Promise<
  | {
      readonly checkoutId?: string | undefined;
      /** Where the checkout shows another branch by now, the turn belongs elsewhere. */
      readonly branch?: string;
    }
  | { readonly refusal: Omit<PlacementRefusal, 'requestId' | 'status'> }
>;

export type AdmitCode =
  | 'CHECKOUT_UNKNOWN'
  | 'BRANCH_UNAVAILABLE'
  | 'CHECKOUT_CONFLICT'
  | 'BASE_CUT_FAILED'
  | 'TURN_ALREADY_LEASED'
  | 'REVISIONS_UNAVAILABLE';

/** What the agent host is told, by what the turn was refused with. */
export function admitCodeOf(code: string | undefined): AdmitCode {
  switch (code) {
    case 'TURN_ALREADY_LEASED':
    case 'BASE_CUT_FAILED':
    case 'CHECKOUT_UNKNOWN':
    case 'CHECKOUT_CONFLICT':
      return code;
    case 'LEASE_UNAVAILABLE':
      return 'CHECKOUT_CONFLICT';
    default:
      return 'REVISIONS_UNAVAILABLE';
  }
}

/** What the person reads when the agent doesn't start. */
export function admitMessage(code: AdmitCode, checkoutId = 'live', reason: string): string {
  switch (code) {
    case 'CHECKOUT_UNKNOWN':
      return `Checkout ${checkoutId} no longer exists in this project, so the agent did not start. Choose another checkout for this chat.`;
    case 'BRANCH_UNAVAILABLE':
      return 'This chat works on a branch this device doesn’t have yet, so the agent didn’t start. Send again once this device has the latest changes, or choose another branch for this chat.';
    case 'CHECKOUT_CONFLICT':
      return `Checkout ${checkoutId} cannot take this turn: ${reason} Resolve the checkout, then send again.`;
    case 'BASE_CUT_FAILED':
      return `The files already in checkout ${checkoutId} could not be saved before the agent started, so it did not start: ${reason}`;
    case 'TURN_ALREADY_LEASED':
      return 'This run still holds another attempt; this attempt can be placed once that one settles.';
    case 'REVISIONS_UNAVAILABLE':
      return `The project's revision store could not place this turn, so it was not started: ${reason}`;
  }
}
