import type { ReplicadLibrary } from './library/replicad-library.ts';
import { describeUncalled } from './library/shape-arguments.ts';

/** Without this, who takes an imported model for its shape reads "motor_default.translate is not a function". */
export function explainUncalledModel(
  message: string,
  code: string,
  { _3DShape, Drawing }: ReplicadLibrary,
): string {
  const [, name = '', verb = ''] = /^([\w$]+)\.(\w+) is not a function$/.exec(message) ?? [];
  const isOfShapes = verb in _3DShape.prototype || verb in Drawing.prototype;
  if (!isOfShapes || !isFunction(name, code)) return message;
  return `This is ${describeUncalled(`.${verb}(…)`)}.`;
}

/** An imported model that is called without its sizes fails inside its own file, and names only the first of them. */
export function explainMissingSizes(message: string): string {
  // A missing argument is 'undefined' or has its parameter's name, while 'screws[name]' is missing in a list.
  return /^Cannot destructure property '.+' of '[\w$]+' as it is undefined\.$/.test(message)
    ? `${message} If this is an imported model, it needs its sizes, as in "part(defaultParams)" after "import part, { defaultParams } from …".`
    : message;
}

/** The bundle has no spaces where none are needed. */
function isFunction(name: string, code: string): boolean {
  const valueOf = (of: string) =>
    new RegExp(String.raw`\bvar ${of.replaceAll('$', String.raw`\$`)}=(.{1,99})`).exec(code)?.[1];
  const [, named = name] = /^([\w$]+);/.exec(valueOf(name) ?? '') ?? []; // as in "export default main"
  const value = valueOf(named) ?? '';
  return code.includes(`function ${named}(`) || /^(?:async ?)?(?:\(|[\w$]+=>)/.test(value);
}
