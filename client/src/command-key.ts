/**
 * Whether the key is held that commands begin with: Ctrl or, on a Mac, the command key. There, Ctrl and a letter move
 * the cursor in every text field, and belong to the shell in a terminal.
 */
export function hasCommandKey({ ctrlKey, metaKey }: Pick<KeyboardEvent, 'ctrlKey' | 'metaKey'>) {
  return navigator.platform.startsWith('Mac') ? metaKey : ctrlKey;
}

/**
 * The key as commands name it, with small letters. A Russian, Greek or Hebrew keyboard sends letters of its own, but the
 * browser goes by the Latin ones on the same keys. With Alt, keyboards write further letters: on Windows, AltGr is Ctrl
 * and Alt.
 */
export function keyOf(event: KeyboardEvent): string {
  const { altKey, key, keyCode } = event;
  if (key.length !== 1) return key;
  const isLatinLetter = keyCode >= 65 && keyCode <= 90;
  const isCommand = hasCommandKey(event) && !altKey;
  return (isCommand && isLatinLetter ? String.fromCharCode(keyCode) : key).toLowerCase();
}
