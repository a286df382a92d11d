const MAX_CHARACTERS = 200;

/**
 * A failure's own text without what may be the person's: quoted names, paths and addresses. Words stay, and
 * they tell the maker what went wrong.
 */
export function scrubFailureText(text: string): string {
  return text
    .replaceAll(/(?<!\w)(['"`]).*?\1/g, '<name>') // not from the apostrophe of "couldn't"
    .replaceAll(/\S*[\\/]\S*/g, '<path>')
    .slice(0, MAX_CHARACTERS);
}

/** Puts "~" in place of the home folder, and of every other folder that looks like somebody's home. */
export function scrubHomePaths(text: string, homeFolder: string): string {
  return (homeFolder.length > 1 ? text.replaceAll(patternOf(homeFolder), '~') : text)
    .replaceAll(windowsHome, '~')
    .replaceAll(otherHome, '~');
}

// The log is JSON text, where a backslash stands twice.
const windowsHome = /(?:[a-z]:[\\/]+|\\)users[\\/]+[^\\/:'"\r\n]+/gi;
const otherHome = /[\\/](?:users|home)[\\/]+[^\\/:'"\s]+/gi;

/** The folder with any separators, but not /home/ann in /home/anna or /home/ann.lee. */
function patternOf(folder: string): RegExp {
  const names = folder.split(/[\\/]+/).map((name) => RegExp.escape(name));
  return new RegExp(`${names.join(String.raw`[\\/]+`)}(?!\\.?[\\p{L}\\p{N}_-])`, 'giu');
}
