import { isPlainRecord } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import type { OpenModel } from '../model/open-model.ts';
import type { ProjectPackages } from '../project/project-packages.ts';

/** Code of a model that lies on a server which the person hasn't allowed yet. */
interface ForeignCode {
  /** The file that loads it. */
  readonly importer: string;
  /** Such as "https://example.com". */
  readonly origin: string;
}

/** What the model loads from elsewhere, if that is what the issue is about. */
export function foreignCodeOf({ details }: KernelIssue): ForeignCode | undefined {
  const found = details?.['foreignCode'];
  const { importer, origin } = isPlainRecord(found) ? found : {};
  const isTold = typeof importer === 'string' && typeof origin === 'string' && URL.canParse(origin);
  return isTold ? { importer, origin } : undefined;
}

export function describeForeignCode({ importer, origin }: ForeignCode): string {
  return `${importer} loads code from ${new URL(origin).host}`;
}

interface AllowCodeProps {
  readonly code: ForeignCode;
  readonly packages: ProjectPackages;
  readonly model: OpenModel;
}

/** Lets the project load code from the server from now on, and builds the model with it. */
export function AllowCode({ code, packages, model }: AllowCodeProps) {
  const allow = async () => {
    if (await packages.allowCode(code.origin)) model.rebuild();
  };
  return (
    <button type="button" class="install" onClick={() => void allow()}>
      Allow
    </button>
  );
}
