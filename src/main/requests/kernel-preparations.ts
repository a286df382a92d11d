import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import { kernelPreparationChannel, prepareKernelChannel } from '@zorlen/page-channels';
import type { NativeKernels } from '../native-kernels/native-kernels.ts';

export interface KernelPreparationOptions {
  readonly shell: Pick<Shell, 'handle'>;
  readonly nativeKernels: Pick<NativeKernels, 'onNews' | 'prepare'>;
  /** All pages of the application. */
  pages(): readonly ShellWindow[];
}

/** Lets pages have kernels prepared, and tells all of them how it goes. */
export function answerKernelPreparations({
  shell,
  nativeKernels,
  pages,
}: KernelPreparationOptions): void {
  shell.handle(prepareKernelChannel, (_page, kernel) => nativeKernels.prepare(String(kernel)));
  nativeKernels.onNews((news) => {
    for (const page of pages()) {
      try {
        page.post(kernelPreparationChannel, news);
      } catch {
        // The window is gone.
      }
    }
  });
}
