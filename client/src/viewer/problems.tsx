import type { KernelIssue } from '@zorlen/types';
import { useState } from 'preact/hooks';
import { preparationOffer } from '../model/kernel-preparations.ts';
import type { OpenModel } from '../model/open-model.ts';
import { packageIssueOf, type ProjectPackages } from '../project/project-packages.ts';
import { AllowCode, describeForeignCode, foreignCodeOf } from './allow-code.tsx';
import { PrepareKernel, reasonToPrepare } from './prepare-kernel.tsx';

interface ProblemsProps {
  readonly model: OpenModel;
  /** The packages of the project that the model lies in. */
  readonly packages: ProjectPackages | undefined;
  readonly openPlace: (path: string, line: number) => void;
}

/** What is wrong with a model, and what it has printed. */
export function Problems({ model, packages, openPlace }: ProblemsProps) {
  const [passedOver, setPassedOver] = useState<readonly string[]>([]);
  const nameOf = ({ message }: KernelIssue) => `${model.path}: ${message}`;
  const issues = model.issues.value.filter((issue) => !passedOver.includes(nameOf(issue)));
  const { value: lines } = model.output.lines;
  return (
    <div class="problems" hidden={issues.length === 0 && lines.length === 0}>
      <ul class="issues" aria-label="Problems">
        {issues.map((issue, index) => (
          <li key={index} class={isQuestion(issue) ? 'offer' : issue.severity}>
            <Problem issue={issue} openPlace={openPlace} />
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
            {packages && foreignCodeOf(issue) && (
              <AllowCode code={foreignCodeOf(issue)!} packages={packages} model={model} />
            )}
            {preparationOffer(issue) && <PrepareKernel offer={preparationOffer(issue)!} />}
            {issue.severity === 'warning' && (
              <button
                type="button"
                class="hide"
                aria-label="Hide this warning"
                title="Hide"
                onClick={() => setPassedOver([...passedOver, nameOf(issue)])}
              >
                ×
              </button>
            )}
          </li>
        ))}
      </ul>
      {lines.length > 0 && (
        <details class="output">
          <summary>
            {lines.length === 1 ? 'A line of output' : `${lines.length} lines of output`}
          </summary>
          <ol aria-label="Output" tabIndex={0}>
            {lines.map(({ level, text }, index) => (
              <li key={index} class={level}>
                {text}
              </li>
            ))}
          </ol>
        </details>
      )}
    </div>
  );
}

/** Whether the model only waits for what the person says. */
function isQuestion(issue: KernelIssue): boolean {
  return (preparationOffer(issue) ?? foreignCodeOf(issue)) !== undefined;
}

interface ProblemProps extends Pick<ProblemsProps, 'openPlace'> {
  readonly issue: KernelIssue;
}

function Problem({ issue, openPlace }: ProblemProps) {
  const { location } = issue;
  const offer = preparationOffer(issue);
  const code = foreignCodeOf(issue);
  const message =
    (offer && reasonToPrepare(offer)) ?? (code ? describeForeignCode(code) : issue.message);
  if (!location) return <p>{message}</p>;
  const { fileName, startLineNumber } = location;
  return (
    <button type="button" onClick={() => openPlace(fileName, startLineNumber)}>
      <span class="place">
        {fileName}, line {startLineNumber}
      </span>
      {message}
    </button>
  );
}
