/** How far a start came. A later launch compares them by their place here. */
export const bootStages = [
  'main-started',
  'stores-open', // the person's folders and the saved window are read
  'hosts-ready', // pages can ask for kernel hosts
  'window-open',
  'home-ready', // the page works
] as const;
export type BootStage = (typeof bootStages)[number];

/** "safe-auto" after launches that failed, "safe-requested" when the person asked for it. */
export const launchModes = ['normal', 'safe-auto', 'safe-requested'] as const;
export type LaunchMode = (typeof launchModes)[number];

export const launchEnds = ['clean', 'user-closed-window'] as const;
export type LaunchEnd = (typeof launchEnds)[number];

export interface LaunchRecord {
  readonly launchId: string;
  readonly mode: LaunchMode;
  readonly stage: BootStage;
  /** The launch missed its start deadline before its page worked. */
  readonly deadlinePassed: boolean;
  readonly ended?: LaunchEnd;
  /** The launch was still running a while after its page worked. */
  readonly settled?: true;
  readonly gpuProcessGone?: true;
}

export type LaunchOutcome = 'healthy' | 'unhealthy' | 'inconclusive';

/** Judges a launch when the next one begins. */
export function classifyLaunch(launch: LaunchRecord): LaunchOutcome {
  const { stage, deadlinePassed, ended, settled, gpuProcessGone } = launch;
  if (stage === 'home-ready' && (ended || settled)) {
    return deadlinePassed || gpuProcessGone ? 'inconclusive' : 'healthy';
  }
  // A person may quit a start that takes its usual time. One that crashed or hung was broken, also if its page worked:
  // the project that is opened then may have ended it, and would do so again.
  return deadlinePassed || ended === undefined ? 'unhealthy' : 'inconclusive';
}
