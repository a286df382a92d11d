import { drawsCircuit, runsAsModel } from '@zorlen/desktop-runtime/model-scripts';
import { offeredModelExtensions } from '@zorlen/desktop-runtime/offered-kernels';
import { isMetrovaName } from '@zorlen/types';

const scriptExtensions = ['js', 'mjs', 'ts', 'py', 'tsx', 'jsx'];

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
    (/^\s*(?:export\s+default\b|export\s+(?:async\s+)?(?:function|const)\s+main\b|module\.exports\s*=|def\s+main\b|result\s*=)/m.test(
      text,
    ) ||
      runsAsModel(text))
  );
}
