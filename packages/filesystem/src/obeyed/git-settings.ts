// Which settings of a repository have Git run something, or look elsewhere for what it runs, when somebody merely looks
// at the files, by "git status" or "git log".

export interface GitSetting {
  /** The section and the last part are in lower case. */
  readonly name: string;
  readonly value: string;
}

/** The filter that "git lfs install" sets up. Any other one is somebody's own program. */
const ofLfs = /^git[- ]lfs (?:clean|smudge|filter-process)(?: --skip)?(?: --)?(?: %f)?$/;

/** Switches and numbers name no program. */
const plainValue = /^(?:true|false|yes|no|on|off|\d*[kmg]?)$/i;

/** Here any value names a file with further settings, or a folder. */
const namesPlace = /^(?:include|includeif\..*)\.path$/s;

/** Formats, line ends, addresses, branches, names of people, and how things are shown. All others count. */
const runsNothing = new RegExp(
  [
    /core\.(?:abbrev|autocrlf|checkstat|eol|safecrlf|sharedrepository|whitespace|excludesfile|attributesfile)/,
    /(?:extensions|branch|user|author|committer|advice|color|column|gitflow|gui|i18n|maintenance)\..*/,
    // No others of these: by a proxy, say, the person's passwords would pass.
    /http\.(?:.*\.)?(?:extraheader|version)/,
    /(?:blame|checkout|commit|fetch|log|merge|pull|push|rebase|status|tag)\.[^.]*/,
    /diff\.(?!external)[^.]*/,
    /gpg\.format/,
    /credential\.(?:.*\.)?(?:provider|username)/,
    /remote\..*\.(?:url|pushurl|fetch|push|tagopt|partialclonefilter|gh-resolved|qiv[a-z]*)/,
    /remote\.pushdefault|gc\.[a-z]*expire/,
    /url\..*\.(?:pushinsteadof|insteadof)/,
    /lfs\.(?:.*\.)?(?:url|pushurl|access)/,
    /submodule\..*/,
  ]
    .map(({ source }) => `^${source}$`)
    .join('|'),
  's',
);

/** Of these the folder decides that they name, unless only Git knows which one that is. */
const judgedByPlace = ['core.hookspath', 'core.worktree'];
const placeForGit = /^(?:~[^/]|%|:)/;

/** Whether a setting may have Git run something, or read more settings. */
export function mayRun({ name, value }: GitSetting): boolean {
  if (judgedByPlace.includes(name)) return placeForGit.test(value);
  if (namesPlace.test(name)) return true;
  // This transport runs what the address says.
  if (`${name} ${value}`.includes('ext::')) return true;
  if (/^submodule\..*\.update$/s.test(name) && value.startsWith('!')) return true;
  if (plainValue.test(value) || runsNothing.test(name)) return false;
  return !(name.startsWith('filter.') && ofLfs.test(value));
}
