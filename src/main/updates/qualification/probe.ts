import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { UpdateRoute } from '../identity/installation.ts';
import type { ExpectedUpdate } from '../status.ts';
import { replaceQualificationRecord } from './replace-record.ts';

export interface RouteQualificationRequest {
  /** The release to update to, as JSON; nothing for a probe that goes on after its restart. */
  readonly order: string | undefined;
  readonly userData: string;
  readonly defaultUserData: string;
  readonly version: string;
  readonly sourceCommit: string;
  readonly route: UpdateRoute;
  readonly installedPath: string;
}

/** The updater takes only the expected release, and installs it by itself. Without one the probe is over. */
export interface RouteQualificationProbe {
  readonly expectedUpdate?: ExpectedUpdate;
}

const expectedSchema = z.object({ version: z.string(), tag: z.string(), sourceCommit: z.string() });
const stateSchema = z.object({
  expected: expectedSchema,
  from: z.string(),
  route: z.string(),
  installedPath: z.string(),
  /** "passed" once the expected release runs in place of the first. */
  outcome: z.enum(['running', 'passed']),
});

export function probeStateFile(userData: string): string {
  return join(userData, 'route-qualification.state.json');
}

/** Begins a probe, or sees after the restart whether the expected release came. */
export function prepareRouteQualificationProbe(
  request: RouteQualificationRequest,
): RouteQualificationProbe {
  const { order, userData, defaultUserData, version, sourceCommit, route, installedPath } = request;
  if (userData === defaultUserData) {
    throw new Error('An installed update probe needs a data folder of its own (QIV_USER_DATA)');
  }
  const path = probeStateFile(userData);
  const state: z.infer<typeof stateSchema> =
    order === undefined
      ? stateSchema.parse(JSON.parse(readFileSync(path, 'utf8')))
      : {
          expected: expectedSchema.parse(JSON.parse(order)),
          from: version,
          route,
          installedPath,
          outcome: 'running',
        };
  const { expected, from } = state;
  const isThere = version === expected.version && sourceCommit === expected.sourceCommit;
  const outcome = isThere && from !== version ? 'passed' : state.outcome;
  writeFileSync(`${path}.next`, `${JSON.stringify({ ...state, outcome })}\n`, { flush: true });
  replaceQualificationRecord(`${path}.next`, path);
  return outcome === 'running' ? { expectedUpdate: expected } : {};
}
