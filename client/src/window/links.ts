import { signal } from '@preact/signals';
import { linkedMachine } from '../machines/page-machines.tsx';
import { showNotice } from '../notice/state.ts';

/** What links of the application's scheme lead to, by the first part of their route. */
const targets: Readonly<Record<string, string>> = {
  import: 'a model on the web',
  invitations: 'an invitation',
  s: 'a shared model',
};

/** A panel that a link leads to. The window shows it as soon as a project is open. */
export const linkedPanel = signal<string | undefined>(undefined);

/** Opens what the window was opened for. */
export function openFirstLink(): void {
  follow(location.pathname);
  history.replaceState(null, '', '/');
}

/** Opens what a link leads to, or says where that is if this version can't. */
export function followLinks(): void {
  qivPage.onNavigate(follow);
  qivPage.onHostHandOff(({ origin }) =>
    showNotice(`The link leads to ${origin}, which this version of Qiv can’t work with.`),
  );
}

function follow(route: string): void {
  const [, first = '', , machine] = route.split('/');
  if (first === 'machines') {
    linkedPanel.value = first;
    linkedMachine.value = machine && decodeURIComponent(machine);
  }
  const target = targets[first];
  if (target) showNotice(`The link leads to ${target}, which this version of Qiv can’t open.`);
}
