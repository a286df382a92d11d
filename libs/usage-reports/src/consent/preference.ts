import { mkdir, readFile } from 'node:fs/promises';
import { readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { codeOf, createSerialQueue, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { PreferenceAnswer } from '@zorlen/types';

export interface PreferenceOptions {
  readonly configDir: string;
  /** The origin of the server that would get the reports. Each has a preference of its own. */
  readonly apiOrigin: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly now?: () => number;
}

export interface TelemetryPreference {
  current(): PreferenceAnswer;
  /** Stores what the person has decided. Completes once it is stored. */
  write(preference: 'on' | 'off'): Promise<void>;
}

/** The origin of an address. Nothing for one without a server, such as "localhost:3000", whose scheme is missing. */
export function serverOriginOf(address: string | undefined): string | undefined {
  if (address === undefined || !URL.canParse(address)) return undefined;
  const { origin } = new URL(address);
  return origin === 'null' ? undefined : origin;
}

export const telemetryConfigFileName = 'telemetry.json';
const offValues: ReadonlySet<string | undefined> = new Set(['off', '0', 'false', 'no', 'disabled']);
const statInterval = 1000; // milliseconds: it is asked for with each report
const ownerOnly = 0o600;

/** What the person has decided about reports: in the environment, or for this server by the switch in the window. */
export function nodeTelemetryPreference({
  configDir,
  apiOrigin,
  env,
  now = Date.now,
}: PreferenceOptions): TelemetryPreference {
  const path = join(configDir, telemetryConfigFileName);
  const { origin } = new URL(apiOrigin);
  const inOrder = createSerialQueue();
  let stored: PreferenceAnswer = unset;
  let seen: number | undefined;
  let lookedAt = -Infinity;

  const refresh = (): void => {
    if (now() - lookedAt < statInterval) return;
    lookedAt = now();
    const { mtimeMs } = statSync(path, { throwIfNoEntry: false }) ?? {};
    if (mtimeMs === undefined) stored = unset;
    else if (mtimeMs !== seen) stored = answerOf(readFileSync(path, 'utf8'), origin);
    seen = mtimeMs;
  };

  return {
    current() {
      if (offValues.has(env['QIV_TELEMETRY']?.trim().toLowerCase())) return switchedOff('env');
      if (env['DO_NOT_TRACK']?.trim() === '1') return switchedOff('do-not-track');
      try {
        refresh();
      } catch {
        stored = switchedOff('config');
        seen = undefined;
      }
      return stored;
    },
    write: (preference) =>
      inOrder(async () => {
        await mkdir(dirname(path), { recursive: true });
        const text = await readFile(path, 'utf8').catch((error: unknown) => {
          if (codeOf(error) === 'ENOENT') return '{}';
          throw error;
        });
        const config = configOf(text) ?? {};
        const origins = isPlainRecord(config['origins']) ? config['origins'] : {};
        const changed = { ...config, origins: { ...origins, [origin]: preference } };
        await writeFileAtomic(path, `${JSON.stringify(changed, undefined, 2)}\n`, ownerOnly);
        lookedAt = -Infinity;
        seen = undefined; // the clock of the disk may be too coarse to tell the two files apart
      }),
  };
}

const unset: PreferenceAnswer = { preference: 'unset', explicitOptIn: false, source: 'default' };

function switchedOff(source: PreferenceAnswer['source']): PreferenceAnswer {
  return { preference: 'off', explicitOptIn: false, source };
}

/** What can't be read may have said "off", and counts as that until the person decides again. */
function answerOf(text: string, origin: string): PreferenceAnswer {
  const config = configOf(text);
  if (!config) return switchedOff('config');
  const origins = config['origins'] ?? {};
  if (!isPlainRecord(origins)) return switchedOff('config');
  if (!Object.hasOwn(origins, origin)) return unset;
  if (origins[origin] !== 'on') return switchedOff('config');
  return { preference: 'on', explicitOptIn: true, source: 'config' };
}

function configOf(text: string): PlainRecord | undefined {
  try {
    const config: unknown = JSON.parse(text);
    return isPlainRecord(config) ? config : undefined;
  } catch {
    return undefined;
  }
}
