/*
 * Shows what is wrong with a model as one folded entry, the rest on request, and beneath it the
 * lines that the model printed. The model's issues, and one made here for values left at a former
 * path, are stripped of those the person hid and then grouped by likeness. The first issue of the
 * first group is the worst: it is shown while folded, spoken to screen readers, and measured for
 * being cut short. Its text, place, calls and remedy are each derived from the issue alone or with
 * the model's path, so the helpers below keep no state.
 */
import type { ErrorLocation, KernelIssue } from '@zorlen/types';
import type { RefObject } from 'preact';
import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { groupAlike } from '../model/issue-list.ts';
import { preparationOffer } from '../model/kernel-preparations.ts';
import type { OpenModel } from '../model/open-model.ts';
import { packageIssueOf, type ProjectPackages } from '../project/project-packages.ts';
import { withoutKernelWords } from '../reason-of.ts';
import { AllowCode, describeForeignCode, foreignCodeOf } from './allow-code.tsx';
import { PrepareKernel, reasonToPrepare } from './prepare-kernel.tsx';
import { isOffer } from './status.ts';

interface ProblemsProps {
  readonly model: OpenModel;
  /** The packages of the project that the model lies in. */
  readonly packages: ProjectPackages | undefined;
  /**
   * Called with the file and line of a problem, or of a call that led to it.
   */
  readonly openPlace: (path: string, line: number) => void;
}

/** What is wrong with a model, and what it has printed. The worst problem is seen, and the others on request. */
export function Problems({ model, packages, openPlace }: ProblemsProps) {
  // Holds names from nameOf rather than issues, because a new build brings new issue objects. A
  // warning once hidden stays hidden after a rebuild, as long as its message is the same.
  const [passedOver, setPassedOver] = useState<readonly string[]>([]);
  // The model that is unfolded, not a flag: when another model comes into view, the comparison in
  // isFolded fails and its list starts folded without any reset.
  const [unfolded, unfold] = useState<OpenModel>();
  const nameOf = ({ message }: KernelIssue) => `${model.path}: ${message}`;
  const { value: former } = model.formerPath;
  // Memoized so that the issue remains the same object between renders. The effect in
  // useIsCutShort depends on the identity of the worst issue and would otherwise start over at
  // each render.
  const left = useMemo(() => (former === undefined ? [] : [valuesLeftAt(former)]), [former]);
  const all = [...model.issues.value, ...left];
  // Hidden issues go before grouping, so they count neither as the worst nor in "and 2 more like
  // it".
  const kinds = groupAlike(all.filter((issue) => !passedOver.includes(nameOf(issue))));
  const { value: lines } = model.output.lines;
  const isFolded = unfolded !== model;
  const toggle = () => unfold(isFolded ? model : undefined);
  const worst = kinds[0]?.[0]; // errors come first
  const isBuilding = model.state.value.name === 'building';
  const list = useRef<HTMLUListElement>(null);
  const isCutShort = useIsCutShort(list, worst);
  // Unfolding has something to add if there is another kind, another issue of the first kind, a
  // clipped message, or a call that led to the worst one.
  const hasMore =
    kinds.some((alike, place) => place > 0 || alike.length > 1) ||
    isCutShort ||
    (worst !== undefined && callsOf(worst).length > 0);
  const latest = useRef(model);
  // Compared before latest is overwritten on the next line. On the render that switches models,
  // latest still holds the previous one, so this is false and neither room nor spoken text is
  // carried over to the new model.
  const isRebuilding = isBuilding && latest.current === model;
  latest.current = model;
  // The next build mostly has the same warnings, and the picture would jump twice.
  const keepsRoom = useRef(false);
  // A warning sets this; when a rebuild empties the issues, it stays true until the build ends. If
  // the warning is back by then, nothing has moved, and if not, the room is given up.
  keepsRoom.current = worst !== undefined || (keepsRoom.current && isRebuilding);
  const spoken = useRef('');
  // During a rebuild without issues the old text stays. The live region then doesn't change when
  // the same problem returns, and it isn't read out again.
  if (worst || !isRebuilding) spoken.current = worst ? speak(worst, model) : '';
  const output = (
    <ol aria-label="Output" tabIndex={0}>
      {lines.map(({ level, text }, index) => (
        <li key={index} class={level}>
          {text}
        </li>
      ))}
    </ol>
  );
  // The spoken paragraph stands outside the part that can be hidden, since screen readers announce
  // changes in a live region that is already there.
  return (
    <>
      <p class="spoken" aria-live="polite">
        {spoken.current}
      </p>
      <div class="problems" hidden={!keepsRoom.current && lines.length === 0}>
        {!worst && keepsRoom.current && <div class="found" />}
        {worst && (
          <div class={`found ${kindOf(worst)}`}>
            <ul ref={list} class={isFolded ? 'issues folded' : 'issues'} aria-label="Problems">
              {(isFolded ? kinds.slice(0, 1) : kinds).map(([issue, ...others], index) => (
                <li key={index} class={kindOf(issue)}>
                  <Problem
                    issue={issue}
                    model={model}
                    openPlace={openPlace}
                    unfold={isFolded && hasMore ? toggle : undefined}
                  />
                  {!isFolded && <Calls issue={issue} model={model} openPlace={openPlace} />}
                  <Remedy issue={issue} model={model} packages={packages} />
                  {issue.severity === 'warning' && (!isFolded || kinds.length === 1) && (
                    <button
                      type="button"
                      class="hide"
                      aria-label={others.length > 0 ? 'Hide these warnings' : 'Hide this warning'}
                      title="Hide"
                      onClick={() =>
                        setPassedOver([...passedOver, ...[issue, ...others].map(nameOf)])
                      }
                    >
                      ×
                    </button>
                  )}
                  {!isFolded && others.length > 0 && (
                    <details>
                      <summary>and {others.length} more like it</summary>
                      <ul>
                        {others.map((other, place) => (
                          <li key={place}>
                            <Problem issue={other} model={model} openPlace={openPlace} />
                          </li>
                        ))}
                      </ul>
                    </details>
                  )}
                </li>
              ))}
            </ul>
            {hasMore && (
              <button
                type="button"
                class="fold"
                aria-expanded={!isFolded}
                aria-label={kinds.length === 1 ? 'The whole problem' : `${kinds.length} problems`}
                onClick={toggle}
              >
                {isFolded && kinds.length > 1 && `${kinds.length} problems `}
                {isFolded ? '▴' : '▾'}
              </button>
            )}
          </div>
        )}
        {lines.length === 1 && <div class="output">{output}</div>}
        {lines.length > 1 && (
          <details class="output">
            <summary>{lines.length} lines of output</summary>
            {output}
          </details>
        )}
      </div>
    </>
  );
}

