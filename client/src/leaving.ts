import type { Unsubscribe } from '@zorlen/core';

/** Saves what it holds, and answers whether it gave up on something. */
type Save = () => Promise<boolean>;

const saves = new Set<Save>();
let holds = 0;

/** Has this called before the application ends or another project is opened. */
export function saveBeforeLeaving(save: Save): Unsubscribe {
  saves.add(save);
  qivPage.onQuiesce(finishAll);
  return () => saves.delete(save);
}

/** Fields take what somebody types in them once they are left. */
export function endTyping(): void {
  document.querySelector<HTMLElement>('input:focus')?.blur();
}

/** Answers whether something was given up. */
export async function saveAll(): Promise<boolean> {
  endTyping();
  const answers = await Promise.all(Array.from(saves, (save) => save().catch(() => true)));
  return answers.includes(true);
}

/** What would be left half done if the application ended now. */
const works = new Set<Promise<unknown>>();

/** Has the application wait for this before it ends, or ask the person. Other projects can be opened meanwhile. */
export async function finishBeforeClosing<Result>(work: Promise<Result>): Promise<Result> {
  const release = holdWindow();
  works.add(work);
  qivPage.onQuiesce(finishAll);
  try {
    return await work;
  } finally {
    works.delete(work);
    release();
  }
}

/** Has the person asked before the application ends this, which may take long or wait for them. */
export async function askBeforeClosing(work: Promise<unknown>): Promise<void> {
  const release = holdWindow();
  const forget = saveBeforeLeaving(async () => true);
  try {
    await work;
  } finally {
    forget();
    release();
  }
}

async function finishAll(): Promise<boolean> {
  const isForced = await saveAll();
  await Promise.allSettled(works);
  return isForced;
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
