/*
 * Shows an alert on a waiting print once its model is found to have changed. One effect follows
 * the job's model and stores the kind of change. A second effect then asks whether the job can be
 * sliced again, and the answer decides between a button and a written instruction. Without a
 * change nothing is shown.
 */
import { useEffect, useState } from 'preact/hooks';
import { showNotice } from '../notice/state.ts';
import { shownProject } from '../project/shown-project.ts';
import { reasonOf } from '../reason-of.ts';
import { sourcesOf, type ModelChange } from './sliced-job.ts';
import type { JobProps } from './state.ts';

/** Tells that a print which waits for the person has an older shape than the model has now, or may have. */
export function Outdated({ job, entry, state: { jobs } }: JobProps) {
  const [change, setChange] = useState<ModelChange>();
  const [canSlice, setCanSlice] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const { value: project } = shownProject;
  useEffect(() => {
    // Forgets what was found for the former job or project, since following the new one may report
    // nothing.
    setChange(undefined);
    // The returned value is the effect's cleanup, so the former following ends before the next
    // begins.
    return project && jobs.followModel(job, project, setChange);
  }, [jobs, job, project]);
  const isOutdated = change !== undefined;
  useEffect(() => {
    // A question that fails counts as no, which leaves the instruction in place of the button.
    if (isOutdated) void jobs.canSliceAgain(job).then(setCanSlice, () => setCanSlice(false));
  }, [jobs, job, isOutdated]);
  if (!isOutdated) return null;
  if (change === 'unknown') {
    return (
      <p class="alert" role="alert">
        This print is of another project. Open that to see whether the model has changed since.
      </p>
    );
  }
  const sliceAgain = async () => {
    setBusy(true);
    // Caught here, so that the button is freed below after a failure too.
    await jobs.sliceAgain(entry, job).catch((error: unknown) => {
      showNotice(`The model wasn’t sliced again. ${reasonOf(error)}`);
    });
    setBusy(false);
  };
  return (
    <div class="alert" role="alert">
      <p>
        {change === 'values' ? 'The model’s values have' : 'The model has'} changed since. This
        prints it as it was.
      </p>
      {canSlice ? (
        <button type="button" disabled={isBusy} onClick={() => void sliceAgain()}>
          {isBusy ? 'Slicing …' : 'Slice it as it is now'}
        </button>
      ) : (
        <p>To print it as it is now, open {sourcesOf(job)?.entry} and print it again.</p>
      )}
    </div>
  );
}
