/** Milliseconds between two questions for a status report: five a second, as the protocol's documentation advises. */
export const pollInterval = 200;

/** Single bytes that the controller picks out of the stream and acts on at once. */
export const grblRealtime = {
  status: 0x3f, // ?
  feedHold: 0x21, // !
  cycleStart: 0x7e, // ~
  reset: 0x18, // Ctrl-X
  jogCancel: 0x85,
  feedReset: 0x90,
  feedUp10: 0x91,
  feedDown10: 0x92,
  feedUp1: 0x93,
  feedDown1: 0x94,
  rapid100: 0x95,
  rapid50: 0x96,
  rapid25: 0x97,
  spindleReset: 0x99,
  spindleUp10: 0x9a,
  spindleDown10: 0x9b,
  spindleUp1: 0x9c,
  spindleDown1: 0x9d,
  floodToggle: 0xa0,
} as const;

/** The bytes that move the feed override from one percentage to another. */
export function grblFeedOverrideBytes(current: number, target: number): number[] {
  const goal = Math.min(200, Math.max(10, Math.round(target)));
  if (goal === 100) return [grblRealtime.feedReset];
  const distance = Math.abs(goal - current);
  const isUp = goal > current;
  const { feedUp10, feedDown10, feedUp1, feedDown1 } = grblRealtime;
  return [
    ...Array<number>(Math.floor(distance / 10)).fill(isUp ? feedUp10 : feedDown10),
    ...Array<number>(distance % 10).fill(isUp ? feedUp1 : feedDown1),
  ];
}
