import type { QuickLookRequest } from '@zorlen/page-channels';

/** Whether the system has a panel that previews files, as macOS does. */
export function hasQuickLook(): boolean {
  return navigator.platform.startsWith('Mac');
}

/** Shows a file in that panel, and throws with the reason if it can't be shown. */
export async function quickLook(request: QuickLookRequest): Promise<void> {
  const answer = await qivPage.quickLook(request);
  if (!answer.success) throw new Error(answer.error);
}
