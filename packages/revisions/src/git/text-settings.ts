/*
 * Works out from `core.autocrlf` and `core.eol` how line ends are converted and whether CRLF pairs
 * are written.
 */
import type { TextSettings } from '../contract/port.ts';
import { isSwitchedOn, settingIn, type GitSetting } from './settings.ts';

/** What Git is told of line ends by its settings. */
export function textSettingsIn(settings: readonly GitSetting[]): TextSettings {
  const isInput = /^input$/i.test(settingIn(settings, 'core.autocrlf') ?? '');
  const isOn = isSwitchedOn(settings, 'core.autocrlf') === true;
  const eol = settingIn(settings, 'core.eol')?.toLowerCase();
  const isNative = eol !== 'lf' && eol !== 'crlf';
  // Counts only where autocrlf is neither on nor `input`: on writes pairs even with eol=lf, and
  // `input` writes none even with eol=crlf.
  const hasPairs = isNative ? process.platform === 'win32' : eol === 'crlf';
  return {
    autocrlf: isInput ? 'input' : isOn ? 'true' : undefined,
    writesPairs: isOn || (!isInput && hasPairs),
  };
}
