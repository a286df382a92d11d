import { drawsCircuit, runsAsModel } from '@zorlen/desktop-runtime/model-scripts';
import { offeredModelExtensions } from '@zorlen/desktop-runtime/offered-kernels';
import { isMetrovaName } from '@zorlen/types';

const scriptExtensions = ['js', 'mjs', 'ts', 'py', 'tsx', 'jsx'];
/** Its blanks end with their line. Else many blank lines would be read to the last one from each of them on. */
const statesModel =
  /^[^\S\r\n\u2028\u2029]*(?:export\s+default\b|export\s+(?:async\s+)?(?:function|const)\s+main\b|module\.exports\s*=|def\s+main\b|result\s*=)/m;

/** Whether a file is a model. Of scripts with no other ending, those are that others would not import by name. */
export function isModel(path: string, text: string): boolean {
  const name = path.toLowerCase();
  const endsWith = (extension: string) => name.endsWith(`.${extension}`);
  if (offeredModelExtensions.some((one) => !scriptExtensions.includes(one) && endsWith(one))) {
    return true;
  }
  if (/\.[jt]sx$/.test(name)) return drawsCircuit(text);
  return (
    scriptExtensions.some(endsWith) &&
    !isMetrovaName(path) &&
    (statesModel.test(text) || runsAsModel(text))
  );
}
