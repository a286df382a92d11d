/*
 * Answers the requests of pages about the account and posts each change of the sign-in to all open
 * pages. A request is validated, waits until the sign-in is ready, is carried out and gets the
 * state that results; what fails on the way rejects it.
 */
import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import { accountChannel, accountNewsChannel } from '@zorlen/page-channels';
import type { AccountRequest, AccountState } from '@zorlen/page-channels';
import { z } from 'zod';
import type { SignIn } from '../account/sign-in.ts';
import { parseDeepLink } from '../admission/deep-links.ts';

/**
 * A missing payload is valid and only asks for the state. A link is trimmed, since pasted text
 * often has spaces around it.
 */
const accountRequest = z
  .union([
    z.object({ type: z.enum(['sign-in', 'cancel', 'sign-out']) }),
    z.object({ type: z.literal('use-link'), link: z.string().trim() }),
  ])
  .optional();

export interface AccountRequestOptions {
  readonly shell: Pick<Shell, 'handle'>;
  readonly signIn: SignIn;
  readonly pages: () => readonly ShellWindow[];
}

/** Lets pages sign the person in and out, and tells them how it stands. Tokens stay here. */
export function answerAccountRequests({ shell, signIn, pages }: AccountRequestOptions): void {
  const act = async (request: AccountRequest): Promise<void> => {
    switch (request.type) {
      case 'sign-in':
        return signIn.begin();
      case 'cancel':
        return signIn.cancel();
      case 'sign-out':
        return signIn.signOut();
      case 'use-link': {
        const link = parseDeepLink(request.link);
        if (link?.kind !== 'auth-callback') {
          throw new Error('This isn’t a link that the page of a sign-in ends with.');
        }
        // False means that the link has the right form but doesn't fit the sign-in under way.
        if (!(await signIn.handleCallback(link))) {
          throw new Error('This link belongs to another sign-in.');
        }
      }
    }
  };
  shell.handle(accountChannel, async (_page, payload): Promise<AccountState> => {
    const request = accountRequest.parse(payload);
    await signIn.ready;
    if (request) await act(request);
    return signIn.state();
  });
  signIn.onChange(() => {
    // The `try` is inside the loop, so a closed window doesn't keep the news from the pages after
    // it.
    for (const page of pages()) {
      try {
        page.post(accountNewsChannel, signIn.state());
      } catch {
        // The window is gone.
      }
    }
  });
}
