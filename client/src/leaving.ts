import type { Unsubscribe } from '@zorlen/core';

/** Saves what it holds, and answers whether it gave up on something. */
type Save = () => Promise<boolean>;

const saves = new Set<Save>();
let holds = 0;

/** Has this called before the application ends or another project is opened. */
export function saveBeforeLeaving(save: Save): Unsubscribe {
  saves.add(save);
  qivPage.onQuiesce(saveAll);
  return () => saves.delete(save);
}

/** Answers whether something was given up. */
export async function saveAll(): Promise<boolean> {
  const answers = await Promise.all(Array.from(saves, (save) => save().catch(() => true)));
  return answers.includes(true);
}

/** Until the returned function is called, closing the window has the page save first. */
export function holdWindow(): Unsubscribe {
  let isHeld = true;
  holds += 1;
  qivPage.holdWindow(true);
  return () => {
    if (!isHeld) return;
    isHeld = false;
    holds -= 1;
    qivPage.holdWindow(holds > 0);
  };
}
