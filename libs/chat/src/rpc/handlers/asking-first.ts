import { assertRootedPath, type JsonObject } from '@zorlen/core';
import { qivPathPolicy } from '@zorlen/filesystem';
import { askPerson } from '../../contract/ask-person.ts';
import { refusal } from '../../contract/refusals.ts';
import type { Procedure } from '../dispatcher.ts';

/** The arguments that the person is shown, by what they are called there. */
const labels = {
  content: 'Text',
  oldString: 'Old text',
  newString: 'New text',
  replaceAll: 'Wherever it stands',
} as const;

/**
 * Has the person asked before a file changes that other programs obey. The procedure is tried first: what it refuses for
 * another reason needs no question.
 */
export function askingFirst<Input extends { readonly targetFile: string }>(
  verb: string,
  change: Procedure<Input>,
): Procedure<Input> {
  return async (args, clients, context) => {
    const answer = await change(args, clients, context);
    if (answer.success || answer.errorCode !== 'consentRequired') return answer;

    const path = assertRootedPath(args.targetFile);
    const consent = await askPerson(context.approve, {
      kind: 'file',
      action: { verb, ...args },
      prompt: `${verb} ${path}? ${qivPathPolicy.classify(path).consequence}`,
      payload: shownOf(args),
    });
    if (consent === 'approved') {
      const fileSystemFor = (signal: AbortSignal) => clients.fileSystemFor(signal, path);
      return change(args, { ...clients, fileSystemFor }, context);
    }
    const reason = consent === 'declined' ? 'the person did not agree' : 'nobody can be asked here';
    const message = `${path} stays as it is: other programs obey it, and ${reason}.`;
    return refusal('consentRequired', message);
  };
}

function shownOf(args: JsonObject): JsonObject {
  const shown = Object.entries(labels).flatMap(([name, label]) =>
    args[name] === undefined ? [] : [[label, args[name]] as const],
  );
  return Object.fromEntries(shown);
}
