import { expect, test, vi } from 'vitest';
import type { ProjectHistory } from '../project/project-history.ts';
import { keepBothTexts } from './keep-both.ts';
import type { TextFile } from './text-file.ts';

test.each([
  { typed: '', isGivenUp: true },
  { typed: ' more', isGivenUp: false },
])(
  'deciding later gives up the text only as it was kept: "$typed"',
  async ({ typed, isGivenUp }) => {
    const takeTheirs = vi.fn<() => void>();
    const file = { path: 'notes.md', baseText: 'one', text: 'mine', takeTheirs };
    const kept: string[] = [];
    const history = {
      async ask({ mine }: { readonly mine?: string }) {
        // Only the request that records the conflict carries `mine`; the later one that reads it
        // back gets a file.
        if (mine === undefined) return { files: [{ path: file.path }] };
        kept.push(mine);
        // This changes the text before the answer arrives, so the comparison afterwards sees `mine
        // more`.
        file.text += typed; // while the service is busy
        return { status: 'recorded', revisionId: 'r' };
      },
    };
    await keepBothTexts(file as unknown as TextFile, history as unknown as ProjectHistory);
    expect(kept).toEqual(['mine']);
    expect(takeTheirs).toHaveBeenCalledTimes(isGivenUp ? 1 : 0);
  },
);
