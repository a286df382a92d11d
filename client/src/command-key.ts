/**
 * Whether the key is held that commands begin with: Ctrl or, on a Mac, the command key. There, Ctrl and a letter move
 * the cursor in every text field, and belong to the shell in a terminal.
 */
export function hasCommandKey({ ctrlKey, metaKey }: Pick<KeyboardEvent, 'ctrlKey' | 'metaKey'>) {
  return navigator.platform.startsWith('Mac') ? metaKey : ctrlKey;
}
