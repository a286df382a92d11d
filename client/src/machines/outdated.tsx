import { useEffect, useState } from 'preact/hooks';
import { showNotice } from '../notice/state.ts';
import { shownProject } from '../project/shown-project.ts';
import { reasonOf } from '../reason-of.ts';
import type { JobProps } from './jobs.tsx';

/** Tells that a print which waits for the person has an older shape than the model has now. */
export function Outdated({ job, state: { jobs } }: Pick<JobProps, 'job' | 'state'>) {
  const [isOutdated, setOutdated] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const { value: project } = shownProject;
  useEffect(() => {
    setOutdated(false);
    return project && jobs.followModel(job, project, setOutdated);
  }, [jobs, job, project]);
  const model = jobs.modelOf(job);
  if (!isOutdated || !model) return null;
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
      {model.isClosed ? (
        <p>To print it as it is now, open {model.path} and print it again.</p>
      ) : (
        <button type="button" disabled={isBusy} onClick={() => void sliceAgain()}>
          {isBusy ? 'Slicing …' : 'Slice it again'}
        </button>
      )}
    </div>
  );
}
