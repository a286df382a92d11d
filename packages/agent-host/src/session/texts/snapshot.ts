/*
 * Turns what the person sees into one user message for a turn, or into none. Each part that the
 * snapshot holds gives an entry, and long contents are cut or replaced on the way. The message is
 * marked as one of the moment, so attachTurnContexts shows it even where the lasting messages are
 * the same as before.
 */
import type { UserMessage } from '../../contract/messages.ts';
import type { ProjectSnapshot } from '../../contract/project-snapshot.ts';
import { reminderText } from './reminder.ts';

// Characters. The text is sent with each further call.
const MAX_SELECTION = 4000;
/**
 * Measured on the JSON of all values together. Beyond it none of them is told, as JSON cut in the
 * middle can't be read, and the model is sent to get_parameters.
 */
const MAX_PARAMETERS = 2000;
const MAX_PROBLEM = 1000;

/**
 * Tells the model what the person looks at, so that it knows what "this" is. `ownBranch` is the one on which the agent
 * works.
 */
export function snapshotMessage(
  turnId: string,
  snapshot: ProjectSnapshot,
  ownBranch?: string,
): UserMessage | undefined {
  const { branch, openFile, selection, shownModel } = snapshot;
  const lines = [
    ...(openFile === undefined ? [] : [`- The file ${openFile} is open.`]),
    ...(selection ? [selectionLine(selection)] : []),
    ...(shownModel ? [modelLine(shownModel)] : []),
  ];
  // Decided before the line on branches is added, so a snapshot that holds just a branch gives no
  // message.
  if (lines.length === 0) return undefined;
  // Both names must be known, as a difference can't be told from one.
  if (branch !== undefined && ownBranch !== undefined && branch !== ownBranch) {
    lines.push(
      `- All of this is on the branch ${branch}. You work on ${ownBranch}, where the same files may hold other texts and values.`,
    );
  }
  const header =
    'This is what the person has before them as they write. "It", "this" and "here" most likely mean something of it:';
  return {
    id: `qiv:snapshot:${turnId}`,
    role: 'user',
    content: reminderText([header, ...lines].join('\n')),
    metadata: { qivInternal: { kind: 'turn-context', isOfMoment: true } },
  };
}

/**
 * "In it" leans on the line of the open file, so this entry has to come right behind that one.
 */
function selectionLine({ fromLine, toLine, text }: NonNullable<ProjectSnapshot['selection']>) {
  const place = fromLine === toLine ? `line ${fromLine}` : `lines ${fromLine} to ${toLine}`;
  return `- In it, this is selected (${place}):\n${shortened(text, MAX_SELECTION)}`;
}

function modelLine({
  path,
  view,
  parameters,
  problem,
}: NonNullable<ProjectSnapshot['shownModel']>): string {
  const named = view === undefined ? '' : `, in its view "${view}"`;
  const isLong = JSON.stringify(parameters ?? {}).length > MAX_PARAMETERS;
  const values = isLong
    ? '. Its values are many: get_parameters tells them'
    : parameters && Object.keys(parameters).length > 0
      ? `, with the values ${JSON.stringify(parameters)}`
      : '';
  if (problem === undefined) return `- The model ${path} is shown${named}${values}.`;
  const told = shortened(problem, MAX_PROBLEM);
  return `- The model ${path} is open${named}${values}. It can't be built as it is, and the person reads this error: ${told}`;
}

/**
 * The mark comes on top of the limit: a text of 4001 characters keeps 4000 and gets the four of "
 * […]".
 */
function shortened(text: string, characters: number): string {
  return text.length > characters ? `${text.slice(0, characters)} […]` : text;
}
