import type { JsonValue } from '@zorlen/core';

export type SettingScope = 'process' | 'filament';
export type SettingType =
  | 'float'
  | 'int'
  | 'percent'
  | 'float-or-percent'
  | 'bool'
  | 'enum'
  | 'string';

export interface SettingChoice {
  readonly value: string;
  readonly title: string;
}

/** What a key of Bambu Studio's preset files means. */
export interface BambuSettingDescriptor {
  readonly key: string;
  readonly scope: SettingScope;
  readonly group: string;
  readonly type: SettingType;
  readonly title: string;
  readonly description: string;
  readonly unit?: string;
  readonly minimum?: number;
  readonly maximum?: number;
  readonly choices?: readonly SettingChoice[];
  /** It may be unset, and then the printer's value applies. */
  readonly nullable?: boolean;
  /** What holds when no preset has the key. */
  readonly fallback?: RawSetting;
}

/** Presets keep every setting as a text, or as one for each variant of the extruder. */
export type RawSetting = string | readonly string[];

/** Preset values are JSON of another program. */
export function rawSettingOf(value: JsonValue | undefined): RawSetting | undefined {
  if (typeof value === 'string') return value;
  const isList = Array.isArray(value) && value.every((entry) => typeof entry === 'string');
  return isList ? (value as readonly string[]) : undefined;
}