const SHOWN_LINES = 3; // as the style sheet has it for folded problems

/** Whether there is more of the worst problem's message than is seen while the list is folded. */
function useIsCutShort(
  list: RefObject<HTMLElement | null>,
  worst: KernelIssue | undefined,
): boolean {
  const [isCutShort, tell] = useState(false);
  useLayoutEffect(() => {
    const { current: element } = list;
    // An offer counts as fully shown, whatever its length.
    if (!element || !worst || kindOf(worst) === 'offer') return tell(false);
    // The observer also reports once when it starts, which gives the first measurement. Later
    // reports come when the list changes size, as with a narrower window that wraps the text anew.
    const observer = new ResizeObserver(() => {
      const message = element.querySelector('.message')!;
      const lineHeight = parseFloat(getComputedStyle(message).lineHeight);
      // scrollHeight covers clipped text too. The half line absorbs rounding: at a line height of
      // 20 pixels the limit is 70, so three lines (60) fit and four (80) are cut short.
      tell(message.scrollHeight > (SHOWN_LINES + 0.5) * lineHeight);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [worst]);
  return isCutShort;
}

/**
 * Being an offer outranks the severity, in the class names as in the checks for folding.
 */
function kindOf(issue: KernelIssue): KernelIssue['severity'] | 'offer' {
  return isOffer(issue) ? 'offer' : issue.severity;
}

interface RemedyProps extends Omit<ProblemsProps, 'openPlace'> {
  readonly issue: KernelIssue;
}

/** The button that ends the problem, where one click can. */
function Remedy({ issue, model, packages }: RemedyProps) {
  const offer = preparationOffer(issue);
  const code = foreignCodeOf(issue);
  const former = formerPathIn(issue);
  return (
    <>
      {packages && packageIssueOf(issue) && (
        <button
          type="button"
          class="install"
          disabled={packages.isInstalling.value}
          onClick={() => void packages.install(issue)}
        >
          {packages.isInstalling.value ? 'Installing …' : 'Install'}
        </button>
      )}
      {packages && code && <AllowCode code={code} packages={packages} model={model} />}
      {offer && <PrepareKernel offer={offer} />}
      {former !== undefined && (
        <button type="button" class="install" onClick={() => void model.takeValuesOf(former)}>
          Take them over
        </button>
      )}
    </>
  );
}

interface ProblemProps extends Omit<ProblemsProps, 'packages'> {
  readonly issue: KernelIssue;
  /** Shows the problem whole, and the others. */
  readonly unfold?: (() => void) | undefined;
}

/** A click leads to the place of the problem in the project's files, if it has one. */
function Problem({ issue, model, openPlace, unfold }: ProblemProps) {
  const { location } = issue;
  const open = location && (() => openPlace(location.fileName, location.startLineNumber));
  // An offer counts as whole even when unfold is given, so without a place it is plain text and
  // not a button.
  const isWhole = !unfold || kindOf(issue) === 'offer';
  if (!open && isWhole) return <p class="message">{messageOf(issue)}</p>;
  // The place wins over unfolding: a problem with a location opens its file, and one without
  // unfolds the list.
  return (
    <button type="button" onClick={open ?? unfold}>
      <span class="message">{messageOf(issue)}</span>
      {location && <span class="place">{placeOf(location, model)}</span>}
    </button>
  );
}

/** The lines of the project that led to a problem in a helper, the innermost first. */
function Calls({ issue, model, openPlace }: Omit<ProblemProps, 'unfold'>) {
  const calls = callsOf(issue);
  if (calls.length === 0) return null;
  return (
    <ol class="calls">
      {calls.map((call) => (
        <li key={placeOf(call, model)}>
          <button type="button" onClick={() => openPlace(call.fileName, call.startLineNumber)}>
            called from <span class="place">{placeOf(call, model)}</span>
          </button>
        </li>
      ))}
    </ol>
  );
}

type Line = Pick<ErrorLocation, 'fileName' | 'startLineNumber'>;

function callsOf({ location, stackFrames = [] }: KernelIssue): readonly Line[] {
  const calls = new Map<string, Line>();
  for (const { context, fileName, lineNumber } of stackFrames) {
    const isKnown = fileName === location?.fileName && lineNumber === location.startLineNumber;
    if (context !== 'user' || lineNumber === 0 || isKnown) continue;
    calls.set(`${fileName}:${lineNumber}`, { fileName, startLineNumber: lineNumber });
  }
  // Without a location there are no calls, even if frames were found.
  return location ? [...calls.values()] : [];
}

/**
 * The first match decides: foreign code, then values left behind, then the reason for an offered
 * preparation, and at last the kernel's message.
 */
function messageOf(issue: KernelIssue): string {
  const offer = preparationOffer(issue);
  const code = foreignCodeOf(issue);
  if (code) return describeForeignCode(code);
  const former = formerPathIn(issue);
  if (former !== undefined) {
    return `This model seems to be “${former}”, moved without the values that were set for it.`;
  }
  return (offer && reasonToPrepare(offer)) ?? withoutKernelWords(issue.message);
}

/**
 * messageOf replaces this message on screen, but nameOf still uses it. As it contains the path,
 * hiding the notice for one former path doesn't hide that for another.
 */
function valuesLeftAt(path: string): KernelIssue {
  const message = `Values are left at "${path}".`;
  const details = { valuesOf: path };
  return { message, code: 'RUNTIME', type: 'runtime', severity: 'warning', details };
}

/** Where the model may have been when its values were saved, if the issue tells of such values. */
function formerPathIn({ details }: KernelIssue): string | undefined {
  // This key ties the notice from valuesLeftAt to its wording and its button. Details can hold
  // other types, hence the check.
  const path = details?.['valuesOf'];
  return typeof path === 'string' ? path : undefined;
}

function placeOf({ fileName, startLineNumber }: Line, { path }: OpenModel): string {
  return fileName === path ? `line ${startLineNumber}` : `${fileName}, line ${startLineNumber}`;
}

function speak(issue: KernelIssue, model: OpenModel): string {
  const { location } = issue;
  return location ? `${messageOf(issue)} (${placeOf(location, model)})` : messageOf(issue);
}
