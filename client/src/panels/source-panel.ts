import { isEqual } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { element } from '../element.ts';
import { highlight } from './highlight.ts';

/** A file's text, or why there is none. */
export type SourceText = string | { readonly problem: string };

export interface SourcePanel {
  show(path: string, text: SourceText): void;
  /** Marks the lines that the issues name, and lists the issues. */
  showIssues(issues: readonly KernelIssue[]): void;
}

export interface SourcePanelPlaces {
  readonly name: HTMLElement;
  readonly code: HTMLElement;
  readonly problems: HTMLElement;
}

const BLOCK_LINES = 100;

/** Shows a file of the model, and what is wrong with the model. `openFile` gets another file shown. */
export function createSourcePanel(
  { name, code, problems }: SourcePanelPlaces,
  openFile: (path: string) => void,
): SourcePanel {
  let shown = '';
  let lines: HTMLElement[] = [];
  let issues: readonly KernelIssue[] = [];
  /** The issue whose file is on its way. */
  let wanted: KernelIssue | undefined;

  const lineOf = ({ location }: KernelIssue) =>
    location?.fileName === shown ? lines[location.startLineNumber - 1] : undefined;

  const reveal = (issue: KernelIssue) => {
    const line = lineOf(issue);
    line?.scrollIntoView({ block: 'center', inline: 'nearest' });
    wanted = line ? undefined : issue;
  };
  const open = (issue: KernelIssue) => {
    code.focus(); // the list of issues may change
    reveal(issue);
    if (wanted) openFile(issue.location!.fileName);
  };
  const renderIssues = () => {
    for (const line of lines) line.className = '';
    for (const issue of issues) lineOf(issue)?.classList.add(issue.severity);
    problems.replaceChildren(
      ...issues.map((issue) => {
        const { location, message, severity } = issue;
        if (!location) return element('li', { className: severity }, element('p', {}, message));
        const line = `line ${location.startLineNumber}`;
        const text = lineOf(issue) ? `In ${line}` : `In ${location.fileName}, ${line}`;
        const place = element('span', { className: 'place' }, text);
        const onclick = () => open(issue);
        const button = element('button', { type: 'button', onclick }, place, message);
        return element('li', { className: severity }, button);
      }),
    );
  };

  return {
    show(path, text) {
      if (path !== shown) code.scrollTop = 0;
      shown = path;
      name.textContent = path;
      const isText = typeof text === 'string';
      lines = isText ? highlight(text).map((line) => element('li', {}, ...line)) : [];
      code.replaceChildren(...(isText ? blocksOf(lines) : [element('p', {}, text.problem)]));
      renderIssues();
      if (wanted) reveal(wanted);
    },
    showIssues(next) {
      if (isEqual(next, issues)) return; // else each build would scroll the text to them
      issues = next;
      renderIssues();
      const here = issues.find(lineOf);
      if (here) reveal(here);
    },
  };
}

/** Arranges the lines in blocks, of which the browser lays out only those that are seen. */
function blocksOf(lines: readonly HTMLElement[]): HTMLElement[] {
  return Array.from({ length: Math.ceil(lines.length / BLOCK_LINES) }, (_, index) => {
    const start = index * BLOCK_LINES;
    const shown = lines.slice(start, start + BLOCK_LINES);
    shown[0]!.style.counterSet = `line ${start + 1}`; // each block counts by itself
    const block = element('ol', {}, ...shown);
    block.style.containIntrinsicHeight = `${shown.length * 1.65}em`; // as in the style of a line
    return block;
  });
}
