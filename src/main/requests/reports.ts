/*
 * Answers one channel for both reading and changing the preference: a choice is written first, and
 * then the current value goes back.
 */
import type { Shell } from '@zorlen/desktop-shell';
import { reportsChannel } from '@zorlen/page-channels';
import type { ReportsAnswer } from '@zorlen/page-channels';
import { defaultConfigDirectory } from '@zorlen/revisions/config-folder';
import { nodeTelemetryPreference, serverOriginOf } from '@zorlen/usage-reports/preference';
import { z } from 'zod';

/**
 * Undefined only asks. Any other value than the two words, null included, makes `parse` throw, and
 * the request fails.
 */
const request = z.enum(['on', 'off']).optional();

/** Lets the person see and change whether reports go to the maker. There are none without an address. */
export function answerReportRequests(
  shell: Pick<Shell, 'handle'>,
  address: string | undefined,
): void {
  const apiOrigin = serverOriginOf(address);
  const preference = apiOrigin
    ? nodeTelemetryPreference({ configDir: defaultConfigDirectory(), apiOrigin, env: process.env })
    : undefined;
  shell.handle(reportsChannel, async (_page, payload): Promise<ReportsAnswer | undefined> => {
    const chosen = request.parse(payload);
    // Without an origin there is no preference, so a choice is dropped and the answer is
    // undefined.
    if (chosen) await preference?.write(chosen);
    return preference?.current();
  });
}
