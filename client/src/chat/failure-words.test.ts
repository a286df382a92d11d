/*
 * Runs wordsOfFailure over a table of failures and holds the sentences that come out against a
 * pattern. The rows cover failures known by their code, failures known only by their HTTP status,
 * and limits and waits that bring numbers along. Where a pattern has both ^ and $, nothing may be
 * said beyond it.
 */
import { expect, test } from 'vitest';
import { wordsOfFailure } from './failure-words.ts';

/**
 * Local time, like the days that wordsOfFailure compares, so that "today" doesn't depend on the
 * time zone.
 */
const now = new Date(2026, 2, 9, 14, 0);
const limit = { code: 'EXTERNAL_AGENT_LIMIT_REACHED', message: 'Usage limit reached' };
/**
 * In seconds, as resetsAt is multiplied by 1000. The half hour gives the patterns a 30 to look
 * for, whichever way the locale writes hours: secondsOf(9, 16) is two and a half hours after now.
 */
const secondsOf = (day: number, hour: number) => new Date(2026, 2, day, hour, 30).getTime() / 1000;

// A wait gets a larger unit from two of it on: 90 is less than 2 × 60 and stays in seconds, while
// 90,000 is less than 2 × 86,400 and becomes 90,000 / 3600 = 25 hours.
for (const [name, failure, words] of [
  [
    'what people can’t use is told in other words',
    { code: 'MALFORMED_RESPONSE', message: 'Stream ended without finish_reason.' },
    /^The connection to the model broke off/,
  ],
  [
    'a failure that only the provider has a name for is known by its status',
    { code: 'UNKNOWN_GATEWAY_ERROR', message: 'invalid x-api-key', status: 401 },
    /refuses your key.* It says: “Invalid x-api-key\.”$/,
  ],
  [
    'a model that is gone is told as such, where its provider names it alone',
    { code: 'UNKNOWN_GATEWAY_ERROR', message: 'model: claude-2', status: 404 },
    /^The provider doesn’t offer this model now\..* It says: “Model: claude-2\.”$/,
  ],
  [
    'a wrong address isn’t taken for a model that is gone',
    { code: 'INVALID_REQUEST', message: '404 page not found', status: 404 },
    /^404 page not found\.$/,
  ],
  [
    'a wrong address without a reason isn’t, either',
    { code: 'INVALID_REQUEST', message: 'Qiv model gateway returned HTTP 404.', status: 404 },
    /^Qiv model gateway returned HTTP 404\.$/,
  ],
  [
    'a server that answers can be reached, and its reason is told',
    { code: 'PROVIDER_UNAVAILABLE', message: 'model requires more memory', status: 500 },
    /^The model’s server can’t answer now\. It says: “Model requires more memory\.”$/,
  ],
  [
    'a server without a reason has none told',
    { code: 'PROVIDER_UNAVAILABLE', message: 'Qiv model gateway returned HTTP 502.', status: 502 },
    /^The model’s server can’t be reached, or has a fault\. .*runs\.$/,
  ],
  [
    'a reason for which there are no other words stays',
    { code: 'EBUSY', message: 'EBUSY: resource busy or locked' },
    /^Resource busy or locked\.$/,
  ],
  [
    'a run that ended with a question says so',
    {
      code: 'RUN_ABANDONED',
      message: 'Qiv closed while the agent waited for your approval.',
      details: { cause: 'awaiting-approval' },
    },
    /waited for your approval\.$/,
  ],
  [
    'a limit that ends today has a time',
    { ...limit, details: { resetsAt: secondsOf(9, 16) } },
    /^Usage limit reached\. The limit ends at (?!.*2026).*30/,
  ],
  [
    'a limit that ends later has a day, too',
    { ...limit, details: { resetsAt: secondsOf(11, 9) } },
    /The limit ends at .*2026.*30/,
  ],
  ...(
    [
      [1, '1 second'],
      [90, '90 seconds'],
      [3000, '50 minutes'],
      [90_000, '25 hours'],
      [172_800, '2 days'],
    ] as const
  ).map(
    ([retryAfterSeconds, length]) =>
      [
        `a wait of ${length}`,
        { code: 'RATE_LIMITED', message: 'Daily limit.', details: { retryAfterSeconds } },
        new RegExp(` Wait ${length} before you go on\\.$`),
      ] as const,
  ),
  ['a limit that has ended', { ...limit, details: { resetsAt: 1 } }, /^Usage limit reached\.$/],
] as const) {
  test(name, () => expect(wordsOfFailure(failure, now)).toMatch(words));
}
