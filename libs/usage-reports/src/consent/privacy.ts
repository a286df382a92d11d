import { z } from 'zod';

const privacySchema = z.object({ telemetry: z.boolean() });
const REQUEST_MILLISECONDS = 15_000;

/** Asks the account service whether the person agrees. Nothing when it doesn't say so. Fails when it can't be reached. */
export async function requestPrivacy(
  { fetch, apiOrigin }: { readonly fetch: typeof globalThis.fetch; readonly apiOrigin: string },
  authorization: string,
): Promise<boolean | undefined> {
  const response = await fetch(`${apiOrigin}/v1/privacy`, {
    headers: { authorization, accept: 'application/json' },
    redirect: 'error',
    signal: AbortSignal.timeout(REQUEST_MILLISECONDS),
  });
  if (!response.ok) {
    response.body?.cancel().catch(() => undefined);
    throw new Error(`The privacy preference could not be read: ${response.status}`);
  }
  // Only a plain "yes" is a consent: an answer that can't be read is none.
  return privacySchema.safeParse(await response.json()).data?.telemetry;
}
