import { showNotice } from '../notice/state.ts';

/** What links of the application's scheme lead to, by the first part of their route. */
const targets: Readonly<Record<string, string>> = {
  import: 'a model on the web',
  invitations: 'an invitation',
  machines: 'a machine',
  s: 'a shared model',
};

/** Says where a link would lead, as this version can't open what is there. */
export function followLinks(): void {
  explain(location.pathname);
  history.replaceState(null, '', '/');
  qivPage.onNavigate(explain);
  qivPage.onHostHandOff(({ origin }) =>
    showNotice(`The link leads to ${origin}, which this version of Qiv can’t work with.`),
  );
}

function explain(route: string): void {
  const target = targets[route.split('/')[1] ?? ''];
  if (target) showNotice(`The link leads to ${target}, which this version of Qiv can’t open.`);
}
