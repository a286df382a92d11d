import { useEffect, useState } from 'preact/hooks';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { JobProps } from './jobs.tsx';

/** Tells that a print which waits for the person has an older shape than the model that they see. */
export function Outdated({ job, state: { jobs } }: Pick<JobProps, 'job' | 'state'>) {
  const [isOutdated, setOutdated] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const build = jobs.modelOf(job)?.state.value;
  useEffect(() => {
    let isCurrent = true;
    jobs.isOutdated(job).then(
      (is) => isCurrent && setOutdated(is),
      () => undefined, // the next build asks again
    );
    return () => void (isCurrent = false);
  }, [jobs, job, build]);
  if (!isOutdated) return null;
  const sliceAgain = async () => {
    setBusy(true);
    await jobs.sliceAgain(job).catch((error: unknown) => {
      showNotice(`The model wasn’t sliced again. ${reasonOf(error)}`);
    });
    setBusy(false);
  };
  return (
    <div class="alert" role="alert">
      <p>The model has changed since. This prints it as it was.</p>
      <button type="button" disabled={isBusy} onClick={() => void sliceAgain()}>
        {isBusy ? 'Slicing …' : 'Slice it again'}
      </button>
    </div>
  );
}
