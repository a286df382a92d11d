import { useSignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { showForNow } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';

/** Returns the answer to a question, or undefined until it is there. Asks again when one of the values has changed. */
export function useAnswer<Answer>(
  ask: () => Promise<Answer> | undefined,
  values: readonly unknown[],
): Answer | undefined {
  const answer = useSignal<Answer | undefined>(undefined);
  useEffect(() => {
    let isWanted = true;
    let takeBack = () => {};
    const read = async () => {
      try {
        const found = await ask();
        if (isWanted) answer.value = found;
      } catch (error) {
        if (isWanted) takeBack = showForNow(`The history can’t be read. ${reasonOf(error)}`);
      }
    };
    void read();
    return () => {
      isWanted = false;
      takeBack();
    };
  }, values);
  return answer.value;
}
