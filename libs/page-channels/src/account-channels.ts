/** How it stands with the person's account at the maker's services. */
export type AccountState =
  /** This copy of Qiv knows no such services. */
  | { readonly phase: 'unavailable' }
  /** The problem is why the last sign-in came to nothing. */
  | { readonly phase: 'signed-out'; readonly problem?: string }
  /** The person signs in at this address, in their own browser. */
  | { readonly phase: 'waiting'; readonly address: string }
  | { readonly phase: 'signed-in'; readonly name: string };

export const accountNewsChannel = 'qiv:account-news';

/** Answers how it stands, after the request if there is one. */
export const accountChannel = 'qiv:account';
export type AccountRequest =
  | { readonly type: 'sign-in' | 'cancel' | 'sign-out' }
  /** The link that the page of the sign-in ended with, where the browser couldn't open it. */
  | { readonly type: 'use-link'; readonly link: string };

/** Opens the window with safe mode, the logs and the resets. */
export const troubleshootingChannel = 'qiv:troubleshooting';
