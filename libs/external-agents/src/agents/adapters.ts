import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, resolve } from 'node:path';
import { getOwn, isPlainRecord, messageOf } from '@zorlen/core';
import { acpLocateContext, locateAcpCli, type LocateOptions } from './locate.ts';
import { acpAgentProfiles, type AcpAgentProfile } from './profiles.ts';

/** An agent with what is needed to start it. */
export interface AcpAdapter extends AcpAgentProfile {
  readonly executablePath?: string;
  readonly executableSource?: 'path' | 'fallback';
  /** The script of the adapter package. */
  readonly modulePath?: string;
}

export interface AcpRefusal {
  readonly id: string;
  readonly code:
    | 'ADAPTER_NO_BIN'
    | 'ADAPTER_NOT_INSTALLED'
    | 'CLI_NOT_FOUND'
    | 'CLI_TOO_OLD'
    | 'EXTERNAL_AGENT_UNAVAILABLE';
  /** The reason, for logs alone: it may name files of the person. */
  readonly message: string;
}

export interface AcpDiscovery {
  readonly agents: readonly AcpAdapter[];
  readonly refused: readonly AcpRefusal[];
}

export interface ResolveOptions extends LocateOptions {
  /** From where adapter packages are resolved: a file, by its path or address. */
  readonly resolveFrom?: string;
  /** The agents to look for. */
  readonly pins?: readonly AcpAgentProfile[];
}

/** Tests put programs of their own in place of agents: "/path/of/module.ts:codex", joined by commas. */
const overrideVariable = 'QIV_ACP_ADAPTERS';
const runModeVariable = 'QIV_RUN_MODE';

/** Finds what each agent is started with, without starting anything. */
export function resolveAcpAdapters(options: ResolveOptions = {}): AcpDiscovery {
  const { environment = process.env, pins = acpAgentProfiles } = options;
  const overrides = overridesIn(environment);
  const context = acpLocateContext(options);
  const agents: AcpAdapter[] = [];
  const refused: AcpRefusal[] = [];
  for (const profile of pins) {
    const override = overrides.get(profile.id);
    if (override !== undefined) {
      const {
        args: _,
        cli: _cli,
        cliVariable: _variable,
        toolsTokenVariable: _token,
        loginArgs: _login,
        ...rest
      } = profile;
      agents.push({ ...rest, package: 'test-override', version: '0.0.0', modulePath: override });
      continue;
    }
    const located = locateAcpCli(profile, context);
    const { executablePath, executableSource } = located?.found ? located : {};
    const adapter: AcpAdapter = {
      ...profile,
      ...(executablePath !== undefined && { executablePath }),
      ...(executableSource && { executableSource }),
    };
    if (profile.args) {
      agents.push(adapter);
      continue;
    }
    const found = findModule(profile, options.resolveFrom ?? import.meta.url);
    if ('modulePath' in found) agents.push({ ...adapter, ...found });
    else refused.push({ id: profile.id, ...found });
  }
  return { agents, refused };
}

function overridesIn(environment: NodeJS.ProcessEnv): ReadonlyMap<string, string> {
  if (environment[runModeVariable] !== 'test') return new Map();
  const entries = (environment[overrideVariable] ?? '').split(',').flatMap((entry) => {
    const colon = entry.lastIndexOf(':');
    const [path, id] = [entry.slice(0, colon).trim(), entry.slice(colon + 1).trim()];
    return colon > 0 && path && id ? [[id, resolve(path)] as const] : [];
  });
  return new Map(entries);
}

function findModule(
  { id, package: name, version }: AcpAgentProfile,
  resolveFrom: string,
): { readonly modulePath: string } | Omit<AcpRefusal, 'id'> {
  try {
    const manifestPath = createRequire(resolveFrom).resolve(`${name}/package.json`);
    const manifest: unknown = JSON.parse(readFileSync(manifestPath, 'utf8'));
    const bin = binOf(manifest, id);
    if (bin !== undefined) return { modulePath: resolve(dirname(manifestPath), bin) };
    const message = `${name} declares no bin entry to run as an ACP adapter.`;
    return { code: 'ADAPTER_NO_BIN', message };
  } catch (error) {
    const message = `${name}@${version} is not installed: ${messageOf(error)}`;
    return { code: 'ADAPTER_NOT_INSTALLED', message };
  }
}

/** The entry that bears the agent's name, else the one of the package, else the first. */
function binOf(manifest: unknown, id: string): string | undefined {
  if (!isPlainRecord(manifest)) return undefined;
  const { bin, name } = manifest;
  if (typeof bin === 'string') return bin;
  if (!isPlainRecord(bin)) return undefined;
  const ownName = typeof name === 'string' ? name.replace(/^.*\//, '') : '';
  const entry = getOwn(bin, id) ?? getOwn(bin, ownName) ?? Object.values(bin)[0];
  return typeof entry === 'string' ? entry : undefined;
}
