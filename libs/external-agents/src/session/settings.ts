import type { SetSessionConfigOptionResponse } from '@agentclientprotocol/sdk';
import { CodedError } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import { modeDecision, nextStep, optionOfCategory, type Configuration } from '../agents/options.ts';
import type { AgentConnection } from '../connection/connection.ts';
import type { Dialect } from '../dialects/dialect.ts';
import type { ShownSession } from './shown-session.ts';

export interface SettingsOptions {
  readonly adapter: AcpAdapter;
  readonly dialect: Dialect;
  readonly sessionId: string;
  readonly shown: ShownSession;
  /** The mode that Qiv chose for the session, or null when the person did. */
  readonly defaultModeId: string | null | undefined;
  readonly signal: AbortSignal;
}

const SETTING_MILLISECONDS = 30_000;

/**
 * Sets what a turn asks for, one option after the other: each answer may change what is offered. Returns the mode that
 * is the session's default from now on.
 */
export async function applySettings(
  connection: AgentConnection,
  wanted: { readonly model?: string | undefined; readonly configuration: Configuration },
  { adapter, dialect, sessionId, shown, defaultModeId, signal }: SettingsOptions,
): Promise<string | null | undefined> {
  const configured = new Set<string>();
  await dialect.configureMode?.(wanted.configuration, {
    modeId: shown.presentation.modeId,
    async set(modeId) {
      await connection.call('session/set_mode', { sessionId, modeId }, SETTING_MILLISECONDS);
      shown.change({ modeId: 'default' }); // the option that stands for the mode shows it
    },
  });
  shown.refreshOptions();
  for (;;) {
    signal.throwIfAborted();
    const mode = modeDecision(shown.options, {
      requested: wanted.configuration,
      known: defaultModeId,
      adapter,
    });
    const model = optionOfCategory(shown.options, 'model');
    const asked = {
      ...(model && wanted.model !== undefined && { [model.id]: wanted.model }),
      ...wanted.configuration,
      ...(mode && { [mode.optionId]: mode.value }),
    };
    const step = nextStep(shown.options, { asked, configured });
    if (!step) return mode ? (mode.isDefault ? mode.value : null) : defaultModeId;
    if (step.type === 'refuse') throw new CodedError(step.code, step.message);
    const { option, value } = step;
    configured.add(option.id);
    if (dialect.choose?.(option.id, value)) {
      shown.refreshOptions();
      continue;
    }
    const isSwitch = option.type === 'boolean';
    const answer = await connection.call<SetSessionConfigOptionResponse | null>(
      'session/set_config_option',
      { sessionId, configId: option.id, value, ...(isSwitch && { type: 'boolean' }) },
      SETTING_MILLISECONDS,
    );
    shown.change({ configOptions: answer?.configOptions ?? [] });
  }
}
