import { signal } from '@preact/signals';
import type { AccountRequest, AccountState } from '@zorlen/page-channels';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';

/** How it stands with the person's account at the maker's services. */
export const account = signal<AccountState>({ phase: 'unavailable' });

/** Keeps up with the account: a browser may sign the person in at any time. */
export async function followAccount(): Promise<void> {
  qivPage.onAccountNews((state) => {
    account.value = state;
  });
  await requestOfAccount();
}

/** Rejects with the reason where it isn't done. */
export async function requestOfAccount(request?: AccountRequest): Promise<AccountState> {
  return (account.value = await qivPage.controlAccount(request));
}

export async function signOut(): Promise<void> {
  try {
    await requestOfAccount({ type: 'sign-out' });
  } catch (error) {
    showNotice(`Your sign-in couldn’t be removed from this computer. ${reasonOf(error)}`);
  }
}
