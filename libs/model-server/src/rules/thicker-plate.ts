import type { Call } from '../answers.ts';
import { resultOf, wishOf } from '../model-request.ts';
import type { Rule } from '../model-server.ts';

/**
 * Does what "make the plate 5 mm thicker" asks for, in any model with a number named after the thickness. Each step
 * needs the result of the one before, so it fails when one doesn't reach the model.
 */
export const thickerPlate: Rule = (request) => {
  const wish = /(\d+(?:\.\d+)?) mm thicker/.exec(wishOf(request));
  if (!wish) return undefined;

  const found = resultOf(request, 'grep');
  if (!found) {
    const pattern = 'thickness *[=:]';
    const search = call('grep', { pattern, caseSensitive: false });
    return { text: 'I look for the thickness.', calls: [search] };
  }
  const targetFile = firstPathIn(found);
  if (!targetFile) return { text: 'No model here has a thickness.' };

  const read = resultOf(request, 'read_file');
  if (!read) return { calls: [call('read_file', { targetFile })] };
  const [oldString, name, before] = thickness.exec(textIn(read)) ?? [];
  if (!oldString) return { text: `I see no thickness in ${targetFile}.` };
  const after = Number(before) + Number(wish[1]);

  const edited = resultOf(request, 'edit_file');
  if (!edited) {
    const newString = oldString.replace(before!, String(after));
    return { calls: [call('edit_file', { targetFile, oldString, newString })] };
  }
  if (edited.success === false) return { text: `The edit failed: ${edited.message}` };
  return { text: `The plate is ${after} mm thick now: I changed \`${name}\` in ${targetFile}.` };
};

const thickness = /(\w*thickness) *[=:] *(\d+(?:\.\d+)?)/i;

function call(name: string, input: object): Call {
  return { name, input };
}

function firstPathIn(found: unknown): string | undefined {
  return /"(?:path|file|targetFile)":"([^"]+)"/.exec(JSON.stringify(found))?.[1];
}

function textIn(read: any): string {
  return typeof read === 'string' ? read : String(read.content ?? '');
}
