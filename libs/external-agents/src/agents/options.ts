// The settings of a session: what the agent offers, and what a turn asks for.

import type { SessionConfigOption, SessionConfigSelectOption } from '@agentclientprotocol/sdk';
import { getOwn } from '@zorlen/core';
import type { AcpAdapter } from './adapters.ts';

export type OptionValue = string | boolean;
/** The values that are set, by the ids of their options. */
export type Configuration = Readonly<Record<string, OptionValue>>;

type SelectOption = SessionConfigOption & { readonly type: 'select' };

export function optionOfCategory(
  options: readonly SessionConfigOption[],
  category: string,
): SelectOption | undefined {
  return options.find(
    (option): option is SelectOption => option.type === 'select' && option.category === category,
  );
}

export function valuesOf({ options }: SelectOption): readonly SessionConfigSelectOption[] {
  return options.flatMap((entry) => ('group' in entry ? entry.options : [entry]));
}

export type ConfigurationStep =
  | { readonly type: 'set'; readonly option: SessionConfigOption; readonly value: OptionValue }
  | { readonly type: 'refuse'; readonly code: string; readonly message: string };

/**
 * What to set next, or nothing when all is as asked for. The model comes first, since the others depend on it. Values
 * that aren't offered are left alone, but nobody gets another model than they chose.
 */
export function nextStep(
  options: readonly SessionConfigOption[],
  {
    asked,
    configured,
  }: { readonly asked: Configuration; readonly configured: ReadonlySet<string> },
): ConfigurationStep | undefined {
  const model = optionOfCategory(options, 'model');
  const ordered = model ? [model, ...options.filter((option) => option !== model)] : options;
  for (const option of ordered) {
    const value = getOwn(asked, option.id) as OptionValue | undefined;
    if (value === undefined || configured.has(option.id) || value === option.currentValue) continue;
    const isOffered =
      option.type === 'select'
        ? valuesOf(option).some((offered) => offered.value === value)
        : typeof value === 'boolean';
    if (isOffered) return { type: 'set', option, value };
    if (option === model) {
      const message = `The model "${value}" is not offered any more. Choose another one.`;
      return { type: 'refuse', code: 'EXTERNAL_AGENT_MODEL_UNAVAILABLE', message };
    }
  }
  return undefined;
}

export interface ModeDecision {
  readonly optionId: string;
  readonly value: string;
  /** Qiv chose it, not the person. */
  readonly isDefault: boolean;
}

/** In which mode the agent works. Without a wish of the person's, it is the one that the agent's profile prefers. */
export function modeDecision(
  options: readonly SessionConfigOption[],
  {
    requested,
    known,
    adapter,
  }: {
    readonly requested?: Configuration;
    /** What the session had by default, or null when the person chose its mode. */
    readonly known?: string | null | undefined;
    readonly adapter: Pick<AcpAdapter, 'defaultModePreference'>;
  },
): ModeDecision | undefined {
  const option = optionOfCategory(options, 'mode');
  if (!option) return undefined;
  const { id: optionId, currentValue } = option;
  const offered = valuesOf(option)
    .map(({ value }) => value)
    .filter((value) => value !== 'plan');
  const isOffered = (value: unknown): value is string => offered.includes(value as string);
  const wish = getOwn(requested ?? {}, optionId) ?? (known === null ? currentValue : undefined);
  if (isOffered(wish)) return { optionId, value: wish, isDefault: false };
  const preference = adapter.defaultModePreference ?? [];
  // A mode that Qiv preferred once may mean something else to the agent by now.
  const stillPreferred = preference.filter((value) => value === known);
  const preferred = [...stillPreferred, ...preference, known].find(isOffered);
  return { optionId, value: preferred ?? currentValue, isDefault: true };
}

/** Plans are made in the chat: a mode in which the agent changes nothing would only confuse. */
export function withoutPlanValues(options: readonly SessionConfigOption[]): SessionConfigOption[] {
  return options.map((option): SessionConfigOption => {
    if (option.type !== 'select' || option.category !== 'mode') return option;
    const keep = (values: readonly SessionConfigSelectOption[]) =>
      values.filter(({ value }) => value !== 'plan');
    const groups = option.options
      .flatMap((entry) => ('group' in entry ? { ...entry, options: keep(entry.options) } : []))
      .filter((group) => group.options.length > 0);
    const flat = keep(option.options.flatMap((entry) => ('group' in entry ? [] : [entry])));
    return { ...option, options: groups.length > 0 ? groups : flat };
  });
}

/** The options as they are offered before there is a session. */
export function discoveredModeOptions(
  options: readonly SessionConfigOption[],
  adapter: Pick<AcpAdapter, 'defaultModePreference'>,
): SessionConfigOption[] {
  const decision = modeDecision(options, { adapter });
  return withoutPlanValues(
    options.map((option) =>
      option.type === 'select' && option.id === decision?.optionId
        ? { ...option, currentValue: decision.value }
        : option,
    ),
  );
}

export function confirmedValues(options: readonly SessionConfigOption[]): Configuration {
  return Object.fromEntries(options.map(({ id, currentValue }) => [id, currentValue]));
}
