import type { KernelIssue } from '@zorlen/types';
import { element } from '../element.ts';
import { highlight } from './highlight.ts';

export interface SourcePanel {
  /** Marks the lines that the issues name, and lists the issues. */
  showIssues(issues: readonly KernelIssue[]): void;
}

/** Shows a model's source, and what is wrong with it. */
export function createSourcePanel(
  { code, problems }: { readonly code: HTMLElement; readonly problems: HTMLElement },
  { fileName, text }: { readonly fileName: string; readonly text: string },
): SourcePanel {
  const lines = highlight(text).map((line) => element('li', {}, ...line));
  code.replaceChildren(...lines);

  const lineOf = ({ location }: KernelIssue) =>
    location?.fileName === fileName ? lines[location.startLineNumber - 1] : undefined;

  return {
    showIssues(issues) {
      for (const line of lines) line.className = '';
      for (const issue of issues) lineOf(issue)?.classList.add(issue.severity);
      problems.replaceChildren(...issues.map((issue) => problemItem(issue, lineOf(issue))));
      reveal(issues.map(lineOf).find((line) => line !== undefined));
    },
  };
}

function problemItem(
  { location, message, severity }: KernelIssue,
  line: HTMLElement | undefined,
): HTMLElement {
  const place = element('span', { className: 'place' });
  if (line) place.textContent = `Line ${location!.startLineNumber}`;
  else if (location) place.textContent = `${location.fileName}, line ${location.startLineNumber}`;
  const content = line
    ? element('button', { type: 'button', onclick: () => reveal(line) }, place, message)
    : element('p', {}, place, message);
  return element('li', { className: severity }, content);
}

function reveal(line: HTMLElement | undefined): void {
  line?.scrollIntoView({ block: 'center', inline: 'nearest' });
}
