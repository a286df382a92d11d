import { z } from 'zod';

export type Purpose = 'summary' | 'content';

/** What the account lets a project report, and since when by this computer's clock. */
export interface PurposeGrant {
  readonly principal: string;
  readonly project: string;
  readonly policyEpoch: string;
  readonly protection: string | null;
  readonly since: number;
  /** Present when what was said and made may be reported, too. */
  readonly content?: { readonly since: number };
}

export interface GrantOptions {
  readonly principal: () => string | undefined;
  readonly fetch: typeof globalThis.fetch;
  readonly apiBaseUrl: string;
  readonly project: string;
  readonly now?: () => number;
}

const moment = z.union([z.number(), z.string().transform((text) => Date.parse(text))]);
const answerSchema = z.object({
  projectId: z.string(),
  epoch: z.string(),
  answeredAt: moment,
  protection: z.string().nullish(),
  purposes: z.array(
    z.object({ purpose: z.string(), allowed: z.unknown(), allowedSince: moment.nullish() }),
  ),
});
type PurposesAnswer = z.infer<typeof answerSchema>;

export async function readGrant(
  { principal, fetch, apiBaseUrl, project, now = Date.now }: GrantOptions,
  purpose: Purpose,
): Promise<PurposeGrant | undefined> {
  const asking = principal();
  if (asking === undefined) return undefined;
  const query = `projectId=${encodeURIComponent(project)}`;
  const response = await fetch(`${apiBaseUrl}/v1/telemetry-purposes?${query}`, {
    credentials: 'include',
    headers: { accept: 'application/json' },
  });
  const arrivedAt = now();
  if (!response.ok) {
    response.body?.cancel().catch(() => undefined);
    if (response.status === 401 || response.status === 403) return undefined;
    throw new Error(`The agent-observability purposes could not be read: ${response.status}`);
  }
  const { data: answer } = answerSchema.safeParse(await response.json().catch(() => undefined));
  if (principal() !== asking) return undefined;
  // A proxy's page says nothing of what the person allows, and what waits must not be lost to it.
  if (!answer) throw new Error('The agent-observability purposes could not be read.');
  return purposeGrantOf(answer, { principal: asking, project, arrivedAt }, purpose);
}

interface Asked {
  readonly principal: string;
  readonly project: string;
  readonly arrivedAt: number;
}

export function purposeGrantOf(
  answer: PurposesAnswer,
  { principal, project, arrivedAt }: Asked,
  purpose: Purpose,
): PurposeGrant | undefined {
  const { projectId, epoch: policyEpoch, answeredAt, protection = null, purposes } = answer;
  if (projectId !== project || policyEpoch === '') return undefined;
  const sinceOf = (name: Purpose): number | undefined => {
    const entry = purposes.find(({ purpose, allowed }) => purpose === name && allowed === true);
    // The clocks differ, but the time between the two moments is the same by both. Without a time it holds from now on.
    const since = entry && arrivedAt - (answeredAt - (entry.allowedSince ?? answeredAt));
    return since === undefined || Number.isNaN(since) ? undefined : since;
  };
  const since = sinceOf(purpose);
  if (since === undefined) return undefined;
  const content = purpose === 'summary' ? sinceOf('content') : undefined;
  return {
    principal,
    project,
    policyEpoch,
    protection,
    since,
    ...(content !== undefined && { content: { since: content } }),
  };
}
