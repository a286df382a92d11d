import type { KernelClient } from '@zorlen/chat';
import type { JsonObject } from '@zorlen/core';
import type { InternalAuthority } from '@zorlen/filesystem';
import { findFormerPath, parameterEntryPath } from '@zorlen/parameters';
import type { RevisionHistoryView } from '@zorlen/revisions';
import type { KernelIssue } from '@zorlen/types';

/**
 * Tells an agent that has moved a model without the values that were set for it where they are. They are never taken along
 * unasked: the model may have been deleted, and another one made with its name.
 */
export function tellValuesLeft(
  { evaluateModel }: KernelClient,
  files: ReturnType<InternalAuthority['open']>,
  history: Pick<RevisionHistoryView, 'formerPaths'>,
): KernelClient {
  return {
    async evaluateModel(input, context) {
      const answer = await evaluateModel(input, context);
      if (!answer.success) return answer;
      const { targetFile, kernelIssues } = answer as unknown as Evaluated;
      const namesOf = () => history.formerPaths(targetFile);
      // Without a history, or a folder of values, there is nothing to tell.
      const former = await findFormerPath(files, targetFile, namesOf).catch(() => undefined);
      if (former === undefined) return answer;
      return { ...answer, kernelIssues: [...kernelIssues, issueOf(former, targetFile)] };
    },
  };
}

interface Evaluated {
  readonly targetFile: string;
  readonly kernelIssues: readonly JsonObject[];
}

function issueOf(former: string, path: string) {
  const [from, to] = [former, path].map(parameterEntryPath);
  return {
    message: `The values saved for "${former}" are not used here. That file is gone: if it has become this one, move its record "${from}" to "${to}".`,
    code: 'RUNTIME',
    type: 'runtime',
    severity: 'warning',
  } satisfies KernelIssue;
}
